// What the online service tells a member about: mentions, tasks, boards, calls and records.

/** Written as the service sends it. */
export type MemberNotification = {
  id: string;
  kind: 'mention' | 'board-mention' | 'task' | 'board-added' | 'call' | 'table-assignment';
  board_id: string;
  board_name: string;
  /** The name of whoever caused it. */
  actor: string;
  /** A chat message, a task, or a text that begins "table:". */
  message_id: string;
  /** The root of the thread, when the message is a reply; else empty. */
  parent_id: string;
  /** In milliseconds; null while unread. */
  read_at: number | null;
  /** How the message begins that mentions him. */
  text?: string;
  task_title?: string;
  due_date?: string;
  task_deleted?: boolean;
  record?: AssignedRecord;
};

export type AssignedRecord = {
  name: string;
  tableName: string;
  schedule: Schedule | null;
  /** The schedule is that of the time when the record was assigned. */
  historical: boolean;
  available: boolean;
  state: 'deleted-table' | 'deleted-record' | '';
  tableId: string;
  recordId: string;
};

/** What is said of a record: its name, its table, and when it is due. */
export type RecordDetails = { name: string; tableName: string; schedule: Schedule | null };

export type Schedule = {
  type: 'date' | 'daterange' | 'datetime' | 'datetimerange';
  start: string;
  end?: string;
  timeZone?: string;
};
