// Where drawings and canvas texts lie, worked out from their records so that the page needn't be measured.
// A drawing is drawn in a layer: that of the board, or that of the item it is attached to, which begins at the
// corner of the item's box and turns with it. In its layer it may be turned once more, about its own middle.

import { clamp } from '../model/clamp.ts';
import { carriedBy, drawnBox, drawnScale } from '../model/drawings.ts';
import { meetsTurned } from '../model/marquee.ts';
import { listed, type Points } from '../model/points.ts';
import { centerOf, turned, turnedBounds } from '../model/rotation.ts';
import type { Annotation, Item, Point, Rect, Shape } from '../model/scene.ts';

/** A drawing in the coordinates of its layer. It never changes: another shape is another object. */
export type Geometry = {
  readonly points: Points;
  /** How much larger than its numbers say the drawing is drawn. */
  readonly scale: number;
  /** Stroke width; a highlighter draws five times as wide. */
  readonly width: number;
  /** Around the points, or around the whole of a text. The drawing turns about its centre. */
  readonly box: Readonly<Rect>;
  /** While the drawing is carried: where it was taken, which its points still tell, and how far away it is. */
  readonly carried?: { readonly from: Geometry; readonly by: Readonly<Point> };
};

type Kept = Geometry & {
  readonly source: Points;
  readonly drawnWidth: number;
  readonly baseWidth: number | null | undefined;
  readonly w: number | undefined;
  readonly h: number | undefined;
};

const known = new WeakMap<Annotation, Kept>();

/** The same object as last time if nothing changed but place and colour, unless the drawing is carried. */
export function drawingGeometry(drawing: Annotation, parent?: Item): Geometry {
  const from = settledGeometry(drawing, parent);
  const by = carriedBy(drawing);
  if (!by) return from;
  const { x, y, w, h } = from.box;
  return { ...from, box: { x: x + by.x, y: y + by.y, w, h }, carried: { from, by } };
}

