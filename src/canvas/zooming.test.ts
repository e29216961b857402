/*
 * Checks the camera arithmetic on plain numbers, with no page or board involved. Nearly all cases
 * share one window of 1360 by 900 without a title bar, and the expected cameras follow from the
 * rule that a screen point is the board point times z plus (x, y).
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import { fitted, focusedOn, paneCamera, windowCamera, zoomedAbout } from './zooming.ts';

const window = { w: 1360, h: 900, top: 0 };

test('zooming stops at its ends, with the point under the pointer held still', () => {
  // Each case is the z before, the factor and the z expected after. 7 times 1.2 is 8.4 and stops
  // at 8, while 12 divided by 1.2 is 10 and drops to 8 as well.
  const cases = [
    [7, 1.2, 8],
    [0.045, 1 / 1.2, 0.04],
    [0.333, 1 / 0.333, 1],
    [12, 1.2, 12], // a focused asset that is closer than one can zoom
    [12, 1 / 1.2, 8],
  ] as const;
  for (const [z, factor, expected] of cases) {
    const before = { x: 30, y: -70, z };
    const after = zoomedAbout(before, factor, { x: 200, y: 100 });
    assert.equal(after.z, expected);
    // Turns the screen point back into its board point; rounding to six decimals removes what the
    // divisions leave behind.
    const under = (c: typeof after) => [(200 - c.x) / c.z, (100 - c.y) / c.z].map((n) => Math.round(n * 1e6) / 1e6);
    assert.deepEqual(under(after), under(before));
  }
});

test('fitting shows everything in the middle of what the bars leave free, and no closer than twice', () => {
  assert.deepEqual(fitted([], window), { x: 0, y: 0, z: 1 });
  // The 1200 free pixels would allow z 120, so 2 holds. The middle is at (1360 + 58) / 2 = 709,
  // and 5 times 2 to the left of it is 699.
  assert.deepEqual(fitted([{ x: 0, y: 0, w: 10, h: 10 }], window), { x: 699, y: 440, z: 2 });
  const far = [
    { x: 0, y: 0, w: 10, h: 10 },
    { x: 1190, y: 740, w: 1210, h: 10 },
  ];
  // Together the two are 2400 by 750, and 1200 / 2400 gives 0.5.
  assert.deepEqual(fitted(far, window), { x: 709 - 600, y: 450 - 375 / 2, z: 0.5 });
  assert.deepEqual(fitted(far, { ...window, h: 950, top: 50 }), { x: 709 - 600, y: 500 - 375 / 2, z: 0.5 });
  assert.deepEqual(fitted(far, window, 600), { x: 409 - 300, y: 450 - 375 / 4, z: 0.25 });
});

test('a focused asset fills the window, a tiny one at most twelve times its size', () => {
  assert.deepEqual(focusedOn({ x: 100, y: 0, w: 640, h: 100 }, window), { x: -160, y: 350, z: 2 });
  assert.equal(focusedOn({ x: 0, y: 0, w: 2, h: 2 }, window).z, 12);
});

test('a pane beside a table shows what the window shows, with the same in the middle', () => {
  const pane = { w: 500, h: 700 };
  const beside = paneCamera({ x: 10, y: 20, z: 3 }, pane, { w: 1000, h: 900 });
  assert.deepEqual(beside, { x: 5, y: 135, z: 1.5 });
  assert.deepEqual(windowCamera(beside, pane, { w: 1000, h: 900 }), { x: 10, y: 20, z: 3 });
  // The scale stops at 0.05 for a pane without any size, so z stays above zero and `windowCamera`
  // can divide by it.
  assert.ok(paneCamera({ x: 10, y: 20, z: 3 }, { w: 0, h: 0 }, pane).z > 0);
});
