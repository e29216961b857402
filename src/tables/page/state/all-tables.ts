// Changes of all the board's tables at once, as one step that can be undone.

import { same } from '../../../model/shared.ts';
import type { StoredTable } from '../../changes/requests.ts';
import { copyTable, type Table } from '../../table.ts';
import { getWorkspace, saveAll } from './tables.ts';
import type { TableWorkspace } from './workspace.ts';

/** All tables of a board, and through whom they are changed. */
type AllTables = { readonly from: TableWorkspace; readonly tables: readonly StoredTable[] };

/** With what others have done by now. What can't be stored must not hold up the board: then, what is known has to do. */
export async function allTables(): Promise<AllTables> {
  const from = getWorkspace();
  await from.open();
  if (!from.status.error) await from.refresh();
  const tables: StoredTable[] = [];
  for (const { id } of from.catalog.tables) {
    const { table } = await from.load(id);
    if (table) tables.push(table);
  }
  return { from, tables };
}

/**
 * `transform` gets a copy, and answers it or another one. Fails if the tables can't be stored. Whoever has looked at them
 * before says so.
 */
export async function collectionChange(transform: (copy: StoredTable) => Table, all?: AllTables): Promise<void> {
  const { from, tables } = all ?? (await allTables());
  const changed = tables.flatMap((table) => {
    const next = transform(copyTable(table) as StoredTable) as StoredTable;
    return same(next, table) ? [] : [next];
  });
  if (changed.length && !(await saveAll(from, changed)) && !from.status.pending)
    throw new Error(from.reason || 'Table links were not saved.');
}
