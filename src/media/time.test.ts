/*
 * Pins down how seconds turn into labels, how comments and drawings are held within their video,
 * and on which frames a drawing shows. Tables and single values settle the limits; the later tests
 * walk over many frames in a row, since a rounding error shows only on some of them. There, what
 * `drawingStretch` makes goes straight into `activeAt`, so the two have to agree on where a frame
 * begins and ends.
 */
import { expect, test } from 'vitest';
import {
  activeAt,
  drawingOpacity,
  drawingSeconds,
  drawingStretch,
  type Frame,
  frameTime,
  reviewRange,
  type TimeDisplay,
  timeLabel,
} from './time.ts';

const frame = (begin: number, length = 0): Frame => ({ begin, length });

// Timecode counts frames at the exact rate and splits them by the rounded one: 60 seconds at
// 24000/1001 are 1438 whole frames, which is 59 times 24 and 22 more. A rate of 0, or one that is
// no number, counts as 24.
test.each<[number, TimeDisplay, unknown, string]>([
  [61.5, 'standard', 24, '1:01'],
  [3725, 'standard', 24, '1:02:05'],
  [3599.99, 'standard', 24, '59:59'],
  [-3, 'standard', 24, '0:00'],
  [Number.NaN, 'standard', 24, '0:00'],
  [1.5, 'frames', 25, '37'],
  [7 / 29.97, 'frames', 29.97, '7'],
  [1, 'frames', 0, '24'],
  [1, 'frames', 'fast', '24'],
  [60, 'timecode', 23.976, '00:00:59:22'],
  [1.001, 'timecode', 23.976, '00:00:01:00'],
  [1.001, 'frames', 29.97, '30'],
  [3603.6, 'frames', 59.94, '216000'],
  [3600, 'timecode', 29.97, '00:59:56:12'],
])('%d s as %s at %s fps reads %s', (seconds, display, fps, text) => {
  expect(timeLabel(seconds, display, fps)).toBe(text);
});

test('a comment lies within its video', () => {
  // Times may come as text, and an empty end means that there is none.
  expect(reviewRange('5', '', 10)).toEqual({ start: 5, end: null });
  expect(reviewRange(5, 5, 10)).toEqual({ start: 5, end: 5 });
  expect(() => reviewRange(11, null, 10)).toThrow('Start time must be within the video.');
  expect(() => reviewRange(5, 4, 10)).toThrow('End time must be at or after the start, within the video.');
});

test('a timed drawing shows from its start until just before its end', () => {
  // Without an end of its own, the drawing lasts half a second.
  const shown = [1.99, 2, 2.49, 2.5].map((time) => activeAt({ videoStart: 2 }, frame(time)));
  expect(shown).toEqual([false, true, true, false]);
  expect(activeAt({}, frame(100))).toBe(true);
});

test('durations are held within sense', () => {
  expect(drawingSeconds(0, 'seconds')).toBe(1);
  // 700 frames at 30 would be 23.3 seconds, and are cut to 20.
  expect(drawingSeconds(700, 'frames', 30)).toBe(20);
  expect(drawingSeconds('1', 'frames')).toBeCloseTo(0.041667, 6);
});

test('a new drawing starts with its frame, and ends with the video at the latest', () => {
  // 1.0004 is moved to the beat of 24 beside it. In the next case, 1.02 lies between two beats and
  // stays, while its end at 2.02 is cut to the video's.
  expect(drawingStretch(frame(1.0004, 0.04), 10, 1 / 24)).toEqual({ videoStart: 1, videoEnd: 25 / 24 });
  expect(drawingStretch(frame(1.02, 0.04), 2, 1)).toEqual({ videoStart: 1.02, videoEnd: 2 });
});

