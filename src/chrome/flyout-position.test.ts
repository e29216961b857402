/*
 * Feeds plain boxes to flyoutPosition, one table row for each way the panel can stand.
 */
import { expect, test } from 'vitest';
import { flyoutPosition } from './flyout-position.ts';

const box = (left: number, top: number, width: number, height: number) => ({
  ...{ left, top, width, height },
  right: left + width,
});

// menu's left and right, the trigger's top, the panel's size, all in a window of 1000 x 800
test.each([
  ['beside the menu where it fits', [100, 400], 200, [250, 300], { side: 'right', x: 405, y: 200 }],
  ['on the left where the right is too narrow', [700, 900], 200, [250, 300], { side: 'left', x: 445, y: 200 }],
  ['over the menu where neither side fits', [300, 800], 200, [400, 300], { side: 'left', x: 8, y: 200 }],
  ['on the side with more room, pushed inside', [200, 700], 200, [400, 300], { side: 'right', x: 592, y: 200 }],
  ['raised until its end shows', [100, 400], 700, [250, 300], { side: 'right', x: 405, y: 492 }],
  ['from the top if taller than the window', [100, 400], 700, [250, 900], { side: 'right', x: 405, y: 8 }],
] as const)('a flyout stands %s', (_, [left, right], top, [width, height], expected) => {
  // The menu begins at 100 and its trigger at 200 or 700, so a flyout lined up with the menu
  // instead of the row would fail.
  const menu = box(left, 100, right - left, 600);
  // Worked through: 400 + 5 = 405 on the right, 700 - 250 - 5 = 445 on the left, and 800 - 300 - 8
  // = 492 when raised.
  expect(flyoutPosition(menu, box(left, top, right - left, 32), box(0, 0, width, height), 1000, 800)).toEqual(expected);
});
