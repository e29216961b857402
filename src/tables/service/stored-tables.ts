// The project tables of boards as the database has them: each whole, as it was sent, and beside it what the list of
// tables says of it, so that a list can be answered without reading any records.

import { isText } from '../../model/reading.ts';
import { Refusal } from '../../service/refusal.ts';
import type { Store } from '../../service/store.ts';
import type { Service } from '../../service/subject.ts';
import { type CatalogEntry, tableCatalog } from '../changes/catalog.ts';
import type { StoredTable } from '../changes/requests.ts';
import type { KeptTables } from '../changes/transaction.ts';
import type { WorkPolicy } from '../records/work-policy.ts';

/** Of a deleted table there stays its revision, and it has no position. */
export const storedTableTables = `
  CREATE TABLE table_lists (board TEXT PRIMARY KEY REFERENCES boards, revision INTEGER NOT NULL) WITHOUT ROWID;
  CREATE TABLE project_tables (
    board TEXT NOT NULL REFERENCES table_lists, id TEXT NOT NULL, revision INTEGER NOT NULL, position INTEGER,
    changed_at INTEGER NOT NULL, policy TEXT, entry TEXT NOT NULL, content TEXT NOT NULL, PRIMARY KEY (board, id)
  );`;

export type TableList = KeptTables<CatalogEntry> & {
  /** Nobody who may change the tables of this board has opened them yet. */
  isNew: boolean;
  policies: Record<string, WorkPolicy>;
};

export function tableList(store: Store, board: string): TableList {
  const list = store.get<{ revision: number }>('SELECT revision FROM table_lists WHERE board = ?', board);
  type Row = { id: string; revision: number; position: number | null; policy: string | null; entry: string };
  const rows = store.all<Row>(
    'SELECT id, revision, position, policy, entry FROM project_tables WHERE board = ? ORDER BY position',
    board,
  );
  const kept = rows.filter(({ position }) => position !== null);
  const deleted = rows.filter(({ position }) => position === null);
  return {
    isNew: !list,
    revision: list?.revision ?? 0,
    tables: kept.map(({ revision, entry }, position) => ({
      table: { ...(JSON.parse(entry) as CatalogEntry), revision, position },
      revision,
    })),
    trash: Object.fromEntries(deleted.map(({ id, revision }) => [id, revision])),
    policies: Object.fromEntries(kept.flatMap(({ id, policy }) => (policy ? [[id, JSON.parse(policy)]] : []))),
  };
}

export type Stored = { table: StoredTable; revision: number; changedAt: number };

/** Nothing for a deleted table. */
export function currentTable(store: Store, board: string, id: string): Stored | undefined {
  const row = store.get<{ revision: number; changed_at: number; content: string }>(
    'SELECT revision, changed_at, content FROM project_tables WHERE board = ? AND id = ? AND position IS NOT NULL',
    ...[board, id],
  );
  return row && { table: JSON.parse(row.content), revision: row.revision, changedAt: row.changed_at };
}

/** As a member names it. */
export function namedTable(store: Store, board: string, id: unknown): Stored {
  const stored = isText(id) ? currentTable(store, board, id) : undefined;
  if (!stored) throw new Refusal(404, 'This table is unavailable.');
  return stored;
}

export const keepList = (store: Store, board: string, revision: number): void => {
  store.run(
    'INSERT INTO table_lists VALUES (?, ?) ON CONFLICT DO UPDATE SET revision = excluded.revision',
    ...[board, revision],
  );
};

/** Notes that it was carried out, and the revision that the list has since. */
export const keepOperation = (store: Store, board: string, id: string, hash: string): void => {
  store.run(
    'INSERT INTO table_operations SELECT board, ?, ?, revision FROM table_lists WHERE board = ?',
    ...[id, hash, board],
  );
};

/** Each revision that there ever was is known for good, unless an older copy of the folder has been restored. */
export function knows(store: Store, board: string, revision: number): boolean {
  const last =
    store.get<{ revision: number }>('SELECT revision FROM table_lists WHERE board = ?', board)?.revision ?? 0;
  const oldest = 'SELECT min(revision) AS revision FROM table_operations WHERE board = ?';
  return (
    revision === last ||
    !!store.get('SELECT 1 FROM table_operations WHERE board = ? AND revision = ?', board, revision) ||
    // Those from before revisions were noted.
    revision < (store.get<{ revision: number | null }>(oldest, board)?.revision ?? last)
  );
}

/**
 * Somebody may know a list from before a backup was restored. With a higher number, this one counts as newer. Answers
 * whether it got one.
 */
export const outrun = (store: Store, board: string, known: number, now: number): boolean =>
  store.write(() => {
    const { changes } = store.run(
      'UPDATE table_lists SET revision = max(@known + 1, @now) WHERE board = @board AND revision < @known AND @known <= @now',
      { board, known: Number(known) || 0, now },
    );
    if (changes) keepOperation(store, board, `after ${known}`, '');
    return changes > 0;
  });

export function keepTable(
  { store, now }: Service,
  board: string,
  table: StoredTable,
  { revision, position }: { revision: number; position: number },
): void {
  store.run(
    `INSERT INTO project_tables (board, id, revision, position, changed_at, entry, content) VALUES (?, ?, ?, ?, ?, ?, ?)
     ON CONFLICT DO UPDATE SET revision = excluded.revision, position = excluded.position,
       changed_at = excluded.changed_at, entry = excluded.entry, content = excluded.content`,
    ...[board, table.id, revision, position, now(), JSON.stringify(tableCatalog(table)), JSON.stringify(table)],
  );
}

export const dropTable = (store: Store, board: string, id: string): void => {
  store.run(
    "UPDATE project_tables SET position = NULL, entry = '{}', content = '{}' WHERE board = ? AND id = ?",
    ...[board, id],
  );
};

export const keepPosition = (store: Store, board: string, id: string, position: number): void => {
  store.run(
    'UPDATE project_tables SET position = @position WHERE board = @board AND id = @id AND position <> @position',
    { board, id, position },
  );
};

export const keepPolicy = (store: Store, board: string, id: string, policy: WorkPolicy | null): void => {
  store.run(
    'UPDATE project_tables SET policy = ? WHERE board = ? AND id = ?',
    ...[policy && JSON.stringify(policy), board, id],
  );
};