test('onion skins fade with the distance, and only while the video rests', () => {
  const drawing = { videoStart: 1, videoEnd: 2 };
  // One frame before the drawing; the next line is the first frame after it, as the end itself no
  // longer belongs to it.
  expect(drawingOpacity(drawing, frame(1 - 1 / 24), { onion: true })).toBeCloseTo(0.2);
  expect(drawingOpacity(drawing, frame(2), { onion: true })).toBeCloseTo(0.3);
  expect(drawingOpacity(drawing, frame(2.2), { onion: true })).toBe(0);
  expect(drawingOpacity(drawing, frame(2), { onion: true, paused: false })).toBe(0);
  expect(drawingOpacity(drawing, frame(2))).toBe(0);
  expect(drawingOpacity(drawing, frame(1.5))).toBe(1);
});

test('each drawing shows on all the frames beside it that onion skins reach', () => {
  for (const fps of [23.976, 24, 29.97, 60])
    for (let frame = 10; frame < 100; frame++) {
      const drawing = { videoStart: frame / fps, videoEnd: (frame + 1) / fps };
      // Steps from the drawing's own frame, which is left out because the drawing shows fully
      // there. Skins reach two frames before it and three after.
      const near = [-3, -2, -1, 1, 2, 3, 4].map((by) =>
        drawingOpacity(drawing, { begin: (frame + by) / fps, length: 1 / fps }, { onion: true, fps }),
      );
      expect(
        near.map((opacity) => opacity > 0),
        `frame ${frame} at ${fps}`,
      ).toEqual([false, true, true, true, true, true, false]);
    }
});

test.each([
  [23.976, 24_000 / 1001],
  [29.97, 30_000 / 1001],
  [59.94, 60_000 / 1001],
  [24, 24],
  [60, 60],
])('at %d frames a second, a drawing of one frame shows on that alone, by the times that files have', (fps, exact) => {
  // Files tell times in microseconds or in milliseconds. An hour in, 23.976 and 24000/1001 have
  // drifted apart by almost a tenth of a frame, which must not move a drawing to its neighbour.
  for (const precision of [1e6, 1e3])
    for (const first of [0, 100, Math.floor(3600 * exact)])
      for (let at = first; at < first + 50; at++) {
        const told = [-1, 0, 1].map((by) =>
          frame(Math.round(((at + by) / exact) * precision) / precision, 0.99 / exact),
        );
        // The stored time is that of the beat, not the rounded one that the file told.
        expect(frameTime(told[1]!, fps)).toBe(at / fps);
        const drawing = drawingStretch(told[1]!, 10_000, 1 / fps, fps);
        expect(
          told.map((each) => activeAt(drawing, each)),
          `frame ${at}`,
        ).toEqual([false, true, false]);
        expect(timeLabel(told[1]!.begin, 'frames', fps, true)).toBe(String(at));
      }
});

test('a drawing from before is seen on the frame that it was drawn on, whatever the rate that was chosen then', () => {
  for (const rate of [25, 30])
    for (let at = 0; at < 100; at++) {
      // It began with the last beat of 24.
      const videoStart = Math.floor((at / rate) * 24 + 0.00001) / 24;
      const drawing = { videoStart, videoEnd: videoStart + 1 / 24 };
      // Frame 1 at 25 begins at 0.04, which is 0.96 beats of 24, so its drawing was stored from 0
      // to 0.0417. It may therefore show on a neighbour, too, and one of the four is enough.
      const seen = [-2, -1, 0, 1].map((by) => activeAt(drawing, frame((at + by) / rate, 1 / rate)));
      expect(seen.filter(Boolean).length, `frame ${at} of ${rate}`).toBeGreaterThan(0);
    }
});

test('a frame off the beat is called by the nearest, and stored by its own time', () => {
  // 0.2788 times 25 is 6.97: the last argument asks for the nearest frame, where rounding down
  // would say 6.
  expect(timeLabel(0.2788, 'frames', 25, true)).toBe('7');
  expect(frameTime(frame(0.2788, 0.037), 25)).toBe(0.2788);
});
