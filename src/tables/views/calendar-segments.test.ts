/*
 * Turns short record codes into rows, lays them out over two weeks with `calendarSegments` and
 * compares the resulting segments as text.
 */
import { expect, test } from 'vitest';
import { calendarSegments } from './calendar-segments.ts';

/** 'a0-2 b1-3' are records by their days from Monday 6 May 2024. */
function segments(records: string, byWeek = true): string {
  const date = (position: string) => new Date(Date.UTC(2024, 4, 6 + Number(position))).toISOString().slice(0, 10);
  const rows = records.split(' ').map((record) => ({ id: record, values: {} }));
  const rangeOf = ({ id }: { id: string }) => {
    // A code such as `undated` doesn't match, so both ends stay undefined and the record gets no
    // range.
    const [, start, end] = /^\w(-?\d+)-(-?\d+)$/.exec(id) ?? [];
    return start && end ? { start: date(start), end: date(end) } : null;
  };
  return calendarSegments(rows, rangeOf, '2024-05-06', 14, byWeek)
    .map(({ row, start, end, lane, week, continuesBefore, continuesAfter }) =>
      [row.id[0], continuesBefore ? '<' : '', start, '-', end, continuesAfter ? '>' : '', ` w${week} l${lane}`].join(
        '',
      ),
    )
    .join(', ');
}

test('records take the lowest free lane and are cut where a week ends', () => {
  // Record b shares days 1 and 2 with a and moves to lane 1; c starts after a has ended and takes
  // lane 0 again.
  expect(segments('a0-2 b1-3 c3-4')).toBe('a0-2 w0 l0, b1-3 w0 l1, c3-4 w0 l0');
  expect(segments('a5-8 b7-7')).toBe('a5-6> w0 l0, a<7-8 w1 l0, b7-7 w1 l1');
  expect(segments('a5-8 b7-7', false)).toBe('a5-8 w0 l0, b7-7 w0 l1');
  expect(segments('a-3-1 b12-20 c-3--1 d14-15 undated')).toBe('a<0-1 w0 l0, b12-13> w1 l0');
});
