// Records that somebody has taken out of a table, or deleted along with it, and the views of deleted tables. Whoever
// undoes that gets the records back with their old dates, and everybody his own views.

import type { Store } from '../../service/store.ts';
import type { Service } from '../../service/subject.ts';
import type { StoredTable } from '../changes/requests.ts';
import type { Row, SavedView, Table } from '../table.ts';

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

/** Deleted tables had kept their fields and views in their own place. */
export const viewsOfDeletedTables = `
  CREATE INDEX removed_records_since ON removed_records (removed_at);
  INSERT INTO removed_records SELECT board, id, '', changed_at, json_extract(content, '$.savedViews') FROM project_tables
    WHERE position IS NULL AND json_array_length(content, '$.savedViews') > 0;
  UPDATE project_tables SET entry = '{}', content = '{}' WHERE position IS NULL;`;

/** In the place of a record's id. */
const views = '';

function find(store: Store, board: string, table: string, id: string) {
  const found = store.get<{ content: string }>(
    'SELECT content FROM removed_records WHERE board = ? AND project_table = ? AND id = ?',
    ...[board, table, id],
  );
  return found && JSON.parse(found.content);
}

export const findRemoved = (store: Store, board: string, table: string, id: string): Row | undefined =>
  find(store, board, table, id);

export const findRemovedViews = (store: Store, board: string, table: string): SavedView[] | undefined =>
  find(store, board, table, views);

/** Also what is left of boards that were deleted for good. */
export function dropRemoved({ store, now }: Service): void {
  const isErased = 'board IN (SELECT id FROM boards WHERE erased_at IS NOT NULL)';
  store.write(() => {
    store.run(`DELETE FROM removed_records WHERE removed_at < ? OR ${isErased}`, now() - longestKept);
    store.run(`DELETE FROM project_tables WHERE ${isErased}`);
  });
}

/** Keeps those records that aren't among the new ones, and the views of a table that is deleted. */
export function keepRemoved({ store, now }: Service, board: string, before: StoredTable, after: Table | null): void {
  const left = new Set(after?.rows.map(({ id }) => id));
  const removed = before.rows.flatMap((row) => (left.has(row.id) ? [] : [[row.id, row] as const]));
  const all = after ? removed : [...removed, [views, before.savedViews ?? []] as const];
  let size = 0;
  for (const [id, what] of all) {
    const content = JSON.stringify(what);
    size += content.length;
    store.run('INSERT OR REPLACE INTO removed_records VALUES (?, ?, ?, ?, ?)', board, before.id, id, now(), content);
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
