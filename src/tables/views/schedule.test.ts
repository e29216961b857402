/*
 * Checks that schedules read from records, written to them, moved and exported to a calendar agree
 * on the same days. Most of the cases share one table without rows in the Europe/Berlin zone, so
 * an instant late in the UTC evening belongs to the next day. Fixed cases settle single readings
 * and refusals, while generated ones write a schedule, read it, move it and move it back.
 */
import fc from 'fast-check';
import { expect, test } from 'vitest';
import { outcome, tableOf } from '../../../tests/example-table.ts';
import type { Value } from '../table.ts';
import { calendarText } from './calendar-text.ts';
import { localDate, rowDates, scheduleValues, shiftDates, shiftDay } from './schedule.ts';

const fields = {
  Name: 'text',
  D: 'date',
  DR: 'daterange',
  T: 'datetime',
  TR: 'datetimerange',
  E: 'date',
  TE: 'datetime',
};
const empty = { ...tableOf('Plan', fields, []), timeZone: 'Europe/Berlin' };
const record = (values: Record<string, Value>) => ({ id: 'r1', values });

test('a record is scheduled from day to day in the zone of its table', () => {
  // In May, Berlin is two hours ahead of UTC, so 22:30Z on the 2nd is 00:30 on the 3rd. For the
  // same reason a start at 22:30Z on the 1st lies after an end on the 1st and gives null. Two
  // instants on one day must still be in order.
  const cases: [string, string, Record<string, Value>, string | null][] = [
    ['D', '', { D: '2026-05-01' }, '2026-05-01 2026-05-01'],
    ['D', 'E', { D: '2026-05-01', E: '2026-05-03' }, '2026-05-01 2026-05-03'],
    ['D', 'E', { D: '2026-05-01', E: '2026-04-03' }, null],
    ['D', 'TE', { D: '2026-05-01', TE: '2026-05-02T22:30:00.000Z' }, '2026-05-01 2026-05-03'],
    ['DR', 'E', { DR: { start: '2026-02-01', end: '2026-02-30' } }, null],
    ['T', '', {}, null],
    ['T', 'E', { T: '2026-05-01T22:30:00.000Z', E: '2026-05-01' }, null],
    ['T', 'TE', { T: '2026-05-01T22:30:00.000Z', TE: '2026-05-01T22:00:00.000Z' }, null],
    ['Name', '', { Name: '2026-05-01' }, null],
  ];
  for (const [start, end, values, days] of cases) {
    const range = rowDates(empty, record(values), start, end);
    expect(range && `${range.start} ${range.end}`, `${start} ${JSON.stringify(values)}`).toBe(days);
  }
});

test('a new date is a working hour of that day', () => {
  // 09:00 in Berlin's summer time is 07:00Z, and the end, at 10:00, is 08:00Z.
  const start = '2026-07-01T07:00:00.000Z';
  const end = '2026-07-01T08:00:00.000Z';
  expect(scheduleValues(empty, 'TR', 'E', '2026-07-01')).toEqual({ TR: { start, end } });
  expect(scheduleValues(empty, 'T', 'E', '2026-07-01', '2026-07-02')).toEqual({ T: start, E: '2026-07-02' });
  expect(scheduleValues(empty, '', '', '2026-07-01')).toEqual({});
});

test('what is scheduled reads back, moves, and moves back again', () => {
  const starts = fc.constantFrom('D', 'DR', 'T', 'TR');
  const ends = fc.constantFrom('', 'E', 'TE');
  const days = fc.integer({ min: 0, max: 40 });
  fc.assert(
    fc.property(starts, ends, days, days, fc.integer({ min: -400, max: 400 }), (start, end, first, length, moved) => {
      // Steps of nine days spread the starts from January 1 to December 27, so both clock changes
      // of the year are crossed.
      const from = shiftDay('2026-01-01', first * 9);
      const to = shiftDay(from, length);
      const row = record(scheduleValues(empty, start, end, from, to));
      // With a single start field and no end field, the length has nowhere to be kept, and the
      // record reads back as one day.
      const hasEnd = start.endsWith('R') || end !== '';
      expect(rowDates(empty, row, start, end)).toMatchObject({ start: from, end: hasEnd ? to : from });
      const there = record(shiftDates(empty, row, start, end, moved));
      expect(rowDates(empty, there, start, end)).toMatchObject({ start: shiftDay(from, moved) });
      // Exact equality holds across clock changes because the move keeps the time of day, not the
      // number of hours between.
      expect(shiftDates(empty, there, start, end, -moved)).toEqual(row.values);
    }),
  );
  expect(outcome(() => shiftDates(empty, record({}), 'D', 'E', 1))).toBe('Choose a valid date range first.');
});

test("today is what this computer's calendar shows", () => {
  // Both dates are built from local parts, so the test holds in any zone. One is a minute before
  // midnight and the other at midnight, where reading the UTC day would go wrong west or east of
  // Greenwich.
  expect(localDate(new Date(2026, 0, 31, 23, 59))).toBe('2026-01-31');
  expect(localDate(new Date(2026, 6, 1))).toBe('2026-07-01');
});

test('calendars read the schedule', () => {
  const table = tableOf(
    'Plan, B',
    { Name: 'text', When: 'daterange' },
    ['Öl; '.repeat(30), { start: '2026-05-01', end: '2026-05-03' }],
    ['Not yet'],
  );
  // 1e12 milliseconds is 2001-09-09T01:46:40Z, the stamp expected below. DTEND names the day after
  // the last one, so May 3 becomes 20260504.
  const lines = calendarText(table, { startColumn: 'When', modified: 1e12, domain: 'example.com' }).split('\r\n');
  expect(lines.slice(5, 12)).toEqual([
    'X-WR-CALNAME:Plan\\, B',
    'BEGIN:VEVENT',
    'UID:board-Plan\\, B-r1@example.com',
    'DTSTAMP:20010909T014640Z',
    'LAST-MODIFIED:20010909T014640Z',
    'DTSTART;VALUE=DATE:20260501',
    'DTEND;VALUE=DATE:20260504',
  ]);
  // The title takes 188 bytes with its key and escapes, hence three lines. The record without
  // dates adds no event, so only the three closing lines follow.
  const title = lines.slice(12, -3);
  expect(title.map((line) => Buffer.byteLength(line) <= 74)).toEqual([true, true, true]);
  expect(title.join('\n').replaceAll('\n ', '')).toBe(`SUMMARY:${'Öl\\; '.repeat(30)}`);
  expect(lines.slice(-3)).toEqual(['END:VEVENT', 'END:VCALENDAR', '']);
  const timed = scheduleValues(empty, 'TR', '', '2026-07-01');
  const text = calendarText({ ...empty, rows: [record(timed)] }, { startColumn: 'TR', domain: 'example.com' });
  expect(text).toContain('DTSTART:20260701T070000Z\r\nDTEND:20260701T080000Z\r\nSUMMARY:Untitled\r\n');
});
