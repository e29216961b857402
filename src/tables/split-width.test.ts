/*
 * Checks the board's width at the limits of `splitWidth`, after rounding.
 */
import { expect, test } from 'vitest';
import { splitWidth } from './split-width.ts';

// In the fifth case 875 − max(420 + 180, 420) leaves 275 of the 900 wanted.
test.each([
  [1440, 0, 605, 0, 605],
  [1440, 0, 100, 0, 220],
  [1000, 0, 900, 0, 520],
  [1000, 400, 900, 0, 120],
  [875, 0, 900, 180, 275],
  [500, 0, 900, 180, 0],
])('in a window of %i beside a chat of %i, %i wanted and a sidebar of %i, the board gets %i', (...sizes) => {
  const [width, chat, wanted, sidebar, given] = sizes;
  expect(Math.round(splitWidth(width, chat, wanted, sidebar))).toBe(given);
});
