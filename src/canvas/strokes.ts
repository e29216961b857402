// Where drawings and canvas texts lie, worked out from their records so that the page needn't be measured.
// A drawing is drawn in a layer: that of the board, or that of the item it is attached to, which begins at the
// corner of the item's box and turns with it. In its layer it may be turned once more, about its own middle.

import { drawnBox, drawnScale } from '../model/drawings.ts';
import { strokePath } from '../model/outlines.ts';
import { centerOf, turned, turnedBounds } from '../model/rotation.ts';
import type { Annotation, Item, Point, Rect, Shape } from '../model/scene.ts';

type Points = readonly Readonly<Point>[];

/** A drawing in the coordinates of its layer. It never changes: another shape is another object. */
export type Geometry = {
  readonly points: Points;
  /** How much larger than its numbers say the drawing is drawn. */
  readonly scale: number;
  /** Stroke width; a highlighter draws five times as wide. */
  readonly width: number;
  /** Around the points, or around the whole of a text. The drawing turns about its centre. */
  readonly box: Readonly<Rect>;
};

type Kept = Geometry & {
  readonly source: Points;
  readonly drawnWidth: number;
  readonly baseWidth: number | null | undefined;
  readonly w: number | undefined;
  readonly h: number | undefined;
  path?: string;
};

const known = new WeakMap<Annotation, Kept>();

/** The same object as last time if nothing changed but place and colour. */
export function drawingGeometry(drawing: Annotation, parent?: Item): Geometry {
  const { points: source, width: drawnWidth, baseWidth } = drawing;
  const [w, h] = [parent?.w, parent?.h];
  const last = known.get(drawing);
  if (
    last?.source === source &&
    last.drawnWidth === drawnWidth &&
    last.baseWidth === baseWidth &&
    last.w === w &&
    last.h === h
  )
    return last;
  const scale = drawnScale(drawing, parent);
  const points = parent ? source.map(({ x, y }) => ({ x: x * parent.w, y: y * parent.h })) : source;
  const box = drawnBox(drawing, points, scale);
  const geometry = { points, scale, width: drawnWidth * scale, box, source, drawnWidth, baseWidth, w, h };
  // The box of a text also depends on what is written in it, and is quickly found.
  if (drawing.type !== 'text') known.set(drawing, geometry);
  return geometry;
}

/** The smooth path of a pen or highlighter stroke. */
export function penPath(geometry: Geometry): string {
  const { points, width } = geometry;
  return ((geometry as Kept).path ??= strokePath(points, Math.max(0.6, width * 0.12)));
}

/** The corners of a shape with straight sides, which spans the box between its first and its last point. */
export function shapeCorners(shape: Shape | undefined, p: Readonly<Point>, q: Readonly<Point>): Point[] {
  const [left, top, right, bottom] = [Math.min(p.x, q.x), Math.min(p.y, q.y), Math.max(p.x, q.x), Math.max(p.y, q.y)];
  const [x, y] = [(left + right) / 2, (top + bottom) / 2];
  // biome-ignore format: corners in pairs
  const corners = {
    triangle: [x, top, right, bottom, left, bottom],
    diamond: [x, top, right, y, x, bottom, left, y],
    box: [left, top, right, top, right, bottom, left, bottom],
  };
  const flat = corners[shape === 'triangle' || shape === 'diamond' ? shape : 'box'];
  return Array.from({ length: flat.length / 2 }, (_, i) => ({ x: flat[2 * i]!, y: flat[2 * i + 1]! }));
}

/** Half the width of the line as it is drawn. */
export const halfLine = ({ type }: Annotation, { width }: Geometry): number =>
  type === 'text' ? 0 : type === 'highlighter' ? width * 2.5 : width / 2;

/** The upright box on the board around a drawing as it is seen. */
export function seenBounds(drawing: Annotation, parent?: Item): Rect {
  const geometry = drawingGeometry(drawing, parent);
  const half = halfLine(drawing, geometry);
  const { x, y, w, h } = geometry.box;
  const box = { x: x - half, y: y - half, w: w + 2 * half, h: h + 2 * half };
  if (!parent) return turnedBounds(box, drawing.rotation);
  const center = centerOf(box);
  const there = turned({ x: parent.x + center.x, y: parent.y + center.y }, centerOf(parent), parent.rotation);
  return turnedBounds(
    { ...box, x: there.x - box.w / 2, y: there.y - box.h / 2 },
    (drawing.rotation ?? 0) + (parent.rotation ?? 0),
  );
}

/** What the board's fit shows of a drawing: a text whole, and even a dot with some room beside it. */
export function fitBounds(drawing: Annotation): Rect {
  const { x, y, w, h } = drawingGeometry(drawing).box;
  if (drawing.type === 'text') return turnedBounds({ x, y, w, h }, drawing.rotation);
  return { x, y, w: Math.max(50, w), h: Math.max(35, h) };
}

/** A board point among the points of a drawing's geometry, however the drawing and its item are turned. */
export function pointInDrawing(drawing: Annotation, point: Readonly<Point>, parent?: Item): Point {
  let at = point;
  if (parent) {
    const { x, y } = turned(point, centerOf(parent), -(parent.rotation ?? 0));
    at = { x: x - parent.x, y: y - parent.y };
  }
  return turned(at, centerOf(drawingGeometry(drawing, parent).box), -(drawing.rotation ?? 0));
}

/** Is the point in the box of a text, or within `room` of it? */
export function isOnText(drawing: Annotation, point: Readonly<Point>, room: number, parent?: Item): boolean {
  if (drawing.type !== 'text' || !drawing.points.length) return false;
  const { x, y, w, h } = drawingGeometry(drawing, parent).box;
  const at = pointInDrawing(drawing, point, parent);
  return at.x >= x - room && at.x <= x + w + room && at.y >= y - room && at.y <= y + h + room;
}

/** Does the drawing belong to the page that its PDF shows? All others do. */
export const isOnShownPage = (drawing: Annotation, parent?: Item): boolean =>
  !drawing.page || !parent || drawing.page === (parent.page ?? 1);

/** The drawings that an area of the board touches. */
export const drawingsIn = (
  drawings: readonly Annotation[],
  area: Readonly<Rect>,
  parentOf: (drawing: Annotation) => Item | undefined,
): Annotation[] =>
  drawings.filter((drawing) => {
    const parent = drawing.parent ? parentOf(drawing) : undefined;
    if (!drawing.points.length || (drawing.parent && !parent) || !isOnShownPage(drawing, parent)) return false;
    const { x, y, w, h } = seenBounds(drawing, parent);
    return x <= area.x + area.w && x + w >= area.x && y <= area.y + area.h && y + h >= area.y;
  });
