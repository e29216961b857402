// Packing dated records into the lanes of a calendar: each takes the lowest lane that is free on all its days.

import type { Range, Row } from '../table.ts';
import { day } from '../values/dates.ts';

export type CalendarSegment = {
  row: Row;
  /** Days from the first one shown, both inclusive. */
  start: number;
  end: number;
  lane: number;
  week: number;
  /** Whether the record goes on beyond the segment. */
  continuesBefore: boolean;
  continuesAfter: boolean;
};

/** `byWeek` cuts records at the ends of weeks and packs each week by itself. */
export function calendarSegments(
  rows: readonly Row[],
  rangeOf: (row: Row) => Range | null | undefined,
  firstDay: string,
  days: number,
  byWeek = true,
): CalendarSegment[] {
  const first = Date.parse(firstDay);
  const positionOf = (date: string) => Math.round((Date.parse(date) - first) / day);
  const dateAt = (position: number) => new Date(first + position * day).toISOString().slice(0, 10);
  const weekLength = byWeek ? 7 : days;
  /** Per week and lane: the days taken. */
  const taken: Set<number>[][] = [];
  /** By the days covered: the lanes below are full on some of them. */
  const firstFree = new Map<string, number>();
  const segments: CalendarSegment[] = [];
  for (const row of rows) {
    const range = rangeOf(row);
    if (!range) continue;
    const last = Math.min(positionOf(range.end), days - 1);
    let start = Math.max(positionOf(range.start), 0);
    while (start <= last) {
      const week = Math.floor(start / weekLength);
      const end = Math.min(last, (week + 1) * weekLength - 1);
      const span = `${start}-${end}`;
      const lane = takeLane((taken[week] ??= []), start, end, firstFree.get(span) ?? 0);
      firstFree.set(span, lane + 1);
      segments.push({
        row,
        start,
        end,
        lane,
        week,
        continuesBefore: range.start < dateAt(start),
        continuesAfter: range.end > dateAt(end),
      });
      start = end + 1;
    }
  }
  return segments;
}

function takeLane(lanes: Set<number>[], start: number, end: number, from: number): number {
  const covered = Array.from({ length: end - start + 1 }, (_, index) => start + index);
  let lane = from;
  while (lane < lanes.length && covered.some((position) => lanes[lane]!.has(position))) lane++;
  const taken = (lanes[lane] ??= new Set());
  for (const position of covered) taken.add(position);
  return lane;
}
