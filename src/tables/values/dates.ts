// Dates and times of tables. Three forms, never mixed: a calendar date ("2024-03-10", no zone), an instant
// ("2024-03-10T07:30:00.000Z", always UTC, so that text order is time order) and a wall-clock reading in the
// table's zone ("2024-03-10T02:30"), which exists only on screen. Where a clock change skips or repeats a
// reading, nothing here guesses.

import type { Range } from '../table.ts';

const minute = 60_000;
export const day = 24 * 60 * minute;

const needsOffset = 'Use an ISO date/time with a timezone offset.';

/** Whether `value` is a real calendar date. */
export function dateOnly(value: unknown): value is string {
  return typeof value === 'string' && value.length === 10 && startsWithDate(value);
}

/** The same moment in UTC, to the millisecond. */
export function instant(value: unknown): string {
  const found = toInstant(value);
  if (found === undefined) throw new Error(needsOffset);
  return found;
}

/** As `instant`, without a failure. */
export function toInstant(value: unknown): string | undefined {
  if (typeof value !== 'string' || !instantForm.test(value) || !startsWithDate(value)) return undefined;
  if (value.length === 24 && value.endsWith('Z')) return value;
  return instantText(Date.parse(value));
}
const instantForm =
  /^\d{4}-\d\d-\d\dT(?:[01]\d|2[0-3]):[0-5]\d(?::[0-5]\d(?:\.\d{1,3})?)?(?:Z|[+-](?:[01]\d|2[0-3]):[0-5]\d)$/;

/** A moment as an instant; nothing outside the years 0000 to 9999, which the form cannot hold. */
export function instantText(time: number): string | undefined {
  return time >= firstMoment && time <= lastMoment ? new Date(time).toISOString() : undefined;
}
const firstMoment = Date.parse('0000-01-01T00:00:00.000Z');
const lastMoment = Date.parse('9999-12-31T23:59:59.999Z');

/** The moment of an instant, or of a calendar date's midnight in UTC. */
export function timeOf(value: unknown): number {
  return Date.parse(dateOnly(value) ? value : instant(value));
}

/** Whether times can be shown in this zone. */
export function validZone(value: unknown): value is string {
  // Offsets such as +05:00, with either minus sign, and "Factory" are no zones: browsers take them, Node.js doesn't.
  if (typeof value !== 'string' || value.length > 80 || !/^(?!factory$)[a-z]/i.test(value)) return false;
  try {
    clockOf(value);
    return true;
  } catch {
    return false;
  }
}

/** The wall clock of the zone at an instant; '' for an empty value. */
export function localTimestamp(value: unknown, zone = 'UTC'): string {
  if (value === undefined || value === null || value === '') return '';
  const reading = instantText(clockAt(Date.parse(instant(value)), zone));
  if (reading === undefined) throw new Error('Invalid time.');
  return reading.slice(0, 16);
}

/** How fields show an instant; nothing for any other text. */
export function clockText(text: string, zone?: string): string | undefined {
  const isInstant = text.length === 24 && text.endsWith('Z') && toInstant(text) !== undefined;
  return isInstant ? localTimestamp(text, zone).replace('T', ' ') : undefined;
}

/** The instant at which the zone's clock shows this reading. */
export function zonedInstant(reading: unknown, zone = 'UTC'): string {
  if (!validZone(zone) || typeof reading !== 'string' || !readingForm.test(reading) || !startsWithDate(reading))
    throw new Error('Choose a valid local date, time and timezone.');
  const wanted = reading.slice(11) < '24:00' ? Date.parse(`${reading}Z`) : Number.NaN;
  if (Number.isNaN(wanted)) throw new Error('Invalid time.');
  // Around a clock change the zone has one offset before it and another after it.
  const offsets = new Set([wanted - day, wanted, wanted + day].map((time) => clockAt(time, zone) - time));
  const matches = [...offsets].map((offset) => wanted - offset).filter((time) => clockAt(time, zone) === wanted);
  if (matches.length > 1)
    throw new Error('This time occurs twice during a clock change. Enter an ISO timestamp with an explicit offset.');
  if (matches.length === 0)
    throw new Error('This local time does not exist during a clock change. Choose another time.');
  const found = instantText(matches[0]!);
  if (found === undefined) throw new Error('Invalid time.');
  return found;
}
const readingForm = /^\d{4}-\d\d-\d\dT\d\d:\d\d$/;

/** A range of two calendar dates or, `withTime`, of two instants. */
export function dateRange(value: unknown, withTime = false): Range {
  if (typeof value !== 'object' || value === null) throw new Error('Choose start and end values.');
  let { start, end } = value as { start?: unknown; end?: unknown };
  if (withTime) {
    start = instant(start);
    end = instant(end);
  } else if (!dateOnly(start) || !dateOnly(end)) throw new Error('Choose valid start and end dates.');
  const range = { start, end } as Range;
  if (range.start > range.end) throw new Error('End must be at or after start.');
  return range;
}

/** The instant so many whole days later at which the zone's clock shows the same time of day. */
export function shiftInstant(value: unknown, days: number, zone = 'UTC'): string {
  const moved = Date.parse(`${localTimestamp(instant(value), zone)}Z`) + days * day;
  return zonedInstant(instantText(moved)?.slice(0, 16), zone);
}

/** Whether the text begins with a real calendar date. Written out because validation asks it of every date. */
function startsWithDate(text: string): boolean {
  const year = digits(text, 0, 4);
  const month = digits(text, 5, 2);
  const date = digits(text, 8, 2);
  if (!(year >= 0 && month >= 1 && month <= 12 && date >= 1 && text[4] === '-' && text[7] === '-')) return false;
  if (month !== 2) return date <= (month === 4 || month === 6 || month === 9 || month === 11 ? 30 : 31);
  return date <= (year % 4 === 0 && (year % 100 !== 0 || year % 400 === 0) ? 29 : 28);
}

/** The number that `count` digits spell from `at` on, or NaN. */
function digits(text: string, at: number, count: number): number {
  let number = 0;
  for (let index = at; index < at + count; index++) {
    const digit = text.charCodeAt(index) - 48;
    if (!(digit >= 0 && digit <= 9)) return Number.NaN;
    number = number * 10 + digit;
  }
  return number;
}

/** What the zone's clock shows at a moment, to the whole minute, as the moment at which UTC shows it. */
function clockAt(time: number, zone: string): number {
  if (zone === 'UTC') return Math.floor(time / minute) * minute;
  // "3/10/2024 A, 02:30"; the years before year 1 count backwards from 1 B.
  const shown = clockOf(zone).format(time);
  const [month, date, year, hour, minutes] = shown.match(/\d+/g)!.map(Number) as [
    number,
    number,
    number,
    number,
    number,
  ];
  return (
    new Date(0).setUTCFullYear(shown.includes('B') ? 1 - year : year, month - 1, date) + (hour * 60 + minutes) * minute
  );
}

/** Making one takes longer than using it a hundred times. */
const clocks = new Map<string, Intl.DateTimeFormat>();
function clockOf(zone: string): Intl.DateTimeFormat {
  let clock = clocks.get(zone);
  if (!clock) {
    clock = new Intl.DateTimeFormat('en-US', {
      timeZone: zone,
      // `hour12: false` would show midnight as 24:00.
      hourCycle: 'h23',
      era: 'narrow',
      year: 'numeric',
      month: 'numeric',
      day: 'numeric',
      hour: '2-digit',
      minute: '2-digit',
    });
    clocks.set(zone, clock);
  }
  return clock;
}
