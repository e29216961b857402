/*
 * Checks by example what a user's settings come to: stored values of any kind are read into full
 * preferences, ink is chosen for a ground, and positions are moved to the grid.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import { readableInk } from './colors.ts';
import { defaults, preferences, themes } from './preferences.ts';
import { snapDelta, snapped } from './snapping.ts';

test('stored preferences are taken field by field, and what is no good becomes its default', () => {
  const own = { ...themes[0], name: 'Own' };
  const cases: [unknown, Partial<typeof defaults>][] = [
    [null, {}],
    ['text', {}],
    [{ spacing: 7.4, snap: 1, names: 'never', noteColor: 'red' }, { spacing: 8 }],
    [
      { spacing: '30', snap: true, names: 'hover', noteColor: '#ABCDEF' },
      { snap: true, names: 'hover', noteColor: '#ABCDEF' },
    ],
    [
      { spacing: 500, theme: own },
      { spacing: 120, theme: own },
    ],
    [{ theme: { ...own, name: 'x'.repeat(41) } }, {}],
    [{ customThemes: [null, { ...own, bg: '#fff' }, ...Array(30).fill(own)] }, { customThemes: Array(24).fill(own) }],
  ];
  // Each case names only what differs from the defaults. So 7.4 is rounded to 7 and raised to 8,
  // while '30' is a text and leaves 24. Bad themes are dropped before the list is cut, which is
  // why 24 good ones remain.
  for (const [raw, expected] of cases) assert.deepEqual(preferences(raw), { ...defaults, ...expected });
});

test('ink reads well on its ground', () => {
  assert.deepEqual(['#e8d9aa', '#171A20'].map(readableInk), ['#252321', '#ffffff']);
});

test('positions snap to the nearest line, halfway to the larger one', () => {
  assert.deepEqual(
    [-12, 13, 12, 11].map((value) => snapped(value, true, 24)),
    [0, 24, 24, 0],
  );
  assert.equal(snapped(13, false, 24), 13);
  // The move would lead to 25 and 30. Both are nearest to 24, so it becomes 19 and -6.
  assert.deepEqual(snapDelta({ x: 5, y: 30 }, 20, 0, true, 24), { x: 19, y: -6 });
});
