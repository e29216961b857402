// What may go for good: files that the database doesn't name (replaced ones, and all that came after it when an older copy
// has been restored), and those of links that have ended. They wait, so that nothing is lost while somebody puts things in
// order, or while the computer's clock is wrong.

import type { Migrations } from './store.ts';
import type { Service } from './subject.ts';

const longestWait = 7 * 24 * 60 * 60 * 1000;
/** It is looked every hour. */
const often = 24;

export const strayTables: Migrations = [
  `CREATE TABLE strays (
     kind TEXT NOT NULL, id TEXT NOT NULL, found_at INTEGER NOT NULL, PRIMARY KEY (kind, id)
   ) WITHOUT ROWID;`,
  'ALTER TABLE strays ADD COLUMN times INTEGER NOT NULL DEFAULT 0',
];

type Found = { id: string; found_at: number; times: number };

/** Notes what has been found this time, and answers what has been found often enough in a row. */
export function foundAgain(
  { store, now }: Pick<Service, 'store' | 'now'>,
  kind: string,
  ids: Iterable<string>,
): Found[] {
  const found = new Set(ids);
  const known = new Map(store.all<Found>('SELECT * FROM strays WHERE kind = ?', kind).map((each) => [each.id, each]));
  if (!found.size && !known.size) return [];
  const rows = [...found].map((id) => {
    const { found_at = now(), times = 0 } = known.get(id) ?? {};
    return { id, found_at, times: times + 1 };
  });
  store.write(() => {
    for (const id of known.keys())
      if (!found.has(id)) store.run('DELETE FROM strays WHERE kind = ? AND id = ?', kind, id);
    for (const { id, found_at, times } of rows)
      store.run('INSERT OR REPLACE INTO strays VALUES (?, ?, ?, ?)', kind, id, found_at, times);
  });
  return rows.filter(({ times }) => times > often);
}

/** `named` is the query for every file of this kind that has a name. What is still being uploaded gets one soon. */
export function dropStrays(service: Service, kind: string, named: string): void {
  const { store, files, now } = service;
  const used = new Set(
    store.all<{ id: string }>(`${named} UNION ALL SELECT id FROM uploads WHERE answer IS NULL`).map(({ id }) => id),
  );
  const strays = files.ids(kind).filter((id) => !used.has(id));
  for (const { id, found_at } of foundAgain(service, kind, strays))
    if (found_at < now() - longestWait) void files.drop(kind, id).catch(console.error);
}
