// The gate that every table passes before it is written. What comes out is a copy that holds what the rules
// name and nothing else, so a table from anywhere is safe to store.

import { fields, isList } from '../../model/reading.ts';
import { columnLimit, rowLimit, type Table } from '../table.ts';
import { validZone } from '../values/dates.ts';
import { checkPrimaryAndLinks, readColumns } from './column-validation.ts';
import { readRows } from './record-validation.ts';
import { isFilled, refuse } from './refusal.ts';
import { readSections } from './section-validation.ts';

/** A table as validation leaves it. Saved views have a gate of their own. */
export type ValidTable = Omit<Table, 'id' | 'savedViews' | 'shared'>;

/** The table, normalised, or the first fault found. `members` are the people whom person fields may name. */
export function validateTable(table: unknown, members: ReadonlySet<string>): ValidTable {
  const { name, timeZone, columns: fieldList, rows: records, sections: tree } = fields(table);
  if (!isFilled(name, 100) || !isList(fieldList, columnLimit) || !isList(records, rowLimit)) refuse('Table');
  if (fieldList.length === 0) refuse('Table');
  const columns = readColumns(fieldList, name);
  checkPrimaryAndLinks(columns, name);
  const sections = tree === undefined ? undefined : readSections(tree);
  const rows = readRows(records, { name, columns, sections: sections ?? [] }, members);
  if (timeZone !== undefined && !validZone(timeZone))
    refuse(name, 'timeZone', 'Choose an IANA timezone, for example America/Toronto or UTC.');
  return { name, ...(timeZone && { timeZone }), ...(sections && { sections }), columns, rows };
}
