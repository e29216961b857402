import assert from 'node:assert/strict';
import { test } from 'vitest';
import { item } from '../../tests/small-scene.ts';
import { alphaHitPath, alphaLocalPoint } from './alpha-hit.ts';

/** Pixels drawn as text: '#' is opaque, anything else transparent. */
function path(rows: string[], most?: number): string | null {
  const rgba = rows.flatMap((row) => [...row].flatMap((pixel) => [9, 9, 9, pixel === '#' ? 1 : 0]));
  return alphaHitPath(rgba, rows[0]!.length, rows.length, most);
}

test('opaque pixels become as few upright rectangles as their rows allow', () => {
  const cases: [string[], string][] = [
    [Array(4).fill('##########'), 'M0 0h10v4h-10Z'],
    [['....'], ''],
    [['####', '#..#', '#..#', '####'], 'M0 0h4v1h-4ZM0 1h1v2h-1ZM3 1h1v2h-1ZM0 3h4v1h-4Z'],
    [['#...#', '..#.#', '#...#'], 'M0 0h1v1h-1ZM4 0h1v3h-1ZM2 1h1v1h-1ZM0 2h1v1h-1Z'],
  ];
  for (const [rows, expected] of cases) assert.equal(path(rows), expected);
});

test('a picture that takes too many rectangles has no path', () => {
  assert.equal(path(['#.#.#'], 2), null);
  assert.equal(path(['#.#..'], 2), 'M0 0h1v1h-1ZM2 0h1v1h-1Z');
});

test('a board point falls on the same pixel however the item is turned and scaled', () => {
  const wide = item('1', { x: 100, w: 200, rotation: 90 });
  assert.deepEqual(alphaLocalPoint(wide, { x: 200, y: 50 }, 512, 256), { x: 256, y: 128 });
  assert.deepEqual(alphaLocalPoint(wide, { x: 250, y: -50 }, 512, 256), { x: 0, y: 0 });
});
