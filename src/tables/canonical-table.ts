// Whether two versions of a table say the same. Storage fills in defaults and notes who changed a record when; neither
// counts, nor do saved views, which have rules of their own.

import { canonicalText } from './canonical-text.ts';
import type { Column, Table } from './table.ts';

export function canonicalTable({ savedViews: _, ...table }: Table): string {
  const rows = table.rows.map(({ audit: _, ...row }) => row);
  return canonicalText({ ...table, columns: table.columns.map(withDefaults), rows });
}

function withDefaults(column: Column): Column {
  const { type, colors = {}, colorize, format = 'number', separator } = column;
  if (type === 'choice' || type === 'multi') return { ...column, colors, colorize: colorize !== false };
  return type === 'number' ? { ...column, format, separator: separator !== false } : column;
}
