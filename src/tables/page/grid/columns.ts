// Where the fields stand in the grid, and how wide they are.

import { clamp } from '../../../model/clamp.ts';
import type { Column } from '../../table.ts';
import { display } from '../cells/display.ts';
import { type Shown, shown } from '../state/records.ts';
import { table } from '../state/tables.ts';
import { setWidth, type View, view } from '../state/view.ts';

/** In pixels: ticks and handles of records, at the left; and room for another field, at the right. */
export const gutter = 42;
/** In a table without records the button there says what it is for. */
export const endWidth = (): number => (table().rows.length ? 56 : 160);

const narrowest = 160;
const widest = 800;
const usual = 230;

export type ColumnPlace = {
  readonly column: Column;
  readonly left: number;
  readonly width: number;
  /** Stays in place while the grid scrolls sideways. */
  readonly isFrozen: boolean;
};

/** Of first fields, by table: as wide as the names in them were at first. */
const fitted = new Map<string, number>();
/** Beside the board, names leave room for another field, and nothing else takes more than half the grid by itself. */
function widthOf(column: Column): number {
  const isName = column === table().columns[0];
  const own = view.widths[column.id];
  const most = own === undefined ? room / 2 - gutter : isName ? room - gutter - narrowest : own;
  return clamp(own ?? ((isName && fitted.get(table().id)) || usual), 0, Math.max(narrowest, most));
}
export const withinWidths = (width: number): number => clamp(width, narrowest, widest);

/** As wide as the grid is in the window. */
let room = Number.POSITIVE_INFINITY;
export function setRoom(width: number): void {
  if (room !== width) last = undefined;
  room = width;
}

let last: { readonly shown: Shown; readonly view: View; readonly places: readonly ColumnPlace[] } | undefined;

/** The shown fields from the left. */
export function columnPlaces(): readonly ColumnPlace[] {
  if (last?.shown.columns === shown().columns && last.view === view) return last.places;
  let left = gutter;
  const frozen = new Set(table().columns.slice(0, view.frozen));
  const places = shown().columns.map((column) => {
    const width = widthOf(column);
    // The others need to be seen as well.
    const place = { column, left, width, isFrozen: frozen.has(column) && left + width + narrowest <= room };
    left += place.width;
    return place;
  });
  last = { shown: shown(), view, places };
  return places;
}

export function gridWidth(places: readonly ColumnPlace[]): number {
  const last = places.at(-1);
  return (last ? last.left + last.width : gutter) + endWidth();
}

/**
 * The first field is as wide as the names in it, until the user says otherwise. That is no setting of the view: it would
 * count as changed by merely being looked at.
 */
export function fitFirstColumn(): void {
  const { id, columns, rows } = table();
  if (fitted.has(id) || !rows.length) return;
  fitted.set(id, Math.min(600, Math.max(usual, longest(columns[0]!) * 9 + 90)));
  last = undefined;
}

/** As wide as what stands in the field, within reason. */
export function fitColumn(column: Column): void {
  const wanted = Math.max(190, column.name.length * 9 + 65, Math.min(480, longest(column) * 8 + 40));
  setWidth(column.id, Math.min(520, wanted));
}

const longest = (column: Column): number =>
  table().rows.reduce((most, row) => Math.max(most, display(row, column).length), 0);
