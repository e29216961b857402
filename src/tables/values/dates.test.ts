/*
 * Checks how texts become instants, calendar dates and ranges, and how wall-clock readings in a
 * zone turn into UTC and back. Input that must be refused runs through `outcome`, so a table of
 * cases can hold results and error sentences side by side. The zone tests rely on the clock
 * changes that the platform knows for real places.
 */
import fc from 'fast-check';
import { expect, test } from 'vitest';
import { outcome } from '../../../tests/example-table.ts';
import { dateOnly, dateRange, instant, localTimestamp, shiftInstant, validZone, zonedInstant } from './dates.ts';

const needsOffset = 'Use an ISO date/time with a timezone offset.';
const skipped = 'This local time does not exist during a clock change. Choose another time.';
const twice = 'This time occurs twice during a clock change. Enter an ISO timestamp with an explicit offset.';
const unreadable = 'Choose a valid local date, time and timezone.';

test('an instant needs a real moment with an offset, and becomes UTC to the millisecond', () => {
  // The third case carries over midnight: 00:15 plus 23:59 is 00:14 on the next day. The last but
  // one is a real moment, but in UTC it falls into the year 10000 and is refused.
  const cases = [
    ['2024-05-01T10:00+02:00', '2024-05-01T08:00:00.000Z'],
    ['2024-01-01T10:00:00.5Z', '2024-01-01T10:00:00.500Z'],
    ['2024-03-01T00:15-23:59', '2024-03-02T00:14:00.000Z'],
    ['2024-01-01T24:00Z', needsOffset],
    ['2024-02-30T10:00Z', needsOffset],
    ['2024-02-30T10:00:00.000Z', needsOffset],
    ['2024-01-01T10:00', needsOffset],
    ['2024-01-01', needsOffset],
    ['9999-12-31T23:00-02:00', needsOffset],
    [undefined, needsOffset],
  ];
  for (const [value, expected] of cases)
    expect(
      outcome(() => instant(value)),
      value,
    ).toBe(expected);
});

test('calendar dates follow the leap years', () => {
  // 2000 is a leap year and 1900 isn't, as a full century must divide by 400. A month of one digit
  // is refused.
  const dates = ['2024-02-29', '2023-02-29', '2000-02-29', '1900-02-29', '2024-04-31', '2024-1-01', '0000-12-31'];
  expect(dates.filter(dateOnly)).toEqual(['2024-02-29', '2000-02-29', '0000-12-31']);
});

test('a wall-clock reading that a clock change skips or repeats is refused, never guessed', () => {
  // New York repeats the hour from 01:00 on that November day. By 03:30 the clocks are five hours
  // behind UTC again, so the reading is unique and gives 08:30.
  const cases = [
    ['2024-03-10T02:30', 'America/New_York', skipped],
    ['2024-11-03T01:30', 'America/New_York', twice],
    ['2024-11-03T03:30', 'America/New_York', '2024-11-03T08:30:00.000Z'],
    ['2024-03-31T01:30', 'Europe/London', skipped],
    ['2024-04-07T01:45', 'Australia/Lord_Howe', twice], // goes back by half an hour
    ['2018-11-04T00:00', 'America/Sao_Paulo', skipped], // the day begins at 01:00
    ['2011-12-30T12:00', 'Pacific/Apia', skipped], // the whole day was left out
    ['2024-06-01T00:00', 'Asia/Kathmandu', '2024-05-31T18:15:00.000Z'],
    ['2024-06-01T10:00:00', 'UTC', unreadable],
    ['2024-02-30T10:00', 'UTC', unreadable],
    ['2024-06-01T10:00', '+05:00', unreadable],
    ['2024-06-01T24:00', 'UTC', 'Invalid time.'],
  ] as const;
  for (const [reading, zone, expected] of cases)
    expect(
      outcome(() => zonedInstant(reading, zone)),
      `${reading} ${zone}`,
    ).toBe(expected);
});

test('clocks show midnight as 00:00 and drop the seconds', () => {
  expect(localTimestamp('2024-01-01T23:30:00Z', 'Asia/Tokyo')).toBe('2024-01-02T08:30');
  expect(localTimestamp('2024-01-01T05:00:59Z', 'America/New_York')).toBe('2024-01-01T00:00');
  expect(localTimestamp('')).toBe('');
});

test('every reading that a zone ever showed leads back to itself', () => {
  const zones = ['Europe/Berlin', 'America/St_Johns', 'Asia/Kathmandu', 'Australia/Lord_Howe', 'Pacific/Apia', 'UTC'];
  // A day is left free at both ends, so that no zone's offset moves a reading out of the years 1
  // to 9999.
  const moments = fc.date({ min: new Date('0001-01-02'), max: new Date('9999-12-30'), noInvalidDate: true });
  fc.assert(
    fc.property(moments, fc.constantFrom(...zones), (moment, zone) => {
      const reading = localTimestamp(moment.toISOString(), zone);
      const back = outcome(() => zonedInstant(reading, zone));
      // The reading has lost its seconds, so readings are compared, not moments. One that occurs
      // twice can't lead back to a single moment, and that refusal alone is accepted.
      expect(back === twice ? reading : localTimestamp(back, zone)).toBe(reading);
    }),
  );
});

test('moving by days keeps the time of day across a clock change', () => {
  const before = zonedInstant('2024-03-09T09:00', 'America/New_York');
  const after = shiftInstant(before, 1, 'America/New_York');
  // Only 23 hours lie between the two, as the clocks went forward in that night: 09:00 is 14:00
  // UTC before and 13:00 after.
  expect([before, after]).toEqual(['2024-03-09T14:00:00.000Z', '2024-03-10T13:00:00.000Z']);
  expect(shiftInstant(after, -1, 'America/New_York')).toBe(before);
});

test('a range runs from its start to the same or a later end', () => {
  const day = '2024-05-01';
  // The fifth range seems to end an hour later, but 11:00+02:00 is 09:00 UTC, before its start.
  // Ends are compared as moments, not as texts.
  const cases = [
    [{ start: day, end: day }, false, { start: day, end: day }],
    [{ start: day, end: '2024-04-30' }, false, 'End must be at or after start.'],
    [{ start: day, end: '' }, false, 'Choose valid start and end dates.'],
    [day, false, 'Choose start and end values.'],
    [{ start: `${day}T10:00Z`, end: `${day}T11:00+02:00` }, true, 'End must be at or after start.'],
    [{ start: day, end: day }, true, needsOffset],
  ] as const;
  for (const [range, withTime, expected] of cases) expect(outcome(() => dateRange(range, withTime))).toEqual(expected);
});

test('only names of zones are zones', () => {
  // An offset is refused even where it is well formed, with a hyphen, a plus or a true minus sign:
  // it names no place whose clocks change. Values that aren't texts give false and don't throw.
  const values = [
    'Europe/Berlin',
    'UTC',
    '+05:00',
    '−05:00',
    'Factory',
    'Mars/Base',
    '',
    undefined,
    5,
    `A${'a'.repeat(80)}`,
  ];
  expect(values.filter(validZone)).toEqual(['Europe/Berlin', 'UTC']);
});
