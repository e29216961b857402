// The cells and the records that the user has selected. Both are known by ids, so that they stay what they are when
// records are sorted anew or others add some.

import { announcement } from '../../../page/announcement.ts';
import { type Column, type Row, readonlyTypes, type Table, type Value } from '../../table.ts';
import { editCellBatch } from '../../values/cell-batch.ts';
import { shown } from './records.ts';
import { mutate, save, state, table } from './tables.ts';

export type CellId = { readonly row: string; readonly column: string };
/** A rectangle of shown cells. The active cell is its `end`. */
export type Range = { readonly start: CellId; readonly end: CellId };
export type Bounds = { readonly top: number; readonly bottom: number; readonly left: number; readonly right: number };

export let range: Range | undefined;
/** Whether keys go to the active cell's editor. */
export let isEditing = false;
/** Whole records, by id. */
export let selectedRows: ReadonlySet<string> = new Set();

export const selectionChanged = announcement();

/** With `extend`, the range runs from where it started. */
export function selectCell(cell: CellId | undefined, { extend = false, editing = false } = {}): void {
  range = cell && { start: (extend && range?.start) || cell, end: cell };
  isEditing = editing && !!cell;
  selectionChanged.tell();
}

export function setEditing(isNow: boolean): void {
  if (isEditing === isNow) return;
  isEditing = isNow;
  selectionChanged.tell();
}

export function selectRows(ids: Iterable<string>): void {
  selectedRows = new Set(ids);
  selectionChanged.tell();
}

/** The range by the places of shown records and fields; nothing if one of its corners isn't shown any more. */
export function bounds(): Bounds | undefined {
  if (!range) return undefined;
  const { rows, columns } = shown();
  const { start, end } = range;
  const [a, b] = [start, end].map(({ row }) => rows.findIndex(({ id }) => id === row)) as [number, number];
  const [c, d] = [start, end].map(({ column }) => columns.findIndex(({ id }) => id === column)) as [number, number];
  if (Math.min(a, b, c, d) < 0) return undefined;
  return { top: Math.min(a, b), bottom: Math.max(a, b), left: Math.min(c, d), right: Math.max(c, d) };
}

/** Row by row. */
export function selectedCells(): { readonly row: Row; readonly column: Column }[] {
  const at = bounds();
  if (!at) return [];
  const { rows, columns } = shown();
  const across = columns.slice(at.left, at.right + 1);
  return rows.slice(at.top, at.bottom + 1).flatMap((row) => across.map((column) => ({ row, column })));
}

/**
 * What every cell editor calls with its new value. A cell within a range of several stands for all of them. Fails with the
 * reason why the value can't be taken; false if it wasn't stored.
 */
export async function applyCellValue(row: Row, column: Column, value: Value): Promise<boolean> {
  const cells = selectedCells();
  const isRange = cells.length > 1 && cells.some((cell) => cell.row.id === row.id && cell.column.id === column.id);
  if (!isRange) return mutate((table) => setCell(table, row.id, column.id, value));
  const began = range;
  const isStored = await save(editCellBatch(table(), idsOf(cells), value, rights()));
  if (isStored && range === began) selectCell(undefined);
  return isStored;
}

/** Empties the selected cells, but for those that are calculated. */
export async function clearCells(): Promise<boolean> {
  const cells = selectedCells().filter(({ column }) => !readonlyTypes.has(column.type));
  if (!cells.length) return false;
  return save(editCellBatch(table(), idsOf(cells), '', { ...rights(), clear: true }));
}

function setCell(table: Table, rowId: string, columnId: string, value: Value): void {
  const row = table.rows.find(({ id }) => id === rowId);
  if (!row) throw new Error('This record no longer exists.');
  if (!table.columns.some(({ id }) => id === columnId)) throw new Error('This field no longer exists.');
  row.values[columnId] = value;
}

const idsOf = (cells: readonly { readonly row: Row; readonly column: Column }[]) =>
  cells.map(({ row, column }) => ({ rowId: row.id, columnId: column.id }));

const rights = () => {
  const { access, workPolicy: policy, me, members = [] } = state!;
  return { access, policy, me, members };
};