function settledGeometry(drawing: Annotation, parent?: Item): Geometry {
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

/** Points of a stroke closer than this are left out. Seen from far away, most of them can't be told apart. */
export const penTolerance = ({ width }: Geometry, zoom: number): number => Math.max(0.6, width * 0.12, 1 / zoom);

/** Scaled by `sx` and `sy`, then moved. */
export type Placement = { readonly sx: number; readonly sy: number; readonly x: number; readonly y: number };

/** Neither moved nor scaled since it was drawn: one for all, since there are thousands. */
export const inPlace: Placement = { sx: 1, sy: 1, x: 0, y: 0 };

/** How a drawing lies to what it was, if it was only moved or scaled: then its old path serves on. */
export function placement(was: Geometry, is: Geometry): Placement | undefined {
  if (was.points === is.points) return inPlace;
  if (was.points.length !== is.points.length) return undefined;
  const ratio = (a: number, b: number): number => (a > 0.01 && Math.abs(a - b) > 1e-6 * a ? b / a : 1);
  const [sx, sy] = [ratio(was.box.w, is.box.w), ratio(was.box.h, is.box.h)];
  const [x, y] = [is.box.x - was.box.x * sx, is.box.y - was.box.y * sy];
  // A hundredth of a pixel at the closest zoom.
  const near = 0.001;
  const [before, after] = [listed(was.points), listed(is.points)];
  for (let i = 0; i < after.length; i++) {
    const [from, to] = [before[i]!, after[i]!];
    if (Math.abs(from.x * sx + x - to.x) > near || Math.abs(from.y * sy + y - to.y) > near) return undefined;
  }
  return { sx, sy, x, y };
}

type Sides = { readonly [Side in 'left' | 'top' | 'right' | 'bottom' | 'x' | 'y']: number } & {
  readonly p: Readonly<Point>;
  readonly q: Readonly<Point>;
};

/** The corners of each shape between p and q, with the middle at x and y: x and y in turn. An ellipse has none. */
// biome-ignore format: corners in pairs
const corners: Readonly<Record<Exclude<Shape, 'ellipse'>, (sides: Sides) => number[]>> = {
  box: ({ p, q }) => [p.x, p.y, q.x, p.y, q.x, q.y, p.x, q.y],
  triangle: ({ left, top, right, bottom, x }) => [x, top, right, bottom, left, bottom],
  diamond: ({ left, top, right, bottom, x, y }) => [x, top, right, y, x, bottom, left, y],
};

/** The closed line of a shape, which spans the box between two points. That of a box begins at the first. */
export function shapeLine(shape: Shape, p: Readonly<Point>, q: Readonly<Point>): Point[] {
  const [left, top, right, bottom] = [Math.min(p.x, q.x), Math.min(p.y, q.y), Math.max(p.x, q.x), Math.max(p.y, q.y)];
  const [x, y] = [(left + right) / 2, (top + bottom) / 2];
  if (shape === 'ellipse')
    return Array.from({ length: 49 }, (_, at) => ({
      x: x + Math.cos((at * Math.PI) / 24) * (q.x - x),
      y: y + Math.sin((at * Math.PI) / 24) * (q.y - y),
    }));
  const flat = corners[shape]({ left, top, right, bottom, x, y, p, q });
  return Array.from({ length: flat.length / 2 + 1 }, (_, i) => {
    const at = (2 * i) % flat.length;
    return { x: flat[at]!, y: flat[at + 1]! };
  });
}

/** How strongly a drawing shows when nothing else fades it. */
export function annotationOpacity(drawing: Pick<Annotation, 'type' | 'opacity'>): number {
  if (drawing.opacity === undefined) return drawing.type === 'highlighter' ? 0.35 : 1;
  return clamp(Number(drawing.opacity) || 0, 0, 1);
}

/** Half the width of the line as it is drawn. */
export const halfLine = ({ type }: Annotation, { width }: Geometry): number =>
  type === 'text' ? 0 : type === 'highlighter' ? width * 2.5 : width / 2;

/** The box of a drawing on the board, and how far it is turned about its middle. */
export function boxOnBoard(drawing: Annotation, parent?: Item): Rect & { rotation: number } {
  const { box } = drawingGeometry(drawing, parent);
  const rotation = drawing.rotation ?? 0;
  if (!parent) return { ...box, rotation };
  const { x, y } = centerOf(box);
  const there = turned({ x: parent.x + x, y: parent.y + y }, centerOf(parent), parent.rotation);
  const { w, h } = box;
  return { x: there.x - w / 2, y: there.y - h / 2, w, h, rotation: rotation + (parent.rotation ?? 0) };
}

/** The same box with the width of the line around it. */
function inkOnBoard(drawing: Annotation, parent?: Item): Rect & { rotation: number } {
  const half = halfLine(drawing, drawingGeometry(drawing, parent));
  const { x, y, w, h, rotation } = boxOnBoard(drawing, parent);
  return { x: x - half, y: y - half, w: w + 2 * half, h: h + 2 * half, rotation };
}

/** The upright box on the board around a drawing as it is seen. */
export function seenBounds(drawing: Annotation, parent?: Item): Rect {
  const ink = inkOnBoard(drawing, parent);
  return turnedBounds(ink, ink.rotation);
}

/** What the board's fit shows of a drawing: a text whole, and even a dot with some room beside it. */
export function fitBounds(drawing: Annotation): Rect {
  const box = turnedBounds(drawingGeometry(drawing).box, drawing.rotation);
  return drawing.type === 'text' ? box : { ...box, w: Math.max(50, box.w), h: Math.max(35, box.h) };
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

/** Does the area of the board touch the drawing? Asked of every drawing at each move: most are settled by their box. */
export function isIn(area: Readonly<Rect>, drawing: Annotation, parent?: Item): boolean {
  const geometry = drawingGeometry(drawing, parent);
  const isUpright = !parent && !drawing.rotation;
  const { x, y, w, h } = isUpright ? geometry.box : seenBounds(drawing, parent);
  const half = isUpright ? halfLine(drawing, geometry) : 0;
  return x - half <= area.x + area.w && x + w + half >= area.x && y - half <= area.y + area.h && y + h + half >= area.y;
}

/** The drawings that an area of the board touches. */
export const drawingsIn = (
  drawings: readonly Annotation[],
  area: Readonly<Rect>,
  parentOf: (drawing: Annotation) => Item | undefined,
): Annotation[] =>
  drawings.filter((drawing) => {
    const parent = drawing.parent ? parentOf(drawing) : undefined;
    if (!drawing.points.length || (drawing.parent && !parent) || !isOnShownPage(drawing, parent)) return false;
    const isTurned = !!drawing.rotation || !!parent?.rotation;
    return isIn(area, drawing, parent) && (!isTurned || meetsTurned(area, inkOnBoard(drawing, parent)));
  });
