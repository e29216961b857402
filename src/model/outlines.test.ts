/*
 * Checks the path strings for arrows and freehand strokes. Arrows and the shortest strokes are
 * compared with fixed strings, longer strokes with plainPath, which works out the whole path anew
 * from the points each time. The results must match character for character, so even a different
 * order of sums that rounds otherwise would fail.
 */
import assert from 'node:assert/strict';
import fc from 'fast-check';
import { test } from 'vitest';
import { arrowGeometry, strokeParts, strokePath } from './outlines.ts';

type Point = { x: number; y: number };

// A head of 8 on a length of 100 leaves a shaft up to 92. With a length of 4 the head shrinks to 4
// and the shaft to nothing; without any length the numbers must stay finite.
test('an arrow ends its shaft at the base of its head, which never is longer than the arrow', () => {
  const cases = [
    ['long and thin', [0, 0, 100, 0, 1], 'M 0 0 L 92 0', 'M 100 0 L 92 4 L 92 -4 Z'],
    ['thick', [0, 0, 100, 0, 5], 'M 0 0 L 80 0', 'M 100 0 L 80 9 L 80 -9 Z'],
    ['shorter than its head', [0, 0, 0, 4, 1], 'M 0 0 L 0 0', 'M 0 4 L -2.2 0 L 2.2 0 Z'],
    ['without length', [7, 7, 7, 7, 3], 'M 7 7 L 7 7', 'M 7 7 L 7 7 L 7 7 Z'],
  ] as const;
  for (const [name, [px, py, qx, qy, width], shaft, head] of cases)
    assert.deepEqual(arrowGeometry({ x: px, y: py }, { x: qx, y: qy }, width), { shaft, head }, name);
});

/** The definition of the path, one step after the other. */
function plainPath(points: readonly Point[], tolerance: number): string {
  if (!points.length) return '';
  const kept: Point[] = [];
  for (const [i, p] of points.entries()) {
    const before = kept.at(-1);
    // Measured from the last point kept, not from the one just before, so many tiny steps add up
    // until one is kept.
    const far = !before || (p.x - before.x) ** 2 + (p.y - before.y) ** 2 >= tolerance ** 2;
    // The last point stays however near it is, so the stroke ends where its points end.
    if (i === 0 || i === points.length - 1 || far) kept.push(p);
  }
  // Neighbours are taken from `kept`, not from points already smoothed. Both ends stay in place.
  const smooth = kept.map((p, i) => {
    const [a, c] = [kept[i - 1], kept[i + 1]];
    return a && c ? { x: (a.x + 2 * p.x + c.x) / 4, y: (a.y + 2 * p.y + c.y) / 4 } : p;
  });
  const start = smooth[0]!;
  let path = `M ${start.x} ${start.y}`;
  if (smooth.length === 1) return `${path} l .01 .01`;
  for (let i = 0; i + 1 < smooth.length; i++) {
    const [b, c] = [smooth[i]!, smooth[i + 1]!];
    // At an end the missing neighbour is the end itself. From 0 to 6 the control points are thus 0
    // + 6 / 6 = 1 and 6 - 6 / 6 = 5.
    const [a, e] = [smooth[i - 1] ?? b, smooth[i + 2] ?? c];
    const [one, two] = [
      { x: b.x + (c.x - a.x) / 6, y: b.y + (c.y - a.y) / 6 },
      { x: c.x - (e.x - b.x) / 6, y: c.y - (e.y - b.y) / 6 },
    ];
    path += ` C ${one.x} ${one.y} ${two.x} ${two.y} ${c.x} ${c.y}`;
  }
  return path;
}

test('a stroke of no points is nothing, of one a dot, of two a single curve', () => {
  assert.equal(strokePath([]), '');
  assert.equal(strokePath([{ x: 1, y: 2 }]), 'M 1 2 l .01 .01');
  const line = [
    { x: 0, y: 0 },
    { x: 6, y: 0 },
  ];
  assert.equal(strokePath(line), 'M 0 0 C 1 0 5 0 6 0');
});

test('a stroke that grows, changes or alternates with another always has the path of its points', () => {
  // So small a grid makes repeated and close points frequent, which the tolerance then drops.
  const point = fc.record({ x: fc.integer({ min: -3, max: 3 }), y: fc.integer({ min: -3, max: 3 }) });
  const step = fc.record({
    stroke: fc.nat(1),
    cut: fc.integer({ min: 0, max: 12 }),
    more: fc.array(point, { maxLength: 6 }),
    tolerance: fc.constantFrom(0.75, 0.75, 0.75, 2),
    copy: fc.boolean(),
  });
  fc.assert(
    fc.property(fc.array(step, { maxLength: 12 }), (steps) => {
      const strokes: Point[][] = [[], []];
      for (const { stroke, cut, more, tolerance, copy } of steps) {
        const before = strokes[stroke]!;
        // Cuts of 3 and more keep everything, so most steps only let the stroke grow.
        const kept = cut < 3 ? before.slice(0, cut) : before;
        // Copied points are equal but other objects, so the path may not depend on which objects
        // hold them.
        strokes[stroke] = [...(copy ? kept.map((p) => ({ ...p })) : kept), ...more];
        assert.equal(strokePath(strokes[stroke], tolerance), plainPath(strokes[stroke], tolerance));
      }
    }),
    { numRuns: 500 },
  );
});

test('a long stroke comes in parts that join, of which only the last changes as it grows', () => {
  // Neighbours are at least 1 apart in x, so a tolerance of 0.6 drops none.
  const points = Array.from({ length: 1000 }, (_, i) => ({ x: i, y: 20 * Math.sin(i) }));
  const before = strokeParts(points.slice(0, 990), 0.6);
  const parts = strokeParts(points, 0.6);
  assert.equal(strokePath(points, 0.6), plainPath(points, 0.6));
  // Ten more points leave the first three parts as they were.
  assert.deepEqual([parts.length, parts.slice(0, -1)], [4, before.slice(0, -1)]);
  // The two numbers after a part's M must be the last two of the part before, or the stroke would
  // have a gap.
  for (const [i, part] of parts.entries())
    if (i) assert.equal(part.split(' ').slice(1, 3).join(), parts[i - 1]!.split(' ').slice(-2).join());
});
