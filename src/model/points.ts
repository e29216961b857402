// The points of long strokes are most of what a large board takes in memory. As numbers side by side they take a third of
// what they take as records, so a page keeps those that it has loaded this way.

import type { Point } from './scene.ts';

type List = readonly Readonly<Point>[];

/** What can be asked of a drawing's points, whichever way they are kept. They never change. */
export type Points = Pick<List, 'length' | 'at' | 'map' | typeof Symbol.iterator>;

export class PackedPoints implements Points {
  /** x and y in turn. */
  readonly #numbers: readonly number[];

  constructor(numbers: readonly number[]) {
    this.#numbers = numbers;
  }

  get length(): number {
    return this.#numbers.length / 2;
  }

  at(place: number): Point | undefined {
    const numbers = this.#numbers;
    const from = 2 * place + (place < 0 ? numbers.length : 0);
    return from >= 0 && from < numbers.length ? { x: numbers[from]!, y: numbers[from + 1]! } : undefined;
  }

  map<To>(make: (point: Readonly<Point>, place: number, all: List) => To): To[] {
    return this.toJSON().map(make);
  }

  [Symbol.iterator](): ArrayIterator<Point> {
    return this.toJSON()[Symbol.iterator]();
  }

  shifted(dx: number, dy: number): PackedPoints {
    return new PackedPoints(this.#numbers.map((number, at) => number + (at % 2 ? dy : dx)));
  }

  /** As records, which is also how they are written. */
  toJSON(): Point[] {
    const numbers = this.#numbers;
    const points: Point[] = [];
    for (let at = 0; at < numbers.length; at += 2) points.push({ x: numbers[at]!, y: numbers[at + 1]! });
    return points;
  }
}

/** Shapes and texts have one or two. */
const fewest = 8;

/** Keeps the points in less memory, unless they say more than where they are. */
export function packed(points: Points): Points {
  if (points instanceof PackedPoints || points.length < fewest) return points;
  const numbers = new Array<number>(2 * points.length);
  let at = 0;
  for (const point of points) {
    for (const field in point) if (field !== 'x' && field !== 'y') return points;
    numbers[at++] = point.x;
    numbers[at++] = point.y;
  }
  return new PackedPoints(numbers);
}

/** The points as a list, for whoever looks at them in any order. */
export const listed = (points: Points): List => (points instanceof PackedPoints ? points.toJSON() : (points as List));
