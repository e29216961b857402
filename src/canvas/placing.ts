// Sizes and places of what comes onto the board: imported media in a grid, and what is drawn as a rectangle.

import { groupBounds, itemBounds } from '../model/layout.ts';
import type { Point, Rect, Size } from '../model/scene.ts';
import { type Records, withSceneIndex } from '../model/scene-index.ts';
import { snapped } from '../model/snapping.ts';
import { type Grid, leastOnGrid } from './sizing.ts';

/** How large a medium comes onto the board: in its own size, unless that is unwieldy. It is never squeezed. */
export function displaySize({ w, h }: Readonly<Size>): Size {
  const scale = Math.max(Math.min(1, 500 / w, 420 / h), 40 / w, 40 / h);
  return { w: w * scale, h: h * scale };
}

/** Places for new items in a grid of up to three columns about a point, each in the middle of its cell. */
export function placesAbout(center: Readonly<Point>, sizes: readonly Readonly<Size>[], grid: Grid): Point[] {
  const columns = Math.min(3, Math.ceil(Math.sqrt(sizes.length)));
  const rows = Math.ceil(sizes.length / columns);
  const cell = {
    w: Math.max(...sizes.map((size) => size.w)) + 50,
    h: Math.max(...sizes.map((size) => size.h)) + 75,
  };
  return sizes.map(({ w, h }, i) => ({
    x: onGrid(center.x + ((i % columns) - columns / 2 + 0.5) * cell.w - w / 2, grid),
    y: onGrid(center.y + (Math.floor(i / columns) - rows / 2 + 0.5) * cell.h - h / 2, grid),
  }));
}

/** A point right of everything on the board, at its top; none on an empty board. */
export const besideEverything = (scene: Records): Point | undefined =>
  withSceneIndex(scene, () => {
    const boxes = [...scene.items.map(itemBounds), ...scene.groups.map((group) => groupBounds(scene, group))];
    if (!boxes.length) return undefined;
    let [right, top] = [-Infinity, Infinity];
    for (const { x, y, w } of boxes) {
      right = Math.max(right, x + (w || 240));
      top = Math.min(top, y);
    }
    return { x: right + 340, y: top + 220 };
  });

const onGrid = (value: number, { snap, spacing }: Grid): number => snapped(value, snap, spacing);

/** The rectangle between two corners, in whatever order, no smaller than `least`. */
export const drawnRect = (a: Readonly<Point>, b: Readonly<Point>, least: Readonly<Size> = { w: 0, h: 0 }): Rect => ({
  x: Math.min(a.x, b.x),
  y: Math.min(a.y, b.y),
  w: Math.max(least.w, Math.abs(a.x - b.x)),
  h: Math.max(least.h, Math.abs(a.y - b.y)),
});

/** The smallest widgets and canvas texts that can be drawn. */
export const leastWidget: Size = { w: 100, h: 80 };
export const leastText: Size = { w: 80, h: 40 };

const usualNote = { w: 320, h: 220 };

/** A note where one was drawn. A mere press, which moves less than 6 pixels, makes one of the usual size. */
export function noteRect(a: Readonly<Point>, b: Readonly<Point>, zoom: number, grid: Grid): Rect {
  const { x, y, w, h } = drawnRect(a, b);
  const isPress = Math.hypot(w, h) * zoom < 6;
  return {
    x: onGrid(x, grid),
    y: onGrid(y, grid),
    w: isPress ? onGrid(usualNote.w, grid) : Math.max(leastOnGrid(80, grid), onGrid(w, grid)),
    h: isPress ? onGrid(usualNote.h, grid) : Math.max(leastOnGrid(60, grid), onGrid(h, grid)),
  };
}

/** Checklists begin square. */
export function checklistRect(a: Readonly<Point>, b: Readonly<Point>, zoom: number, grid: Grid): Rect {
  const { x, y, w, h } = noteRect(a, b, zoom, grid);
  const side = Math.max(180, w, h);
  return { x, y, w: side, h: side };
}

/** A note that nobody drew, in the middle of the view. */
export const noteAbout = (center: Readonly<Point>, grid: Grid): Rect => ({
  x: onGrid(center.x - usualNote.w / 2, grid),
  y: onGrid(center.y - usualNote.h / 2, grid),
  ...usualNote,
});
