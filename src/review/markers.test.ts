import { expect, test } from 'vitest';
import { type Entry, timelineMarks } from './markers.ts';
import { guideBox, stageCamera } from './stage.ts';

const entry = (kind: Entry['kind'], start: number, end?: number): Entry => ({
  kind,
  id: `${start}`,
  start,
  end,
  text: '',
});

test('marks that would cover each other are one, counted from the first', () => {
  // One second is ten pixels.
  const entries = [entry('comment', 0), entry('comment', 1), entry('comment', 1.3), entry('comment', 2)];
  const marks = timelineMarks([entry('drawing', 0.5), ...entries], 100, 1000);
  expect(marks.map(({ entries }) => entries.map(({ kind, start }) => `${kind} ${start}`))).toEqual([
    ['comment 0', 'comment 1', 'comment 1.3'],
    ['drawing 0.5'],
    ['comment 2'],
  ]);
});

test('a mark stays on the timeline, and a range has a length', () => {
  const marks = timelineMarks([entry('comment', 2, 5), entry('comment', 9, 40), entry('comment', 30)], 10, 1000);
  expect(marks.map(({ start, end }) => [start, end])).toEqual([
    [0.2, 0.5],
    [0.9, 1],
    [1, undefined],
  ]);
});

test('an item fills the stage, or stands in its middle at the chosen zoom', () => {
  const stage = { x: 100, y: 50, w: 812, h: 512 };
  const box = { x: 1000, y: 1000, w: 1600, h: 900 };
  expect(stageCamera(box, stage)).toEqual({ x: 506 - 900, y: 306 - 725, z: 0.5 });
  expect(stageCamera(box, stage, 2)).toEqual({ x: 506 - 3600, y: 306 - 2900, z: 2 });
});

test('a guide lies in the middle of its item', () => {
  const size = { w: 1600, h: 900 };
  expect(guideBox(size, 1)).toEqual({ x: 350, y: 0, w: 900, h: 900 });
  const wide = guideBox(size, 2.35);
  expect([wide.h, wide.y].map((value) => value.toFixed(2))).toEqual(['680.85', '109.57']);
});
