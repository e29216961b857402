// A table's schedule as calendar applications read it (iCalendar, RFC 5545).

import { withCalculationCache } from '../formulas/calculation-scope.ts';
import type { Table } from '../table.ts';
import { cellText } from '../values/cell-values.ts';
import { rowDates, shiftDay } from './schedule.ts';

export type CalendarOptions = {
  startColumn?: string;
  endColumn?: string;
  boardId?: string;
  /** When the table was changed; now if it isn't known. */
  modified?: number;
  /** Of the service: with it the ids of events are unlike any others in the world. */
  domain: string;
};

/** All its names share one budget: whoever has the address may ask for it again and again. */
export const calendarText = (table: Table, options: CalendarOptions): string =>
  withCalculationCache(() => textOf(table, options));

function textOf(
  table: Table,
  { startColumn, endColumn, boardId = 'board', modified = 0, domain }: CalendarOptions,
): string {
  const stamp = basic(new Date(modified || Date.now()).toISOString());
  const events = table.rows.flatMap((row) => {
    const range = rowDates(table, row, startColumn, endColumn);
    if (!range) return [];
    const { start, end, instantStart, instantEnd } = range;
    const times =
      instantStart && instantEnd
        ? [`DTSTART:${basic(instantStart)}`, `DTEND:${basic(instantEnd)}`]
        : // The day on which it is over.
          [`DTSTART;VALUE=DATE:${basic(start)}`, `DTEND;VALUE=DATE:${basic(shiftDay(end, 1))}`];
    const id = [boardId, ...(table.id ? [table.id] : []), row.id].join('-');
    return [
      'BEGIN:VEVENT',
      `UID:${escaped(id)}@${domain}`,
      `DTSTAMP:${stamp}`,
      `LAST-MODIFIED:${stamp}`,
      ...times,
      `SUMMARY:${escaped(cellText(table, row, table.columns[0]!) || 'Untitled')}`,
      'END:VEVENT',
    ];
  });
  const lines = [
    'BEGIN:VCALENDAR',
    'VERSION:2.0',
    'PRODID:-//Quillfen//Project schedule//EN',
    'CALSCALE:GREGORIAN',
    'METHOD:PUBLISH',
    `X-WR-CALNAME:${escaped(table.name)}`,
    ...events,
    'END:VCALENDAR',
  ];
  return lines.map((line) => `${folded(line)}\r\n`).join('');
}

/** Without dashes, colons and fractions: 20260501 or 20260501T070000Z. */
const basic = (date: string) => date.replace(/[-:]|\.\d+/g, '');

const escaped = (text: string) =>
  text
    .replace(/[\\;,]/g, '\\$&')
    .replaceAll('\r', '')
    .replaceAll('\n', '\\n');

/** In bytes as UTF-8, without the blank that later pieces of a line begin with. */
const longestPiece = 73;

function folded(line: string): string {
  let text = '';
  let bytes = 0;
  for (const character of line) {
    const point = character.codePointAt(0)!;
    const size = point < 0x80 ? 1 : point < 0x800 ? 2 : point < 0x1_0000 ? 3 : 4;
    if (bytes + size > longestPiece) {
      text += '\r\n ';
      bytes = 0;
    }
    text += character;
    bytes += size;
  }
  return text;
}
