// Which parts of a picture catch a click: those that aren't fully transparent, as one vector path.

import { centerOf, turned } from './rotation.ts';
import type { Item, Point } from './scene.ts';

/** A stretch of opaque pixels, in rows from `top` to before `bottom`. */
type Block = { readonly left: number; readonly right: number; readonly top: number; bottom: number };

/**
 * The path of all pixels whose alpha isn't 0, as rectangles; null when that takes more than `maxRects`, as in a
 * picture full of noise. `rgba` has four bytes for each pixel, row by row.
 */
export function alphaHitPath(rgba: ArrayLike<number>, width: number, height: number, maxRects = 16_384): string | null {
  const blocks: Block[] = [];
  let above: Block[] = [];
  for (let y = 0; y < height; y++) {
    const row: Block[] = [];
    // Both rows go from left to right, so the block that a stretch may go on with is never further back.
    let next = 0;
    for (let x = 0; x < width; x++) {
      if (!rgba[(y * width + x) * 4 + 3]) continue;
      const left = x;
      while (x < width && rgba[(y * width + x) * 4 + 3]) x++;
      while (next < above.length && above[next]!.left < left) next++;
      let block = above[next];
      if (block?.left === left && block.right === x) block.bottom++;
      else {
        block = { left, right: x, top: y, bottom: y + 1 };
        if (blocks.push(block) > maxRects) return null;
      }
      row.push(block);
    }
    above = row;
  }
  return blocks
    .map(({ left, right, top, bottom }) => `M${left} ${top}h${right - left}v${bottom - top}h-${right - left}Z`)
    .join('');
}

/** A board point in the pixels of an item's picture, which was sampled at `width` × `height`. */
export function alphaLocalPoint(item: Readonly<Item>, point: Readonly<Point>, width: number, height: number): Point {
  const { x, y } = turned(point, centerOf(item), -(item.rotation ?? 0));
  return { x: ((x - item.x) * width) / item.w, y: ((y - item.y) * height) / item.h };
}
