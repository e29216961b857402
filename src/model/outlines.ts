// Arrows and strokes as the text of vector paths.

import type { Point } from './scene.ts';

type Points = readonly Readonly<Point>[];

/**
 * The shaft ends where the head begins, so that even a thick one can't cover the tip: draw it with flat ends,
 * and fill the head.
 */
export function arrowGeometry(p: Readonly<Point>, q: Readonly<Point>, width: number): { shaft: string; head: string } {
  const { base, left, right } = arrowHead(p, q, width);
  return {
    shaft: `M ${p.x} ${p.y} L ${base.x} ${base.y}`,
    head: `M ${q.x} ${q.y} L ${left.x} ${left.y} L ${right.x} ${right.y} Z`,
  };
}

/** The corners of an arrow's head, its tip aside, and the middle between them. */
export function arrowHead(p: Readonly<Point>, q: Readonly<Point>, width: number) {
  const length = Math.hypot(q.x - p.x, q.y - p.y);
  const u = length ? { x: (q.x - p.x) / length, y: (q.y - p.y) / length } : { x: 1, y: 0 };
  const head = Math.min(length, Math.max(8, 4 * width));
  const half = Math.min(0.55 * head, Math.max(4, 1.8 * width));
  const base = { x: q.x - u.x * head, y: q.y - u.y * head };
  return {
    base,
    left: { x: base.x - u.y * half, y: base.y + u.x * half },
    right: { x: base.x + u.y * half, y: base.y - u.x * half },
  };
}

/** One smooth path through a freehand stroke. Points closer than `tolerance` to the one before are left out. */
export function strokePath(points: Points, tolerance = 0.75): string {
  const [first = '', ...more] = strokeParts(points, tolerance);
  return first + more.map((part) => part.slice(part.indexOf(' C'))).join('');
}

/** Curves in one part of a path. */
const partLength = 250;

/**
 * The same path in parts, each of which begins where the one before it ends: a long stroke grows by its last part
 * alone, and the page needn't read and draw all of it again.
 *
 * A stroke in the making is asked for again with each new point, and only its end changes then. So the last
 * stroke is remembered, and goes on from where it was.
 */
export function strokeParts(points: Points, tolerance: number): string[] {
  const first = points[0];
  const end = points.at(-1);
  if (!first || !end) return [];
  if (points.length === 1) return [`M ${first.x} ${first.y} l .01 .01`];
  if (last.tolerance !== tolerance || !continues(last, points)) last = begun(first, tolerance);
  const stroke = last;

  // The last point is always kept, but only for now: the next one may make it an inner point too close to keep.
  for (let i = stroke.seen; i < points.length - 1; i++) {
    const point = points[i]!;
    const before = stroke.kept.at(-1)!;
    if ((point.x - before.x) ** 2 + (point.y - before.y) ** 2 >= tolerance ** 2) stroke.kept.push(point);
  }
  stroke.seen = points.length - 1;
  stroke.points = points;

  // A curve depends on three points after its start; those that have them won't change any more.
  const { kept, parts, recent } = stroke;
  while (stroke.curves + 3 < kept.length) {
    if (recent.length > partLength) parts.push(recent.splice(0).join(''));
    if (!recent.length) recent.push(moveTo(smoothed(kept, stroke.curves)));
    recent.push(curve(kept, stroke.curves++));
  }
  kept.push(end);
  const open = recent.length ? [...recent] : [moveTo(smoothed(kept, stroke.curves))];
  for (let i = stroke.curves; i < kept.length - 1; i++) open.push(curve(kept, i));
  kept.pop();
  return [...parts, open.join('')];
}

type Stroke = {
  tolerance: number;
  points: Points;
  /** How many of the points were looked at as inner points, and which of those were kept. */
  seen: number;
  kept: Readonly<Point>[];
  /** How many curves won't change any more: those of the full parts, and the recent ones after a move to their start. */
  curves: number;
  parts: string[];
  recent: string[];
};

let last = begun({ x: NaN, y: NaN }, 0);

function begun(first: Readonly<Point>, tolerance: number): Stroke {
  return { tolerance, points: [first], seen: 1, kept: [first], curves: 0, parts: [], recent: [] };
}

function continues({ points: before, seen }: Stroke, points: Points): boolean {
  if (points.length <= seen) return false;
  for (let i = 0; i < seen; i++) {
    const [a, b] = [before[i]!, points[i]!];
    if (a !== b && (a.x !== b.x || a.y !== b.y)) return false;
  }
  return true;
}

const moveTo = ({ x, y }: Readonly<Point>): string => `M ${x} ${y}`;

/** The curve from one kept point to the next, both smoothed, with the direction at each from its neighbours. */
function curve(kept: Points, i: number): string {
  const b = smoothed(kept, i);
  const c = smoothed(kept, i + 1);
  const a = i > 0 ? smoothed(kept, i - 1) : b;
  const e = i + 2 < kept.length ? smoothed(kept, i + 2) : c;
  return ` C ${b.x + (c.x - a.x) / 6} ${b.y + (c.y - a.y) / 6} ${c.x - (e.x - b.x) / 6} ${c.y - (e.y - b.y) / 6} ${c.x} ${c.y}`;
}

function smoothed(kept: Points, i: number): Readonly<Point> {
  const point = kept[i]!;
  const [before, after] = [kept[i - 1], kept[i + 1]];
  if (!before || !after) return point;
  return { x: (before.x + 2 * point.x + after.x) / 4, y: (before.y + 2 * point.y + after.y) / 4 };
}
