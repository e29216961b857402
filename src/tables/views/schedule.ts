// When records take place: one or two fields say from when to when. Days are counted in the table's time zone.

import { endTypes, rangeTypes, scheduleTypes, timedTypes } from '../field-types.ts';
import { type Column, type Range, type Row, stored, type Table, type Value } from '../table.ts';
import { dateOnly, day, localTimestamp, shiftInstant, toInstant, zonedInstant } from '../values/dates.ts';

/** Calendar days, both inclusive, and the instants behind them where the fields hold times. */
export type DayRange = Range & { readonly instantStart?: string; readonly instantEnd?: string };

/** The field that holds the start, or all of it, and the field for the end, if the first holds single values. */
type ScheduleFields = { start?: Column; end?: Column };

function fieldsOf({ columns }: Table, startId: string | undefined, endId: string | undefined): ScheduleFields {
  const start = columns.find(({ id, type }) => id === startId && scheduleTypes.has(type));
  const end = columns.find(({ id, type }) => id === endId && id !== startId && endTypes.has(type));
  return start && isRange(start) ? { start } : { start, end };
}
const isRange = ({ type }: Column) => rangeTypes.has(type);
const isTimed = ({ type }: Column) => timedTypes.has(type);

/** Nothing if the record isn't scheduled. */
export function rowDates(table: Table, row: Row, startId?: string, endId?: string): DayRange | null {
  const { start, end } = fieldsOf(table, startId, endId);
  if (!start) return null;
  const value = stored(row, start.id);
  const last = end && stored(row, end.id);
  const range = isRange(start) ? (value as Range | null | undefined) : { start: value, end: last || value };
  const endField = last ? end : start;
  const from = momentOf(range?.start, start, table.timeZone);
  const to = momentOf(range?.end, endField!, table.timeZone);
  if (!from || !to || from.day > to.day) return null;
  const days = { start: from.day, end: to.day };
  if (!from.instant || !to.instant) return days;
  return from.instant > to.instant ? null : { ...days, instantStart: from.instant, instantEnd: to.instant };
}

/** The day that a cell holds, and the instant if it holds one. */
function momentOf(value: unknown, column: Column, zone?: string): { day: string; instant?: string } | undefined {
  if (!isTimed(column)) return dateOnly(value) ? { day: value } : undefined;
  const instant = toInstant(value);
  return instant === undefined ? undefined : { day: localTimestamp(instant, zone).slice(0, 10), instant };
}

/** The values, by field id, that schedule a record from one day to another. */
export function scheduleValues(
  table: Table,
  startId: string | undefined,
  endId: string | undefined,
  firstDay: string,
  lastDay = firstDay,
): Record<string, Value> {
  const { start, end } = fieldsOf(table, startId, endId);
  if (!start) return {};
  const at = (column: Column, date: string, time: string) =>
    isTimed(column) ? zonedInstant(`${date}T${time}`, table.timeZone) : date;
  const from = at(start, firstDay, '09:00');
  if (isRange(start)) return { [start.id]: { start: from, end: at(start, lastDay, '10:00') } };
  return { [start.id]: from, ...(end && { [end.id]: at(end, lastDay, '10:00') }) };
}

/** The record's values with its schedule moved by whole days. Times of day stay what the table's clock shows. */
export function shiftDates(
  table: Table,
  row: Row,
  startId: string | undefined,
  endId: string | undefined,
  days: number,
): Record<string, Value> {
  const range = rowDates(table, row, startId, endId);
  const { start, end } = fieldsOf(table, startId, endId);
  if (!range || !start) throw new Error('Choose a valid date range first.');
  const shift = (value: unknown, column: Column) =>
    isTimed(column) ? shiftInstant(value, days, table.timeZone) : shiftDay(value as string, days);
  const value = stored(row, start.id);
  if (isRange(start)) {
    const { start: from, end: to } = value as Range;
    return { ...row.values, [start.id]: { start: shift(from, start), end: shift(to, start) } };
  }
  const last = end && (stored(row, end.id) || (isTimed(end) ? range.instantEnd : range.end));
  return { ...row.values, [start.id]: shift(value, start), ...(end && last && { [end.id]: shift(last, end) }) };
}

/** The calendar day so many days later. */
export const shiftDay = (date: string, days: number): string =>
  new Date(Date.parse(date) + days * day).toISOString().slice(0, 10);

/** The calendar day that this computer's clock shows. */
export function localDate(moment: Date | number = Date.now()): string {
  const time = new Date(moment);
  return new Date(time.getTime() - time.getTimezoneOffset() * 60_000).toISOString().slice(0, 10);
}
