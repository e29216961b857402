/*
 * Checks the two decisions of the media budget: whether it is on for a board, and how much of its
 * medium an item then keeps. The cases stand in pairs on both sides of a limit where they can, so
 * that a changed limit or comparison shows at once.
 */
import { expect, test } from 'vitest';
import { type MediaMode, resourcePlan, saverEnabled } from './resource-policy.ts';

const items = (count: number, type: 'image' | 'video' | 'note' = 'image', name = 'a.png') => ({
  items: Array.from({ length: count }, () => ({ type, name })),
});

// Notes count like pictures towards the 24 items, the zoom has to be below 0.4 and not at it, and
// the ending of a GIF may be in capitals.
test.each([
  ['auto', items(23), 1, false],
  ['auto', items(24, 'note'), 1, true],
  ['auto', items(1), 0.39, true],
  ['auto', items(1), 0.4, false],
  ['auto', items(4, 'video'), 1, true],
  ['auto', items(8, 'image', 'A.GIF'), 1, true],
  ['auto', items(7, 'image', 'a.gif'), 1, false],
  ['saver', items(0), 1, true],
  ['full', items(100), 0.1, false],
] as const)('%s budgets board %#', (mode, scene, zoom, on) => {
  expect(saverEnabled(mode, scene, zoom)).toBe(on);
});

const plan = (x: number, more: object = {}, mode: MediaMode = 'saver') =>
  resourcePlan(
    { x, y: 0, w: 400, h: 300 },
    { mode, scene: items(1), camera: { x: 0, y: 0, z: 1 }, width: 1000, height: 800, ...more },
  );

// The item is 400 wide, so at x = -520 it ends at -120, just within the margin. At zoom 0.44 it is
// 176 pixels large, under the 180 that the original needs.
test.each([
  ['in view', plan(0), 'full'],
  ['ending 120 px left of the viewport', plan(-520), 'full'],
  ['ending 121 px left of it', plan(-521), 'none'],
  ['hidden', plan(0, { hidden: true, priority: true }), 'none'],
  ['in a background window', plan(0, { active: false }), 'none'],
  ['small on the screen', plan(0, { camera: { x: 0, y: 0, z: 0.44 } }), 'preview'],
  ['small but selected', plan(0, { camera: { x: 0, y: 0, z: 0.1 }, priority: true }), 'full'],
  ['far away at full quality', plan(9000, {}, 'full'), 'full'],
] as const)('an item %s', (_, { tier }, expected) => {
  expect(tier).toBe(expected);
});

// Unturned, it ends at -450 + 300 = -150, beyond the margin of 120. A quarter turn makes it 400
// high, which brings it within.
test('a turned item is in view where it is seen', () => {
  const above = { x: 0, y: -450, w: 400, h: 300 };
  const board = { mode: 'saver', scene: items(1), camera: { x: 0, y: 0, z: 1 }, width: 1000, height: 800 } as const;
  expect(resourcePlan(above, board).tier).toBe('none');
  expect(resourcePlan({ ...above, rotation: 90 }, board).tier).toBe('full');
});
