// What a notification says of a record: its name, its table, and when it is due.

import type { RecordDetails, Schedule } from '../../cloud/notification.ts';
import { startOf } from '../../model/start-of.ts';
import { rangeTypes, scheduleTypes } from '../field-types.ts';
import { type Column, type Member, type Row, stored, type Table } from '../table.ts';
import { cellValue } from '../values/cell-values.ts';
import { plainValue } from '../values/values.ts';

/** Names that would tell nobody anything. */
const unreadable = /Missing record|Unavailable record|#ERROR|[\da-f]{8}-[\da-f]{4}-[\da-f]{4}-[\da-f]{4}-[\da-f]{12}/i;

export function recordNotificationDetails(table: Table, row: Row, members: readonly Member[]): RecordDetails {
  return { name: nameOf(table, row, members), tableName: table.name, schedule: scheduleOf(table, row) };
}

function nameOf(table: Table, row: Row, members: readonly Member[]): string {
  const [primary] = table.columns;
  let name = '';
  try {
    name = plainValue(cellValue(table, row, primary!)).trim();
  } catch {
    // A name that can't be worked out is none. One that somebody has written is there even when other records have used
    // up all the time.
    if (primary?.type === 'text' && !row.primaryCell) name = plainValue(stored(row, primary.id) ?? '').trim();
  }
  for (const { id, name: person } of members) name = name.replaceAll(id, () => person || 'Workspace member');
  return unreadable.test(name) ? 'Record name unavailable' : startOf(name, 500) || 'Untitled record';
}

const isRange = ({ type }: Column): boolean => rangeTypes.has(type);

function scheduleOf({ columns, timeZone = 'UTC' }: Table, row: Row): Schedule | null {
  const dates = columns.filter((column) => scheduleTypes.has(column.type) && stored(row, column.id));
  const column = dates.find(isRange) ?? dates[0];
  if (!column) return null;
  const type = column.type as Schedule['type'];
  const value = stored(row, column.id);
  if (typeof value === 'object') {
    const { start, end } = value as { start?: string; end?: string };
    return start ? { type, start, ...(end && { end }), timeZone } : null;
  }
  const last = dates.find((each) => each !== column && !isRange(each) && /^end(\s|$)/i.test(each.name));
  return { type, start: String(value), ...(last && { end: String(stored(row, last.id)) }), timeZone };
}
