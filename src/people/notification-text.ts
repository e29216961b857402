// How notifications read, in the notices of the system as in the list.

import type { AssignedRecord, MemberNotification, Schedule } from '../cloud/notification.ts';
import { isolated } from '../model/isolated.ts';
import { isOneOf } from '../model/reading.ts';

export type AssignmentCopy = {
  title: string;
  description: string;
  location: string;
  schedule: string;
  state: string;
  canOpen: boolean;
};

/** What the user is told of a record or a task that somebody has given to him; nothing for any other notification. */
export function assignmentCopy({
  kind,
  actor,
  board_name,
  record,
  ...task
}: MemberNotification): AssignmentCopy | undefined {
  const who = isolated(actor || 'A workspace member');
  if (record) {
    const when = record.schedule ? notificationSchedule(record.schedule) : '';
    return {
      title: record.name || 'Untitled record',
      description: `${who} assigned you this record`,
      location: `${isolated(record.tableName || 'Deleted table')} · ${isolated(board_name)}`,
      schedule: record.historical && when ? `Scheduled when assigned: ${when}` : when,
      state: { 'deleted-table': 'Table deleted', 'deleted-record': 'Record deleted', '': '' }[record.state] ?? '',
      canOpen: record.available === true,
    };
  }
  if (kind !== 'task') return undefined;
  return {
    title: task.task_title || 'Assigned task',
    description: `${who} assigned you this task`,
    location: board_name,
    schedule: task.due_date ? notificationSchedule({ type: 'date', start: task.due_date }) : '',
    state: task.task_deleted ? 'Task deleted' : '',
    canOpen: false,
  };
}

/** Why a record can't be opened. */
export const goneText = (record?: AssignedRecord): string =>
  record?.state === 'deleted-table'
    ? 'This table has been deleted.'
    : 'This record has been deleted or is no longer available.';

/** Such as "Jan 11, 2027, 9:00 AM CET – Jan 11, 2027, 11:30 AM CET", in the order that the user is used to. */
export function notificationSchedule({ type, start, end, timeZone = 'UTC' }: Schedule): string {
  if (!start) return '';
  const isDay = isOneOf(type, ['date', 'daterange']);
  const day = { calendar: 'gregory', year: 'numeric', month: 'short', day: 'numeric' } as const;
  const time = { hour: 'numeric', minute: '2-digit', timeZoneName: 'short' } as const;
  try {
    const format = new Intl.DateTimeFormat(
      undefined,
      isDay ? { ...day, timeZone: 'UTC' } : { ...day, ...time, timeZone },
    );
    // A day is the same one everywhere.
    const shown = (moment: string): string =>
      format.format(new Date(isDay ? `${moment.slice(0, 10)}T12:00:00Z` : moment));
    return end && end !== start ? `${shown(start)} – ${shown(end)}` : shown(start);
  } catch {
    return 'Schedule unavailable';
  }
}

const deeds: Partial<Record<MemberNotification['kind'], string>> = {
  'board-added': 'added you to this board',
  call: 'invited you to a call',
};

/** One line, for whatever has no details. */
export const deed = ({ kind, actor }: MemberNotification): string =>
  `${isolated(actor)} ${deeds[kind] ?? 'mentioned you'}`;

/** The body of the system's notice. */
export function noticeText(notification: MemberNotification): string {
  const copy = assignmentCopy(notification);
  if (copy)
    return [isolated(copy.title), copy.description, copy.location, copy.schedule, copy.state]
      .filter(Boolean)
      .join(' · ');
  return notification.kind === 'table-assignment'
    ? `${isolated(notification.actor)} assigned you a table record`
    : deed(notification);
}
