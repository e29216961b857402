// How many tiles stand side by side, so that people are seen as large as the window allows.

import type { Size } from '../model/scene.ts';

/** A tile is worth its height, and no more width than it takes to show a head and shoulders. */
const ratio = 4 / 3;

export function columnsFor(tiles: number, { w, h }: Size, gap = 8): number {
  let best = { columns: 1, size: 0 };
  for (let columns = 1; columns <= tiles; columns++) {
    const rows = Math.ceil(tiles / columns);
    const width = (w - gap * (columns - 1)) / columns;
    const height = (h - gap * (rows - 1)) / rows;
    const size = Math.min(width, height * ratio);
    // An empty place in the last row is worth less than a slightly larger tile.
    if (size > best.size * 1.001) best = { columns, size };
  }
  return best.columns;
}
