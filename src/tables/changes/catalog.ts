// The tables of a board as its list shows them, and what a new one looks like.

import { type Column, type Table, validId } from '../table.ts';

/** What a board's table list says of a table: everything but its records. */
export type CatalogEntry = {
  id: string;
  name: string;
  revision: number;
  /** In the board's order, from 0. */
  position: number;
  recordCount: number;
  columns: Column[];
  timeZone: string;
};

/** A table or its entry in the list: enough for whoever looks at fields only. */
export type TableSchema = Pick<Table, 'id' | 'name' | 'columns'>;

export function blankTable(id: string, name: string, timeZone = 'UTC'): Table & { id: string } {
  if (!validId(id) || typeof name !== 'string' || name.trim() === '' || name.length > 100)
    throw new Error('Choose a table name of 1–100 characters.');
  const columns: Column[] = [{ id: 'name', name: 'Name', type: 'text' }];
  return { id, name: name.trim(), timeZone, columns, rows: [], sections: [], savedViews: [] };
}

export function tableCatalog(table: Table & { id: string }, revision = 0, position = 0): CatalogEntry {
  const { id, name, rows, timeZone = 'UTC' } = table;
  const columns = table.columns.map((column) => ({ ...column }));
  return { id, name, revision, position, recordCount: rows.length, columns, timeZone };
}
