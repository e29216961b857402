// Which drawing the eraser takes: the topmost whose line, outline or text is near the pointer.

import { clamp } from '../model/clamp.ts';
import { arrowHead } from '../model/outlines.ts';
import { listed } from '../model/points.ts';
import type { Annotation, Item, Point } from '../model/scene.ts';
import { drawingGeometry, halfLine, isOnShownPage, isOnText, pointInDrawing, shapeLine } from './strokes.ts';

type Points = readonly Readonly<Point>[];

/** In screen pixels. */
const reach = { line: 10, text: 6 };

/** `spared` are drawings that are locked, hidden or not shown at this moment. */
export function drawingToErase(
  drawings: readonly Annotation[],
  point: Readonly<Point>,
  zoom: number,
  parentOf: (drawing: Annotation) => Item | undefined,
  spared: (drawing: Annotation) => boolean,
): Annotation | undefined {
  return drawings.findLast((drawing) => {
    const parent = drawing.parent ? parentOf(drawing) : undefined;
    if ((drawing.parent && !parent) || !isOnShownPage(drawing, parent)) return false;
    return isNear(drawing, point, zoom, parent) && !spared(drawing);
  });
}

function isNear(drawing: Annotation, point: Readonly<Point>, zoom: number, parent?: Item): boolean {
  if (drawing.type === 'text') return isOnText(drawing, point, reach.text / zoom, parent);
  const geometry = drawingGeometry(drawing, parent);
  if (!geometry.points.length) return false;
  const at = pointInDrawing(drawing, point, parent);
  const room = reach.line / zoom + halfLine(drawing, geometry);
  const { x, y, w, h } = geometry.box;
  // An arrow's head may stick out of the box around its ends.
  const around = drawing.type === 'arrow' ? room + Math.max(4, 1.8 * geometry.width) : room;
  if (at.x < x - around || at.x > x + w + around || at.y < y - around || at.y > y + h + around) return false;
  return outlines(drawing, listed(geometry.points), geometry.width).some((line) => passes(line, at, room));
}

/** The lines that a drawing consists of. */
function outlines(drawing: Annotation, points: Points, width: number): Points[] {
  const [first, last] = [points[0]!, points.at(-1)!];
  if (drawing.type === 'arrow') {
    const { left, right } = arrowHead(first, last, width);
    return [points, [left, last, right, left]];
  }
  if (drawing.type !== 'box' || points.length < 2) return [points];
  // The sides of the box around it count for every shape: that is where its handles are.
  return [shapeLine('box', first, last), shapeLine(drawing.shape ?? 'box', first, last)];
}

/** Does the line come within `room` of the point? */
function passes(line: Points, { x, y }: Readonly<Point>, room: number): boolean {
  let a = line[0]!;
  for (const b of line) {
    const [dx, dy] = [b.x - a.x, b.y - a.y];
    const length = dx * dx + dy * dy;
    const along = length ? clamp(((x - a.x) * dx + (y - a.y) * dy) / length, 0, 1) : 0;
    if ((x - a.x - along * dx) ** 2 + (y - a.y - along * dy) ** 2 <= room * room) return true;
    a = b;
  }
  return false;
}
