// Drawings and canvas texts: how large they are drawn, how they pass between the board and an item that they are
// attached to, and the record of a drawing that the assistant asks for. An attached drawing has its points as
// fractions of the item's unturned box, and grows with the item from `baseWidth` on.

import { PackedPoints } from './points.ts';
import { isOneOf } from './reading.ts';
import { centerOf, turned } from './rotation.ts';
import { type Annotation, type Item, type Point, type Rect, type Shape, shapes } from './scene.ts';
import { within } from './within.ts';

type Turnable = Readonly<Rect> & { readonly rotation?: number };
type Points = Annotation['points'];

/** How much larger than its numbers say a drawing is drawn: its item may have been scaled since. */
export const drawnScale = (drawing: Annotation, parent?: Readonly<Rect>): number =>
  parent && drawing.baseWidth ? parent.w / drawing.baseWidth : 1;

/** Older texts have no size of their own, but the width of the brush they were made with. */
export const textFontSize = ({ fontSize, width }: Annotation): number => fontSize ?? Math.max(12, width * 5 + 10);

/** The font size of a canvas text, and the box that it has or needs. */
export function textSize(drawing: Annotation, scale = 1): { fontSize: number; w: number; h: number } {
  const fontSize = textFontSize(drawing);
  const lines = (drawing.text ?? '').split('\n');
  const longest = lines.reduce((most, line) => Math.max(most, line.length), 0);
  return {
    fontSize: fontSize * scale,
    w: (drawing.textWidth ?? Math.max(160, longest * fontSize * 0.6)) * scale,
    h: (drawing.textHeight ?? Math.max(50, lines.length * fontSize * 1.3)) * scale,
  };
}

const boxes = new WeakMap<Points, Readonly<Rect>>();

/** The box around the points, which never change; of no points, an empty one at 0, 0. */
export function pointBounds(points: Points): Readonly<Rect> {
  if (!points.length) return { x: 0, y: 0, w: 0, h: 0 };
  const known = boxes.get(points);
  if (known) return known;
  let left = Infinity;
  let top = Infinity;
  let right = -Infinity;
  let bottom = -Infinity;
  for (let at = 0; at < points.length; at++) {
    const { x, y } = points.at(at)!;
    if (x < left) left = x;
    if (x > right) right = x;
    if (y < top) top = y;
    if (y > bottom) bottom = y;
  }
  const box = { x: left, y: top, w: right - left, h: bottom - top };
  boxes.set(points, box);
  return box;
}

/** The unturned box that a drawing with these points fills, line width aside. It turns about its centre. */
export function drawnBox(drawing: Annotation, points: Points, scale = 1): Readonly<Rect> {
  const anchor = points.at(0);
  if (drawing.type !== 'text' || !anchor) return pointBounds(points);
  const { fontSize, w, h } = textSize(drawing, scale);
  return { x: anchor.x, y: anchor.y - fontSize, w, h };
}

/** A board point in an item's drawing space: fractions of its box, whichever way the item is turned. */
export function attachmentPoint(parent: Turnable, point: Readonly<Point>): Point {
  const { x, y } = turned(point, centerOf(parent), -(parent.rotation ?? 0));
  return { x: (x - parent.x) / parent.w, y: (y - parent.y) / parent.h };
}

/** Where an attached drawing lies on the board. Its own box isn't turned with the item: that is in `rotation`. */
export function placeOnBoard(drawing: Annotation, parent: Turnable): { points: Points; rotation: number } {
  const points = drawing.points.map(({ x, y }) => ({ x: parent.x + x * parent.w, y: parent.y + y * parent.h }));
  const center = centerOf(drawnBox(drawing, points, drawnScale(drawing, parent)));
  const there = turned(center, centerOf(parent), parent.rotation);
  return {
    points: shifted(points, there.x - center.x, there.y - center.y),
    rotation: (drawing.rotation ?? 0) + (parent.rotation ?? 0),
  };
}

