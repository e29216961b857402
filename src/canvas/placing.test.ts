import assert from 'node:assert/strict';
import { test } from 'vitest';
import { board, group, item } from '../../tests/small-scene.ts';
import { besideEverything, checklistRect, displaySize, noteRect, placesAbout } from './placing.ts';

const free = { snap: false, spacing: 24 };
const grid = { snap: true, spacing: 24 };

test('media come onto the board no larger than 500 × 420, but as wide and high as can be taken, and never squeezed', () => {
  // The least side of 40 wins over the limits: to fit 500, 5000 × 100 would shrink to a height of
  // 10, so the scale is 0.4 and not 0.1.
  const cases = [
    [1920, 1080, 500, 281.25],
    [10, 10, 40, 40],
    [5000, 100, 2000, 40],
    [1440, 20_000, 40, 555.56],
    [100, 840, 50, 420],
  ] as const;
  for (const [w, h, ...expected] of cases)
    assert.deepEqual(
      Object.values(displaySize({ w, h })).map((side) => Math.round(side * 100) / 100),
      expected,
    );
});

test('new items stand in a grid about the point, on the lines of the board’s grid when it snaps', () => {
  // With the gaps of 50 and 75 a cell is 100 × 100. On the grid, the first of two moves from -75
  // to -72.
  const size = { w: 50, h: 25 };
  const places = (count: number, on = free) =>
    placesAbout({ x: 0, y: 0 }, Array(count).fill(size), on)
      .map(({ x, y }) => `${x},${y}`)
      .join(' ');
  assert.equal(places(1), '-25,-12.5');
  assert.equal(places(5), '-125,-62.5 -25,-62.5 75,-62.5 -125,37.5 -25,37.5');
  assert.equal(places(2, grid), '-72,-24 24,-24');
});

test('imports that shouldn’t mix with the board go to its right', () => {
  assert.equal(besideEverything(board()), undefined);
  const scene = board({ items: [item('1', { y: 50 })], groups: [group('a', { x: 300, y: -70 })] });
  // The group ends farthest right and begins highest; 340 and the last 220 are the distances added
  // to that corner.
  assert.deepEqual(besideEverything(scene), { x: 300 + 220 + 340, y: -70 + 220 });
});

test('a note is as large as it was drawn, and a press makes one of the usual size', () => {
  // A press is judged in screen pixels: the way to (3, 3) is 4.24 at zoom 1 but 8.49 at zoom 2,
  // which draws a note of the least size.
  const cases = [
    // to, zoom, grid, note, side of a checklist
    [[3, 3], 1, free, [0, 0, 320, 220], 320],
    [[3, 3], 2, free, [0, 0, 80, 60], 180],
    [[-200, 90], 1, free, [-200, 0, 200, 90], 200],
    [[3, 3], 1, grid, [0, 0, 312, 216], 312],
    [[50, -200], 1, grid, [0, -192, 96, 192], 192],
  ] as const;
  for (const [[x, y], zoom, on, [left, top, w, h], side] of cases) {
    assert.deepEqual(noteRect({ x: 0, y: 0 }, { x, y }, zoom, on), { x: left, y: top, w, h });
    assert.deepEqual(checklistRect({ x: 0, y: 0 }, { x, y }, zoom, on), { x: left, y: top, w: side, h: side });
  }
});
