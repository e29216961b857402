// Finds what lies in an area of the board without asking everything that is on it. Each box stands in one cell of a
// grid whose cells are at least as large as the box, so it reaches no further than the cells next to its own.

import type { Rect } from '../model/scene.ts';

type Cells<R> = Map<number, Set<R>>;
type Place<R> = { readonly grid: Cells<R>; readonly cell: number };

export class Areas<R> {
  /** By the width of their cells, a power of two. */
  readonly #grids = new Map<number, Cells<R>>();
  readonly #places = new Map<R, Place<R>>();

  /** Where a record lies now. */
  put(record: R, { x, y, w, h }: Readonly<Rect>): void {
    const size = 2 ** Math.ceil(Math.log2(Math.max(w, h, least)));
    let grid = this.#grids.get(size);
    if (!grid) this.#grids.set(size, (grid = new Map()));
    const cell = cellAt(Math.floor(x / size), Math.floor(y / size));
    const last = this.#places.get(record);
    if (last?.grid === grid && last.cell === cell) return;
    this.drop(record);
    this.#places.set(record, { grid, cell });
    const there = grid.get(cell);
    if (there) there.add(record);
    else grid.set(cell, new Set([record]));
  }

  drop(record: R): void {
    const last = this.#places.get(record);
    if (!last) return;
    const there = last.grid.get(last.cell)!;
    there.delete(record);
    if (!there.size) last.grid.delete(last.cell);
    this.#places.delete(record);
  }

  clear(): void {
    this.#grids.clear();
    this.#places.clear();
  }

  /** All that the area touches, and some that lie close to it. */
  in({ x, y, w, h }: Readonly<Rect>): R[] {
    const found: R[] = [];
    for (const [size, grid] of this.#grids) {
      const [left, top] = [Math.floor(x / size) - 1, Math.floor(y / size) - 1];
      const [right, bottom] = [Math.floor((x + w) / size), Math.floor((y + h) / size)];
      if ((right - left + 1) * (bottom - top + 1) > grid.size) {
        for (const there of grid.values()) for (const record of there) found.push(record);
        continue;
      }
      for (let row = top; row <= bottom; row++)
        for (let column = left; column <= right; column++)
          for (const record of grid.get(cellAt(column, row)) ?? []) found.push(record);
    }
    return found;
  }
}

/** Smaller boxes share their cells: to ask a few more costs less than the memory for a cell of each. */
const least = 4096;

/** One number for a cell; far beyond any board two cells may share theirs, which only finds too much. */
const cellAt = (column: number, row: number): number => column * 2 ** 26 + row;
