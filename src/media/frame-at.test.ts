/*
 * Checks which frame shows just before and exactly when a delay or a round ends.
 */
import { expect, test } from 'vitest';
import { frameAt } from './frame-at.ts';

// Two rounds of 50 and 200 are over at 500, so the last frame stays.
test.each([
  ['the first until it has passed', 49, [50, 200], 0, 0],
  ['the next from then on', 50, [50, 200], 0, 1],
  ['the first again after all', 250, [50, 200], 0, 0],
  ['the last once all rounds are over', 500, [50, 200], 2, 1],
  ['one without a delay for a tenth of a second', 99, [0, 200], 0, 0],
  ['the only one there is', 700, [], 0, 0],
] as const)('a moving picture shows %s', (_, time, delays, rounds, frame) => {
  expect(frameAt(time, delays, rounds)).toBe(frame);
});
