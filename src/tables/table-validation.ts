// The gate that every table passes before it is written. What comes out is a copy that holds what the rules
// name and nothing else, so a table from anywhere is safe to store.

import { checkPrimaryAndLinks, readColumns } from './column-validation.ts';
import { validZone } from './dates.ts';
import { readRows } from './record-validation.ts';
import { isFilled, isObject, refuse } from './refusal.ts';
import { readSections } from './section-validation.ts';
import { columnLimit, rowLimit, type Table } from './table.ts';

/** A table as validation leaves it. Saved views have a gate of their own. */
export type ValidTable = Omit<Table, 'id' | 'savedViews' | 'shared'>;

/** The table, normalised, or the first fault found. `members` are the people whom person fields may name. */
export function validateTable(table: unknown, members: ReadonlySet<string>): ValidTable {
  if (!isObject(table)) refuse('Table');
  const { name, timeZone } = table;
  if (!isFilled(name, 100) || !isList(table['columns'], columnLimit) || !isList(table['rows'], rowLimit))
    refuse('Table');
  const columns = readColumns(table['columns'], name);
  if (columns.length === 0) refuse('Table');
  checkPrimaryAndLinks(columns, name);
  const sections = table['sections'] === undefined ? undefined : readSections(table['sections']);
  const rows = readRows(table['rows'], { name, columns, sections: sections ?? [] }, members);
  if (timeZone !== undefined && !validZone(timeZone))
    refuse(name, 'timeZone', 'Choose an IANA timezone, for example America/Toronto or UTC.');
  return { name, ...(timeZone && { timeZone }), ...(sections && { sections }), columns, rows };
}

function isList(value: unknown, longest: number): value is readonly unknown[] {
  return Array.isArray(value) && value.length <= longest;
}
