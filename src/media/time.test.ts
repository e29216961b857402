import { expect, test } from 'vitest';
import {
  activeAt,
  drawingOpacity,
  drawingSeconds,
  drawingStretch,
  frameTime,
  reviewRange,
  seekPoint,
  stepped,
  type TimeDisplay,
  timeLabel,
} from './time.ts';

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
  expect(reviewRange('5', '', 10)).toEqual({ start: 5, end: null });
  expect(reviewRange(5, 5, 10)).toEqual({ start: 5, end: 5 });
  expect(() => reviewRange(11, null, 10)).toThrow('Start time must be within the video.');
  expect(() => reviewRange(5, 4, 10)).toThrow('End time must be at or after the start, within the video.');
});

test('a timed drawing shows from its start until just before its end', () => {
  const shown = [1.99, 2, 2.49, 2.5].map((time) => activeAt({ videoStart: 2 }, time));
  expect(shown).toEqual([false, true, true, false]);
  expect(activeAt({}, 100)).toBe(true);
});

test('durations are held within sense', () => {
  expect(drawingSeconds(0, 'seconds')).toBe(1);
  expect(drawingSeconds(700, 'frames', 30)).toBe(20);
  expect(drawingSeconds('1', 'frames')).toBeCloseTo(0.041667, 6);
});

test('a new drawing starts on the frame that shows, also where a video rests at its end', () => {
  expect(drawingStretch(1.02, 10, 1 / 24)).toEqual({ videoStart: 1, videoEnd: 25 / 24 });
  for (const [duration, fps] of [
    [10, 24],
    [10.01, 23.976],
    [2.002, 29.97],
  ] as const) {
    const { videoStart, videoEnd } = drawingStretch(duration, duration, 1, fps);
    expect(videoStart).toBeLessThan(videoEnd);
    expect(videoEnd).toBe(duration);
    expect(duration - videoStart).toBeGreaterThan(0.5 / fps);
  }
});

test('onion skins fade with the distance, and only while the video rests', () => {
  const drawing = { videoStart: 1, videoEnd: 2 };
  expect(drawingOpacity(drawing, 1 - 1 / 24, { onion: true })).toBeCloseTo(0.2);
  expect(drawingOpacity(drawing, 2, { onion: true })).toBeCloseTo(0.3);
  expect(drawingOpacity(drawing, 2.2, { onion: true })).toBe(0);
  expect(drawingOpacity(drawing, 2, { onion: true, paused: false })).toBe(0);
  expect(drawingOpacity(drawing, 2)).toBe(0);
  expect(drawingOpacity(drawing, 1.5)).toBe(1);
});

test('each drawing shows on all the frames beside it that onion skins reach', () => {
  for (const fps of [23.976, 24, 29.97, 60])
    for (let frame = 10; frame < 100; frame++) {
      const drawing = { videoStart: frame / fps, videoEnd: (frame + 1) / fps };
      const near = [-3, -2, -1, 1, 2, 3, 4].map((by) =>
        drawingOpacity(drawing, (frame + by) / fps, { onion: true, fps }),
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
  [25, 25],
])('at %d frames a second, an hour of frames is found again, each in its place', (fps, exact) => {
  for (const frame of [0, 1, 23, 1799, Math.floor(3600 * exact)]) {
    // The file's own time of the frame, as a browser tells it.
    const time = Math.round((frame / exact) * 1e6) / 1e6;
    expect(frameTime(time, fps)).toBe(frame / fps);
    expect(Math.floor(seekPoint(frame / fps, fps) * exact)).toBe(frame);
    expect(stepped(frame / fps, 1, Number.NaN, fps)).toBe((frame + 1) / fps);
  }
});

test.each([
  [23.976, 24_000 / 1001],
  [29.97, 30_000 / 1001],
  [59.94, 60_000 / 1001],
  [24, 24],
  [60, 60],
])('at %d frames a second, a drawing of one frame shows on that alone, by the times that files have', (fps, exact) => {
  for (const precision of [1e6, 1e3])
    for (const first of [0, 100, Math.floor(3600 * exact)])
      for (let frame = first; frame < first + 50; frame++) {
        const told = [-1, 0, 1].map((by) => Math.round(((frame + by) / exact) * precision) / precision);
        const drawing = drawingStretch(frameTime(told[1]!, fps), 10_000, 1 / fps, fps);
        expect(
          told.map((time) => activeAt(drawing, time)),
          `frame ${frame}`,
        ).toEqual([false, true, false]);
        expect(timeLabel(told[1], 'frames', fps)).toBe(String(frame));
      }
});

test('a time between two frames stays as it is', () => {
  expect(frameTime(1.02, 24)).toBe(1.02);
  expect(seekPoint(1.02, 24)).toBeCloseTo(1.02, 2);
});

test('steps end at the first and at the last frame', () => {
  expect(stepped(0, -1, 10, 24)).toBe(0);
  expect(stepped(239 / 24, 1, 10, 24)).toBe(239 / 24);
  expect(stepped(10, -1, 10, 24)).toBe(238 / 24);
});
