// Whether two versions of a table say the same. Storage fills in defaults and notes who changed a record when; neither
// counts, nor do saved views, which have rules of their own.

import { optionTypes, settingsOf } from '../field-types.ts';
import type { Column, Row, Table } from '../table.ts';
import { canonicalText } from './canonical-text.ts';

export function canonicalTable({ savedViews: _, ...table }: Table): string {
  return canonicalText({ ...table, columns: table.columns.map(withDefaults), rows: table.rows.map(withoutAudit) });
}

/** The same as to compare their texts, but at most as long as it takes to find a difference. */
export function isSameTable(a: Table, b: Table): boolean {
  return canonicalTable({ ...a, rows: [] }) === canonicalTable({ ...b, rows: [] }) && hasSameRecords(a, b);
}

/** Whether there is nothing to store. A table that isn't there was never the same. */
export function isUnchanged(table: Table | null, before: Table | null | undefined): boolean {
  if (!table || !before) return false;
  const views = ({ savedViews = [] }: Table) => JSON.stringify(savedViews);
  return views(table) === views(before) && isSameTable(table, before);
}

export const hasSameRecords = ({ rows }: Table, other: Table): boolean =>
  rows.length === other.rows.length && rows.every((row, place) => isSameRecord(row, other.rows[place]));

/** Whether two versions of a record hold the same, whoever changed it when. */
export function isSameRecord(a: Row | undefined, b: Row | undefined): boolean {
  if (a === b || !a || !b) return a === b;
  return JSON.stringify(a) === JSON.stringify(b) || canonicalText(withoutAudit(a)) === canonicalText(withoutAudit(b));
}

/** A record without who changed it when. */
export const withoutAudit = ({ audit: _, ...row }: Row): Row => row;

function withDefaults(column: Column): Column {
  const { type, colors = {}, colorize, format = 'number', separator } = column;
  if (optionTypes.has(type)) return { ...column, colors, colorize: colorize !== false };
  return settingsOf(type).includes('format') ? { ...column, format, separator: separator !== false } : column;
}
