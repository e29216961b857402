/*
 * Checks the pure arithmetic of the range: boundary turns a raw time into a point on a frame and
 * moves the other side if needed, and rangePlayback answers what playback must do at a given time.
 */
import { expect, test } from 'vitest';
import { boundary, type ReviewRange, rangePlayback } from './range.ts';

// before, side, time, fps, after: for a video of 10 s
test.each<[ReviewRange, 'start' | 'end', number, number, ReviewRange]>([
  [{}, 'start', 9.99, 24, { start: 9.958333, end: undefined }],
  [{}, 'end', 0, 24, { start: 0, end: 0.041667 }],
  [{ start: 5 }, 'end', 3, 24, { start: 2.958333, end: 3 }],
  [{ start: 0, end: 3 }, 'start', 4, 24, { start: 4, end: 4.041667 }],
  [{}, 'start', 2.02, 25, { start: 2, end: undefined }],
  [{}, 'start', 48 / 23.976, 23.976, { start: 2.002002, end: undefined }],
])('%o with its %s at %d s and %d fps', (range, side, time, fps, expected) => {
  // In the first row 9.99 s rounds to frame 240, which is 10 s, the very end; a start must leave
  // one frame, hence 9.958333.
  const { start, end } = boundary(range, side, time, 10, fps);
  // Frame times such as 1/24 have no exact decimal form, so both sides are compared to six places.
  const rounded = (n?: number) => (n === undefined ? n : Math.round(n * 1e6) / 1e6);
  expect({ start: rounded(start), end: rounded(end) }).toEqual(expected);
});

test('playback keeps between In and Out', () => {
  const range = { start: 2, end: 4 };
  expect(rangePlayback(range, 3, true)).toBeUndefined();
  // Out itself is already outside the range: at exactly 4 playback turns back.
  expect(rangePlayback(range, 4, true)).toEqual({ seek: 2, pause: false });
  expect(rangePlayback(range, 4.02, false)).toEqual({ seek: 4, pause: true });
  expect(rangePlayback(range, 1, false)).toEqual({ seek: 2, pause: false });
  // With one point missing there is no range to keep to.
  expect(rangePlayback({ start: 2 }, 9, true)).toBeUndefined();
});
