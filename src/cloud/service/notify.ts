// The one way to tell members of something. Call it in the transaction that makes what they are told of.

import { accountPlace } from '../../service/streams.ts';
import type { Service } from '../../service/subject.ts';
import type { MemberNotification, RecordDetails } from '../notification.ts';
import { mayOpen } from './board-access.ts';

export const notificationTables = `
  CREATE TABLE notifications (
    number INTEGER PRIMARY KEY, id TEXT NOT NULL UNIQUE, account TEXT NOT NULL REFERENCES accounts,
    board TEXT NOT NULL REFERENCES boards, kind TEXT NOT NULL, actor TEXT NOT NULL REFERENCES accounts,
    about TEXT NOT NULL, parent TEXT NOT NULL, read_at INTEGER, record TEXT
  );
  CREATE INDEX notifications_of ON notifications (account, number);
  CREATE INDEX notifications_about ON notifications (board, about, account);`;

export type News = {
  kind: MemberNotification['kind'];
  board: string;
  /** Account ids. Whoever causes something isn't told of it, nor is anybody who can't open the board. */
  by: string;
  to: readonly string[];
  /** The message or the task; of a record, "table:", its table's id, ":" and its own. */
  about?: string;
  /** The root of the thread, for a reply. */
  parent?: string | null;
  record?: RecordDetails;
};

export function notify(service: Service, { kind, board, by, to, about = '', parent, record }: News): void {
  const { store, newId } = service;
  for (const account of new Set(to)) {
    if (account === by || !mayOpen(store, board, account)) continue;
    // A message or a task is told once. What can happen again isn't told again while the first is unread.
    const isOnce = about !== '' && kind !== 'table-assignment';
    const isKnown = store.get(
      `SELECT 1 FROM notifications
       WHERE board = @board AND about = @about AND account = @account AND kind = @kind AND (@once OR read_at IS NULL)`,
      { board, about, account, kind, once: Number(isOnce) },
    );
    if (isKnown) continue;
    store.run(
      'INSERT INTO notifications (id, account, board, kind, actor, about, parent, record) VALUES (?, ?, ?, ?, ?, ?, ?, ?)',
      ...[newId(), account, board, kind, by, about, parent ?? '', record ? JSON.stringify(record) : null],
    );
    tellNotified(service, account);
  }
}

/** Wherever the member is signed in, his list is read anew. */
export const tellNotified = ({ streams }: Pick<Service, 'streams'>, account: string): void =>
  streams.tell(accountPlace(account), { type: 'notifications' });
