// Records that somebody has taken out of a table, or deleted along with it. Whoever undoes that gets them back with
// their old dates.

import type { Store } from '../../service/store.ts';
import type { Service } from '../../service/subject.ts';
import type { Row } from '../table.ts';

/** In milliseconds. */
const longestKept = 90 * 24 * 60 * 60 * 1000;
/** In bytes, of one board. A table may be filled and emptied as often as somebody likes. */
const mostKept = 64 * 1024 * 1024;
/** What removes less than this waits for the next one to make room. */
const isMuch = 64 * 1024;

export const removedRecordTables = `
  CREATE TABLE removed_records (
    board TEXT NOT NULL, project_table TEXT NOT NULL, id TEXT NOT NULL, removed_at INTEGER NOT NULL,
    content TEXT NOT NULL, PRIMARY KEY (board, project_table, id)
  ) WITHOUT ROWID;`;

export function findRemoved(store: Store, board: string, table: string, id: string): Row | undefined {
  const found = store.get<{ content: string }>(
    'SELECT content FROM removed_records WHERE board = ? AND project_table = ? AND id = ?',
    ...[board, table, id],
  );
  return found && JSON.parse(found.content);
}

/** Keeps those records that aren't among the new ones. */
export function keepRemoved(
  { store, now }: Service,
  board: string,
  table: string,
  before: readonly Row[],
  after: readonly Row[],
): void {
  const left = new Set(after.map(({ id }) => id));
  const removed = before.filter(({ id }) => !left.has(id));
  if (removed.length === 0) return;
  store.run(
    'DELETE FROM removed_records WHERE board = ? AND project_table = ? AND removed_at < ?',
    ...[board, table, now() - longestKept],
  );
  let size = 0;
  for (const row of removed) {
    const content = JSON.stringify(row);
    size += content.length;
    store.run('INSERT OR REPLACE INTO removed_records VALUES (?, ?, ?, ?, ?)', board, table, row.id, now(), content);
  }
  if (size > isMuch)
    store.run(
      `DELETE FROM removed_records WHERE board = @board AND removed_at <=
         (SELECT max(removed_at) FROM
           (SELECT removed_at, sum(octet_length(content)) OVER (ORDER BY removed_at DESC) AS size
            FROM removed_records WHERE board = @board)
          WHERE size > @mostKept)`,
      { board, mostKept },
    );
}