/** The way back: fractions of the item's box for board points whose drawing turns about `center`. */
export function pointsInItem(points: Points, center: Readonly<Point>, parent: Turnable): Points {
  const here = turned(center, centerOf(parent), -(parent.rotation ?? 0));
  return shifted(points, here.x - center.x, here.y - center.y).map(({ x, y }) => ({
    x: (x - parent.x) / parent.w,
    y: (y - parent.y) / parent.h,
  }));
}

export function shifted(points: Points, dx: number, dy: number): Points {
  if (!dx && !dy) return points;
  if (points instanceof PackedPoints) return points.shifted(dx, dy);
  return points.map(({ x, y }) => ({ x: x + dx, y: y + dy }));
}

const carried = new Map<Annotation, Readonly<Point>>();

/**
 * A stroke that follows the hand keeps its points until it is let go, since new ones for thousands of strokes take longer
 * than a frame may. Until then it lies so far from them.
 */
export const carriedBy = (drawing: Annotation): Readonly<Point> | undefined =>
  carried.size ? carried.get(drawing) : undefined;

export const carry = (stroke: Annotation, by: Readonly<Point>): unknown => carried.set(stroke, by);

/** All that is carried gets its points where it lies now, or is back where it was taken. */
export function letGo(isBack = false): void {
  if (!isBack) for (const [stroke, { x, y }] of carried) stroke.points = shifted(stroke.points, x, y);
  carried.clear();
}

/** Attaches a drawing of the board to an item, without moving it. */
export function attach(drawing: Annotation, parent: Item): void {
  drawing.points = pointsInItem(drawing.points, centerOf(drawnBox(drawing, drawing.points)), parent);
  turnBy(drawing, -(parent.rotation ?? 0));
  drawing.parent = parent.id;
  drawing.baseWidth = parent.w;
  if (parent.type === 'pdf') drawing.page = parent.page ?? 1;
  delete drawing.groupId;
}

/** Makes an attached drawing one of the board's own, as it stands and as large as it is seen. */
export function detach(drawing: Annotation, parent: Item): void {
  const scale = drawnScale(drawing, parent);
  const { fontSize } = textSize(drawing, scale);
  drawing.points = placeOnBoard(drawing, parent).points;
  turnBy(drawing, parent.rotation ?? 0);
  if (drawing.type === 'text') {
    drawing.fontSize = within.fontSize(fontSize);
    if (drawing.textWidth) drawing.textWidth = within.textBox(drawing.textWidth * scale);
    if (drawing.textHeight) drawing.textHeight = within.textBox(drawing.textHeight * scale);
  }
  drawing.width = within.strokeWidth(drawing.width * scale);
  delete drawing.parent;
  delete drawing.baseWidth;
  delete drawing.page;
}

function turnBy(drawing: Annotation, degrees: number): void {
  if (degrees) drawing.rotation = within.rotation((drawing.rotation ?? 0) + degrees);
}

/** What the assistant says of a drawing that it wants on the board. */
export type DrawingAction = {
  readonly shape: Shape | 'line' | 'pen' | 'highlighter' | 'arrow' | 'text';
  readonly points: Points;
  readonly color?: string;
  readonly text?: string;
  readonly w?: number;
  readonly h?: number;
};

export function drawingRecord(action: DrawingAction, { id, color = '#b7ee85' }: { id: string; color?: string }) {
  const { shape } = action;
  const isBox = isOneOf(shape, shapes);
  const record: Annotation = {
    id,
    type: isBox ? 'box' : shape === 'line' ? 'pen' : shape,
    ...(isBox && { shape }),
    color: action.color ?? color,
    width: 3,
    opacity: 1,
    parent: null,
    points: action.points.map(({ x, y }) => ({ x, y })),
  };
  if (shape !== 'text') return record;
  return { ...record, text: action.text, fontSize: 24, textWidth: action.w ?? 240, textHeight: action.h ?? 80 };
}
