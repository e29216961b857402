// Messages as the online service keeps them. Both boards and conversations are places here, each with numbers of its
// own for its messages.

import type { Store } from '../../service/store.ts';
import type { Attachment, Message, MessagePage } from '../messages.ts';

export const messageTables = [
  `CREATE TABLE messages (
     place TEXT NOT NULL, seq INTEGER NOT NULL, id TEXT NOT NULL, account TEXT NOT NULL, text TEXT NOT NULL,
     created_at INTEGER NOT NULL, edited_at INTEGER, deleted INTEGER NOT NULL DEFAULT 0, parent TEXT, gif TEXT,
     PRIMARY KEY (place, seq)
   ) WITHOUT ROWID;
   CREATE UNIQUE INDEX messages_by_id ON messages (place, id);
   CREATE INDEX threads ON messages (place, parent, seq);
   CREATE TABLE message_reactions (
     place TEXT NOT NULL, message TEXT NOT NULL, emoji TEXT NOT NULL, account TEXT NOT NULL, at INTEGER NOT NULL,
     PRIMARY KEY (place, message, emoji, account)
   ) WITHOUT ROWID;`,
  `CREATE INDEX messages_of ON messages (account, octet_length(text));`,
  `CREATE INDEX replies ON messages (place, seq) WHERE parent IS NOT NULL;`,
];

export type MessageRow = {
  seq: number;
  id: string;
  account: string;
  text: string;
  created_at: number;
  edited_at: number | null;
  deleted: number;
  parent: string | null;
  gif: string | null;
};

export const findMessage = (store: Store, place: string, id: string): MessageRow | undefined =>
  store.get<MessageRow>('SELECT * FROM messages WHERE place = ? AND id = ?', place, id);

/** What each takes beside its text, in bytes. */
const frame = 300;

/** Bytes of all that a member has written. */
export function writtenBy(store: Store, account: string): number {
  const all = 'SELECT total(octet_length(text)) AS size, count(*) AS n FROM messages WHERE account = ?';
  const { size, n } = store.get<{ size: number; n: number }>(all, account)!;
  return size + n * frame;
}

export const lastSeq = (store: Store, place: string): number =>
  store.get<{ seq: number | null }>('SELECT max(seq) AS seq FROM messages WHERE place = ?', place)?.seq ?? 0;

const pageSize = 50;
/** Of those who reacted; the count has them all. */
const mostNames = 30;

/** The newest messages before `before`: those of a thread, or those that begin one. */
export function readPage(
  store: Store,
  place: string,
  me: string,
  thread: string | null,
  before = Number.MAX_SAFE_INTEGER,
): MessagePage {
  // SQLite would choose the primary key, and look at the whole place for each message.
  const rows = store.all<MessageRow & { author: string; replies: number }>(
    `SELECT m.*, name AS author,
            (SELECT count(*) FROM messages r INDEXED BY threads
             WHERE r.place = m.place AND r.parent = m.id AND r.deleted = 0) AS replies
     FROM messages m INDEXED BY threads JOIN accounts a ON a.id = account
     WHERE place = ? AND parent IS ? AND seq < ? ORDER BY seq DESC LIMIT ?`,
    ...[place, thread, before, pageSize + 1],
  );
  const hasMore = rows.length > pageSize;
  const shown = rows.slice(0, pageSize).reverse();
  const ids = JSON.stringify(shown.flatMap(({ id, deleted }) => (deleted ? [] : id)));
  const files = store.all<Attachment & { message: string }>(
    `SELECT message, id, name, size FROM attachments
     WHERE place = ? AND message IN (SELECT value FROM json_each(?)) ORDER BY rank`,
    ...[place, ids],
  );
  const reactions = reactionsTo(store, place, ids, me);
  // Pages keep what they have drawn as long as the text of this record is the same.
  const messages = shown.map(
    (row): Message => ({
      id: row.id,
      seq: row.seq,
      userId: row.account,
      author: row.author,
      text: row.text,
      createdAt: row.created_at,
      editedAt: row.edited_at,
      deleted: row.deleted === 1,
      mine: row.account === me,
      parentId: row.parent,
      replies: row.replies,
      files: files.flatMap(({ message, id, name, size }) => (message === row.id ? { id, name, size } : [])),
      gif: row.gif === null ? null : JSON.parse(row.gif),
      reactions: reactions.flatMap(({ message, emoji, count, mine, people }) =>
        message === row.id ? { emoji, count, mine: mine === 1, people } : [],
      ),
    }),
  );
  return { messages, hasMore };
}

type ReactionRow = { message: string; emoji: string; count: number; mine: number; people: string };

/** In the order in which they were first given. */
const reactionsTo = (store: Store, place: string, ids: string, me: string): ReactionRow[] =>
  store.all<ReactionRow>(
    `SELECT message, emoji, count(*) AS count, max(account = @me) AS mine,
            json_group_array(name ORDER BY at, account) FILTER (WHERE place_in_row <= @mostNames) AS people
     FROM (SELECT r.*, name, row_number() OVER (PARTITION BY message, emoji ORDER BY at, account) AS place_in_row
           FROM message_reactions r JOIN accounts a ON a.id = account
           WHERE place = @place AND message IN (SELECT value FROM json_each(@ids)))
     GROUP BY message, emoji ORDER BY min(at), emoji`,
    { place, ids, me, mostNames },
  );
