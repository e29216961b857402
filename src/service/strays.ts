// Files that the database doesn't name: replaced ones, and all that came after it when an older copy has been restored.
// They wait, so that nothing is lost while somebody puts things in order.

import type { Migrations } from './store.ts';
import type { Service } from './subject.ts';

const longestWait = 7 * 24 * 60 * 60 * 1000;

export const strayTables: Migrations = [
  `CREATE TABLE strays (
     kind TEXT NOT NULL, id TEXT NOT NULL, found_at INTEGER NOT NULL, PRIMARY KEY (kind, id)
   ) WITHOUT ROWID;`,
];

/** `named` is the query for every file of this kind that has a name. What is still being uploaded gets one soon. */
export function dropStrays({ store, files, now }: Service, kind: string, named: string): void {
  const used = new Set(
    store.all<{ id: string }>(`${named} UNION ALL SELECT id FROM uploads WHERE answer IS NULL`).map(({ id }) => id),
  );
  const strays = new Set(files.ids(kind).filter((id) => !used.has(id)));
  const known = store.all<{ id: string; found_at: number }>('SELECT id, found_at FROM strays WHERE kind = ?', kind);
  for (const { id, found_at } of known)
    if (strays.has(id) && found_at < now() - longestWait) void files.drop(kind, id).catch(console.error);

  const before = new Set(known.map(({ id }) => id));
  const found = [...strays].filter((id) => !before.has(id));
  const settled = known.filter(({ id }) => !strays.has(id));
  if (!found.length && !settled.length) return;
  store.write(() => {
    for (const id of found) store.run('INSERT INTO strays VALUES (?, ?, ?)', kind, id, now());
    for (const { id } of settled) store.run('DELETE FROM strays WHERE kind = ? AND id = ?', kind, id);
  });
}
