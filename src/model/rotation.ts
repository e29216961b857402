// Turning things about a centre. Angles are degrees, clockwise on the screen.

import type { Point, Rect } from './scene.ts';

export const centerOf = ({ x, y, w, h }: Readonly<Rect>): Point => ({ x: x + w / 2, y: y + h / 2 });

/** Quarter turns, which people make by holding Shift, are exact: pi itself is not. */
function cosAndSin(degrees: number): readonly [cos: number, sin: number] {
  const quarters = (((degrees / 90) % 4) + 4) % 4;
  if (Number.isInteger(quarters)) return [[1, 0, -1, 0][quarters]!, [0, 1, 0, -1][quarters]!];
  const angle = (degrees * Math.PI) / 180;
  return [Math.cos(angle), Math.sin(angle)];
}

export function turned(point: Readonly<Point>, about: Readonly<Point>, degrees = 0): Point {
  if (!degrees) return { x: point.x, y: point.y };
  const [cos, sin] = cosAndSin(degrees);
  const [x, y] = [point.x - about.x, point.y - about.y];
  return { x: about.x + x * cos - y * sin, y: about.y + x * sin + y * cos };
}

/** The upright box around a box that is turned about its own centre. */
export function turnedBounds(box: Readonly<Rect>, degrees = 0): Rect {
  if (!degrees) return { x: box.x, y: box.y, w: box.w, h: box.h };
  const [cos, sin] = cosAndSin(degrees).map(Math.abs) as [number, number];
  const [w, h] = [box.w * cos + box.h * sin, box.w * sin + box.h * cos];
  return { x: box.x + (box.w - w) / 2, y: box.y + (box.h - h) / 2, w, h };
}

/** Does a box that is turned about its own centre contain the point? Its edges count. */
export function isInTurned(box: Readonly<Rect>, point: Readonly<Point>, degrees = 0): boolean {
  const { x, y } = turned(point, centerOf(box), -degrees);
  return x >= box.x && x <= box.x + box.w && y >= box.y && y <= box.y + box.h;
}

/** How an object and the pointer stood when its rotation handle was pressed. */
type RotationStart = { readonly center: Point; readonly angle: number; readonly pointer: number };

const pointerAngle = (center: Readonly<Point>, pointer: Readonly<Point>) =>
  Math.atan2(pointer.y - center.y, pointer.x - center.x);

export const rotationStart = (object: Readonly<Rect> & { readonly rotation?: number }, point: Readonly<Point>) => {
  const center = centerOf(object);
  return { center, angle: object.rotation ?? 0, pointer: pointerAngle(center, point) } satisfies RotationStart;
};

/** The object's rotation once the pointer is at `current`; with `snap` it comes to rest on eighths of a turn. */
export function rotationAngle(
  start: RotationStart,
  origin: Readonly<Point>,
  current: Readonly<Point>,
  snap = false,
): number {
  const angle = start.angle + ((pointerAngle(origin, current) - start.pointer) * 180) / Math.PI;
  return snap ? Math.round(angle / 45) * 45 : angle;
}
