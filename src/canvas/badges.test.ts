/*
 * Checks the places of a picture's two buttons and of the tags against worked positions in a view
 * of 1000 by 800, with and without a title bar of 56 pixels.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import { reviewPlaces, tagPlace } from './badges.ts';

const view = { w: 1000, h: 800, top: 0 };

test('the review buttons stay near their picture and in view', () => {
  // At the left edge "Review" would start at -74 and is held at 8. "Shared" finds no room to its
  // left then, so it goes to the right, at 8 + 94 = 102.
  const cases = [
    // picture, "Review", "Shared"
    ['in the corner', [100, 100, 400, 300], [406, 105], [324, 105]],
    ['above a small one', [100, 100, 100, 100], [100, 62], [18, 62]],
    ['below a small one at the top', [100, 40, 100, 100], [100, 146], [18, 146]],
    ['at the left edge', [-300, 100, 320, 300], [8, 105], [102, 105]],
    ['at the right edge', [900, 790, 400, 300], [906, 760], [824, 760]],
  ] as const;
  for (const [name, [x, y, w, h], review, shared] of cases) {
    const places = reviewPlaces({ x, y, w, h }, view);
    assert.deepEqual([places.review, places.shared].map(Object.values), [review, shared], name);
    // Below a title bar everything is as much lower.
    const lower = reviewPlaces({ x, y: y + 56, w, h }, { ...view, h: view.h + 56, top: 56 });
    assert.deepEqual(lower.review, { x: review[0], y: review[1] + 56 }, name);
  }
});

test('tags lie within their object, and in view with it', () => {
  assert.deepEqual(tagPlace({ x: 50, y: 90, w: 200, h: 100 }, view), { x: 56, y: 96, w: 188 });
  assert.deepEqual(tagPlace({ x: -50, y: -50, w: 200, h: 100 }, view), { x: 6, y: 6, w: 138 });
  assert.deepEqual(tagPlace({ x: 50, y: 0, w: 200, h: 100 }, { ...view, top: 56 }), { x: 56, y: 62, w: 188 });
  // The first ends at -50, out of view. The second shows 20 pixels, which leaves 8 between the
  // insets, less than the 36 a tag needs.
  for (const x of [-250, -180]) assert.equal(tagPlace({ x, y: 10, w: 200, h: 100 }, view), undefined);
});
