// How a group's frame gives way while something is dragged across its edge. It only shows what will happen: who is
// in the group changes on release.

import { padding } from './layout.ts';
import { centerOf } from './rotation.ts';
import type { Rect } from './scene.ts';

/** In screen pixels: how far out an object's centre must be to have left, and how far an edge stretches. */
const leaves = 40;
const stretches = 60;

export function groupDragEdge(
  box: Readonly<Rect>,
  items: readonly Readonly<Rect>[],
  zoom = 1,
): { box: Rect; outside: boolean } {
  const pixel = 1 / Math.max(0.05, zoom);
  const right = box.x + box.w;
  const bottom = box.y + box.h;
  const outside = items.some((item) => {
    const { x, y } = centerOf(item);
    return Math.max(box.x - x, x - right, box.y - y, y - bottom) > leaves * pixel;
  });
  if (outside) return { box: { ...box }, outside };

  const grown = (reach: (item: Readonly<Rect>) => number) =>
    Math.min(stretches * pixel, 0.45 * Math.max(0, ...items.map(reach)));
  const by = {
    left: grown((item) => box.x + padding.side - item.x),
    right: grown((item) => item.x + item.w + padding.side - right),
    top: grown((item) => box.y + padding.top - item.y),
    bottom: grown((item) => item.y + item.h + padding.side - bottom),
  };
  return {
    box: { x: box.x - by.left, y: box.y - by.top, w: box.w + by.left + by.right, h: box.h + by.top + by.bottom },
    outside,
  };
}
