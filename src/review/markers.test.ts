/*
 * Checks how `timelineMarks` groups entries and turns their times into shares of the timeline.
 */
import { expect, test } from 'vitest';
import { type Entry, timelineMarks } from './markers.ts';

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
  // 1.3 lies 13 pixels from the group's first entry, under the limit of 14. 2 lies 20 from it and
  // starts a new mark, though 1.3 is only 7 away.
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
