// The cells and the records that the user has selected. Both are known by ids, so that they stay what they are when
// records are sorted anew or others add some.

import { clamp } from '../../../model/clamp.ts';
import { announcement } from '../../../page/announcement.ts';
import { run } from '../../../page/results.ts';
import { readonlyTypes } from '../../field-types.ts';
import { withCalculationCache } from '../../formulas/calculation-scope.ts';
import { type Column, type Row, stored, type Table, type Value } from '../../table.ts';
import { editCellBatch } from '../../values/cell-batch.ts';
import { coerce } from '../../values/cell-input.ts';
import type { CellId } from '../cells/cell.ts';
import { display } from '../cells/display.ts';
import { dropRefused } from '../cells/refused.ts';
import { openRecordId } from './open-record.ts';
import { holdRecords, showAlike, shown } from './records.ts';
import { mutate, save, state, stepped, table, tableChanges, tablesChanged } from './tables.ts';
import { view, viewChanged } from './view.ts';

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
  extent = extentNow();
  hold();
  selectionChanged.tell();
}

/** Only the active cell stays, so that the keys go on from there. */
export function endRange(): void {
  if (!range || range.start === range.end) return;
  range = { start: range.end, end: range.end };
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

let lastTicked = '';

/** With `isThrough`, the records between this one and the one before it follow. */
export function tickRow(id: string, isOn: boolean, isThrough = false): void {
  const { unfolded, places } = shown();
  const [from, to] = [places.get(lastTicked), places.get(id)];
  const isRange = isThrough && from !== undefined && to !== undefined;
  const ticked = isRange ? unfolded.slice(Math.min(from, to), Math.max(from, to) + 1).map((row) => row.id) : [id];
  lastTicked = id;
  const others = [...selectedRows].filter((other) => !ticked.includes(other));
  selectRows(isOn ? [...others, ...ticked] : others);
}

/** The range by the places of unfolded records and shown fields; nothing if one of its corners isn't there any more. */
export function bounds(): Bounds | undefined {
  if (!range) return undefined;
  const [a, b] = [placeOf(range.start), placeOf(range.end)];
  if (!a || !b) return undefined;
  return {
    top: Math.min(a.y, b.y),
    bottom: Math.max(a.y, b.y),
    left: Math.min(a.x, b.x),
    right: Math.max(a.x, b.x),
  };
}

type Place = { readonly y: number; readonly x: number };

function placeOf({ row, column }: CellId): Place | undefined {
  const { places, columns } = shown();
  const y = places.get(row);
  const x = columns.findIndex(({ id }) => id === column);
  return y === undefined || x < 0 ? undefined : { y, x };
}

/** The active cell's place. */
export const activePlace = (): Place | undefined => range && placeOf(range.end);

/** Makes the cell at this place active, or the nearest one that there is. */
export function selectPlace({ y, x }: Place, extend = false): void {
  const { unfolded, columns } = shown();
  const row = unfolded[clamp(y, 0, unfolded.length - 1)];
  const column = columns[clamp(x, 0, columns.length - 1)];
  if (row && column) selectCell({ row: row.id, column: column.id }, { extend });
}

/** Where the active cell was when it was last in the view. */
let lastPlace: Place = { y: 0, x: 0 };

/** Goes on by so many records and fields, as far as there are any. From a cell that is gone, to what is in its place. */
export function moveCell({ y, x }: Place, extend = false): void {
  const at = activePlace();
  if (range) selectPlace(at ? { y: at.y + y, x: at.x + x } : lastPlace, extend);
}

/** This user is changing the table. Whatever others take away, nobody has chosen another cell. */
let isOurs = false;
tableChanges.hear(() => (isOurs = true));

/** Whoever has removed or hidden the active cell goes on with the one in its place. */
export function leaveHidden(): void {
  const at = activePlace();
  if (at) lastPlace = at;
  const { row, column } = range?.end ?? {};
  const isHidden = !!row && shown().places.has(row) && table().columns.some(({ id }) => id === column);
  if (!at && (isOurs || isHidden)) moveCell({ y: 0, x: 0 });
  isOurs = false;
  hold();
}

/** The record that the user is at stays in view, with those that he has changed together with it. */
function hold(): void {
  if (!state?.table) return;
  const at = view.view === 'table' ? bounds() : undefined;
  const rows = at
    ? shown()
        .unfolded.slice(at.top, at.bottom + 1)
        .map(({ id }) => id)
    : [];
  holdRecords(`${range?.end.row} ${openRecordId}`, [...rows, openRecordId]);
}

/** Row by row. */
export function selectedCells(): CellAt[] {
  const at = bounds();
  if (!at) return [];
  const { unfolded, columns } = shown();
  const across = columns.slice(at.left, at.right + 1);
  return unfolded.slice(at.top, at.bottom + 1).flatMap((row) => across.map((column) => ({ row, column })));
}

export type CellAt = { readonly row: Row; readonly column: Column };
const cellId = ({ row, column }: CellAt): CellId => ({ row: row.id, column: column.id });

/** How many records and fields the user has taken into the range. */
let extent = '';
const extentNow = (): string => {
  const at = bounds();
  return at ? `${at.bottom - at.top} ${at.right - at.left}` : '';
};

// A record that moves must not draw out the range that it ends.
tablesChanged.hear(() => {
  if (range && range.start !== range.end && state?.table && extentNow() !== extent) endRange();
});

// What is selected in one view means something else in another.
let seen = view;
viewChanged.hear(() => {
  const before = seen;
  seen = view;
  if (range && !showAlike(before, view)) endRange();
});

/**
 * What every cell editor calls with its new value. A cell within a range of several stands for all of them. Fails at once
 * with the reason why the value can't be taken; answers false if it wasn't stored.
 */
export function applyCellValue(row: Row, column: Column, value: Value): Promise<boolean> {
  const cells = selectedCells();
  const isRange = cells.length > 1 && cells.some((cell) => cell.row.id === row.id && cell.column.id === column.id);
  if (!isRange) {
    if (!table().rows.some(({ id }) => id === row.id)) throw new Error('This record no longer exists.');
    if (!table().columns.some(({ id }) => id === column.id)) throw new Error('This field no longer exists.');
    return mutate((copy) => {
      // An undo may have taken it away meanwhile.
      const target = copy.rows.find(({ id }) => id === row.id);
      if (target) target.values[column.id] = value;
    });
  }
  return endingRange(setCells(cells, value));
}

/** The same for an editor that closes: what fails later is told in a toast. */
export function writeCell(row: Row, column: Column, value: Value): void {
  const storing = applyCellValue(row, column, value);
  void run(() => storing)();
}

/**
 * What is typed next is for the active cell alone, whether the change has been stored by then or not. If it fails, the range
 * comes back, unless the user has gone on.
 */
async function endingRange(storing: Promise<boolean>): Promise<boolean> {
  const began = range;
  endRange();
  const ended = range;
  const isStored = await storing;
  if (!isStored && range === ended && !isEditing && began !== ended) {
    range = began;
    selectionChanged.tell();
  }
  return isStored;
}

/** One value for several cells, or none of them: it fails at once if it doesn't fit everywhere. */
export const setCells = (cells: readonly CellAt[], value: unknown): Promise<boolean> =>
  saveCells(cells, editCellBatch(table(), idsOf(cells), value, rights()));

/** What these cells could not take before is gone with it. */
function saveCells(cells: readonly CellAt[], changed: Table): Promise<boolean> {
  dropRefused(cells.map(cellId));
  return save(changed);
}

/** Calculated cells are nobody's to write. */
export const isEditable = ({ column }: CellAt): boolean => !readonlyTypes.has(column.type);

/** Empties the selected cells, but for those that are calculated. */
export async function clearCells(): Promise<boolean> {
  const cells = selectedCells().filter(isEditable);
  if (!cells.length) return false;
  await stepped();
  return endingRange(saveCells(cells, editCellBatch(table(), idsOf(cells), '', { ...rights(), clear: true })));
}

/** Fills the range from its first row, or its first column. One value that doesn't fit stops all. */
export async function fillCells(direction: 'down' | 'right'): Promise<boolean> {
  const at = bounds();
  if (!at) return false;
  const { unfolded, columns } = shown();
  const cells = selectedCells().filter(isEditable);
  const edits = withCalculationCache(() =>
    cells.map(({ row, column }) => {
      const from = direction === 'down' ? { row: unfolded[at.top]!, column } : { row, column: columns[at.left]! };
      const isAlike = from.column.type === column.type;
      const value = isAlike
        ? (stored(from.row, from.column.id) ?? '')
        : coerce(column, display(from.row, from.column), state?.members);
      return { row, column, from, value };
    }),
  );
  dropRefused(cells.map(cellId));
  return mutate((copy) => {
    const rows = new Map(copy.rows.map((row) => [row.id, row]));
    const [first] = copy.columns;
    for (const { row, column, from, value } of edits) {
      const target = rows.get(row.id);
      if (!target) continue;
      target.values[column.id] = value;
      if (column.id === first!.id)
        target.primaryCell = (from.column.id === column.id && from.row.primaryCell) || { mode: 'text' };
    }
  });
}

const idsOf = (cells: readonly CellAt[]) => cells.map(({ row, column }) => ({ rowId: row.id, columnId: column.id }));

const rights = () => {
  const { access, workPolicy: policy, me, members = [] } = state!;
  return { access, policy, me, members };
};
