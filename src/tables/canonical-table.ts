// Whether two tables are the same saved state. Storage fills in defaults and adds what it knows itself.

import { canonicalText } from './canonical-text.ts';
import type { Column, Table } from './table.ts';

/** The table as one text, without its saved views and what storage wrote into its records. */
export function canonicalTable({ savedViews, ...table }: Table): string {
  const rows = table.rows.map(({ audit, ...row }) => row);
  return canonicalText({ ...table, columns: table.columns.map(withDefaults), rows });
}

function withDefaults(column: Column): Column {
  const { type, colors, colorize, format, separator } = column;
  if (type === 'choice' || type === 'multi') return { ...column, colors: colors ?? {}, colorize: colorize !== false };
  if (type === 'number') return { ...column, format: format ?? 'number', separator: separator !== false };
  return column;
}
