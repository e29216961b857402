// What is unread in the threads of conversations. Each thread is read for itself: its replies don't stand among the other
// messages.

import type { Store } from '../../service/store.ts';
import { conversationPlace } from '../../service/streams.ts';

export const threadTables = `
  CREATE TABLE thread_marks (
    conversation TEXT NOT NULL REFERENCES conversations, account TEXT NOT NULL REFERENCES accounts,
    thread TEXT NOT NULL, read_seq INTEGER NOT NULL, PRIMARY KEY (conversation, account, thread)
  ) WITHOUT ROWID;
  -- Up to there, all threads have been read.
  ALTER TABLE conversation_members ADD COLUMN threads_seq INTEGER NOT NULL DEFAULT 0;
  UPDATE conversation_members SET threads_seq = read_seq;`;

/** By the message that began the thread: how many replies of others this member hasn't read. */
export function unreadReplies(store: Store, conversation: string, account: string): Map<string, number> {
  const rows = store.all<{ parent: string; n: number }>(
    `SELECT r.parent, count(*) AS n
     FROM conversation_members m JOIN messages r INDEXED BY replies ON r.place = @place AND r.seq > m.threads_seq
     LEFT JOIN thread_marks t ON t.conversation = @conversation AND t.account = @account AND t.thread = r.parent
     WHERE m.conversation = @conversation AND m.account = @account AND r.parent IS NOT NULL AND r.account <> @account
       AND r.deleted = 0 AND r.seq > coalesce(t.read_seq, 0)
     GROUP BY r.parent`,
    { conversation, account, place: conversationPlace(conversation) },
  );
  return new Map(rows.map(({ parent, n }) => [parent, n]));
}

/** Answers whether anything was new. */
export function markThread(store: Store, conversation: string, account: string, thread: string, seq: number): boolean {
  return store.write(() => {
    const { changes } = store.run(
      `INSERT INTO thread_marks VALUES (@conversation, @account, @thread, @seq)
       ON CONFLICT DO UPDATE SET read_seq = @seq WHERE read_seq < @seq`,
      { conversation, account, thread, seq },
    );
    // So nobody has to look at threads of long ago.
    if (changes && !unreadReplies(store, conversation, account).size) {
      store.run(
        `UPDATE conversation_members SET threads_seq = coalesce((SELECT max(seq) FROM messages WHERE place = @place), 0)
         WHERE conversation = @conversation AND account = @account`,
        { conversation, account, place: conversationPlace(conversation) },
      );
      store.run('DELETE FROM thread_marks WHERE conversation = ? AND account = ?', conversation, account);
    }
    return changes > 0;
  });
}
