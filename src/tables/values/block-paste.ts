// Writing a block of texts over the cells that are shown. One value that doesn't fit stops the whole paste.

import { readonlyTypes } from '../field-types.ts';
import { type Column, copyTable, type Row, rowLimit, type Table, type Value } from '../table.ts';
import { coerce } from './cell-input.ts';

/** What a text stands for in this field, and at this place of the block; nothing leaves the cell as it is. */
export type ReadCell = (column: Column, text: string, line: number, place: number) => Value | undefined;

/**
 * A copy of the table with the block written from a cell on. `rowIds` and `columnIds` are the records and fields
 * shown, in their order; records that the block needs beyond them are added at the end of the table.
 */
export function pasteBlock(
  table: Table,
  rowIds: readonly string[],
  columnIds: readonly string[],
  startRow: number,
  startColumn: number,
  block: readonly (readonly string[])[],
  read: ReadCell = (column, text) => coerce(column, text),
  newId: () => string = () => crypto.randomUUID(),
): Table {
  const copy = copyTable(table);
  if (block.some((cells) => startColumn + cells.length > columnIds.length))
    throw new Error('Add enough columns before pasting.');
  const rows = new Map(copy.rows.map((row) => [row.id, row]));
  const targets = rowIds.slice(startRow, startRow + block.length).map((id) => rows.get(id));
  const missing = block.length - targets.length;
  if (copy.rows.length + missing > rowLimit) throw new Error(`Table limit: ${rowLimit} rows.`);
  for (let added = 0; added < missing; added++) {
    const row: Row = { id: newId(), values: {} };
    copy.rows.push(row);
    targets.push(row);
  }
  const columns = columnIds.slice(startColumn).map((id) => copy.columns.find((column) => column.id === id));
  for (const [index, cells] of block.entries())
    for (const [offset, text] of cells.entries()) {
      const row = targets[index];
      const column = columns[offset];
      if (!row || !column) throw new Error('A selected record or field no longer exists. Select the cells again.');
      if (readonlyTypes.has(column.type)) continue;
      try {
        const value = read(column, text, index, offset);
        if (value !== undefined) row.values[column.id] = value;
      } catch (error) {
        throw new Error(`Row ${index + 1}: ${(error as Error).message}`, { cause: error });
      }
      if (column === copy.columns[0]) row.primaryCell = { mode: 'text' };
    }
  return copy;
}
