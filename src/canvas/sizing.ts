// Sizes while a corner of one object is dragged. The opposite corner stays where it is, also when the object is
// turned. Every step starts from the object as it was at the press.

import type { Corner } from '../model/corners.ts';
import { textSize } from '../model/drawings.ts';
import { centerOf, turned } from '../model/rotation.ts';
import type { Annotation, Item, Point, Rect } from '../model/scene.ts';
import { snapped } from '../model/snapping.ts';
import { within } from '../model/within.ts';
import { drawingGeometry } from './strokes.ts';

const origin = { x: 0, y: 0 };

export type Grid = { readonly snap: boolean; readonly spacing: number };

/** The smallest multiple of the spacing that is no less than `least`; without snapping, `least` itself. */
export const leastOnGrid = (least: number, { snap, spacing }: Grid): number =>
  snap ? Math.ceil(least / spacing) * spacing : least;

/** Notes change height and width apart; pictures and players only when `free`, that is with Shift. */
export function resizedItem(
  start: Readonly<Item>,
  corner: Corner,
  drag: Readonly<Point>,
  grid: Grid,
  free = false,
): Rect {
  const d = turned(drag, origin, -(start.rotation ?? 0));
  const dw = corner.endsWith('w') ? -d.x : d.x;
  const dh = corner.startsWith('n') ? -d.y : d.y;
  const each = free || start.type === 'note';
  const ratio = Math.max(40 / start.w, 40 / start.h, 1 + (dw / start.w + dh / start.h) / 2);
  let w = each ? Math.max(40, start.w + dw) : start.w * ratio;
  let h = each ? Math.max(40, start.h + dh) : start.h * ratio;
  if (grid.snap) {
    const least = leastOnGrid(40, grid);
    const proportion = h / w;
    w = Math.max(least, snapped(w, true, grid.spacing));
    h = each ? Math.max(least, snapped(h, true, grid.spacing)) : w * proportion;
  }
  const least = start.widget ? { w: 80, h: 60 } : start.palette ? { w: 240, h: 120 } : { w: 0, h: 0 };
  return held(start, corner, within.size(Math.max(least.w, w)), within.size(Math.max(least.h, h)), start.rotation);
}

/** The box in its new size, with the corner opposite the dragged one where it was. */
function held(start: Readonly<Rect>, corner: Corner, w: number, h: number, rotation = 0): Rect {
  const box = {
    x: corner.endsWith('w') ? start.x + start.w - w : start.x,
    y: corner.startsWith('n') ? start.y + start.h - h : start.y,
    w,
    h,
  };
  const [before, after] = [centerOf(start), centerOf(box)];
  // A turned box turns about its middle, which has moved: so must the box.
  const there = turned(after, before, rotation);
  return { ...box, x: box.x + there.x - after.x, y: box.y + there.y - after.y };
}

/** What changes in a drawing. A text gets another box, and its letters stay as large as they are. */
export function resizedDrawing(
  start: Annotation,
  corner: Corner,
  drag: Readonly<Point>,
  parent?: Item,
): Pick<Annotation, 'points' | 'textWidth' | 'textHeight'> {
  const { points, box, scale } = drawingGeometry(start, parent);
  const d = turned(drag, origin, -(start.rotation ?? 0) - (parent?.rotation ?? 0));
  const dw = corner.endsWith('w') ? -d.x : d.x;
  const dh = corner.startsWith('n') ? -d.y : d.y;
  const inLayer = (changed: Point[]) =>
    parent ? changed.map(({ x, y }) => ({ x: x / parent.w, y: y / parent.h })) : changed;

  if (start.type === 'text') {
    const size = textSize(start);
    const textWidth = within.textBox(Math.max(30, size.w + dw / scale));
    const textHeight = within.textBox(Math.max(24, size.h + dh / scale));
    const { x, y } = held(box, corner, textWidth * scale, textHeight * scale, start.rotation);
    return { points: inLayer([{ x, y: y + size.fontSize * scale }]), textWidth, textHeight };
  }
  const [w, h] = [Math.max(1, box.w), Math.max(1, box.h)];
  const [sx, sy] = [Math.max(0.05, (w + dw) / w), Math.max(0.05, (h + dh) / h)];
  const next = held(box, corner, box.w * sx, box.h * sy, start.rotation);
  return {
    points: inLayer(points.map(({ x, y }) => ({ x: next.x + (x - box.x) * sx, y: next.y + (y - box.y) * sy }))),
  };
}
