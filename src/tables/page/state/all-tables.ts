// Changes of all the board's tables at once, as one step that can be undone.

import { same } from '../../../model/shared.ts';
import type { StoredTable } from '../../changes/requests.ts';
import { copyTable, type Table } from '../../table.ts';
import { getWorkspace, isOpen, refresh } from './tables.ts';

/** Every table, one after the other, until `isFound` holds for one. */
export async function someTable(isFound: (table: StoredTable) => boolean): Promise<boolean> {
  const from = getWorkspace();
  await from.open();
  for (const { id } of from.catalog.tables) {
    const { table } = await from.load(id);
    if (table && isFound(table)) return true;
  }
  return false;
}

/** `transform` gets a copy, and answers it or another one. Fails if the tables can't be stored. */
export async function collectionChange(transform: (copy: StoredTable) => Table): Promise<void> {
  const from = getWorkspace();
  await from.open();
  // What waits can't hold up the board: this goes behind it.
  if (!from.status.pending) await from.refresh();
  const changed = new Map<string, Table>();
  for (const { id } of from.catalog.tables) {
    const { table } = await from.load(id);
    const next = table && transform(copyTable(table) as StoredTable);
    if (next && !same(next, table)) changed.set(id, next);
  }
  if (!changed.size) return;
  const { completion } = await from.commit(changed);
  if (!(await completion) && !from.status.pending) throw new Error(from.reason || 'Table links were not saved.');
  if (isOpen) await refresh();
}
