// The tables that a table's links, lookups and rollups reach, however many tables lie in between.

import type { Store } from '../../service/store.ts';
import type { TableSchema } from '../changes/catalog.ts';
import { attachRelations } from '../formulas/relations.ts';
import type { Table } from '../table.ts';
import { currentTable } from './stored-tables.ts';

/**
 * By id, without their views. Those of other boards are there as far as `shared` knows them, as "<board id>:<table id>".
 */
export function relatedTables(
  store: Store,
  board: string,
  table: TableSchema,
  shared: (board: string, table: string) => Table | undefined = () => undefined,
): Record<string, Table> {
  const found = new Map<string, Table>();
  const follow = ({ columns }: TableSchema) => {
    for (const { targetBoard, targetTable, sourceTable } of columns) {
      const id = targetTable ?? sourceTable;
      const key = targetBoard ? `${targetBoard}:${id}` : id;
      if (!id || !key || key === table.id || found.has(key)) continue;
      const reached = targetBoard ? shared(targetBoard, id) : readTable(store, board, id);
      if (!reached) continue;
      found.set(key, reached);
      if (!targetBoard) follow(reached);
    }
  };
  follow(table);
  return Object.fromEntries(found);
}

/** The table with all that its calculated fields and the names of its records are made of. */
export const readable = <Read extends TableSchema & Table>(store: Store, board: string, table: Read): Read => {
  attachRelations(table, relatedTables(store, board, table), undefined, { person: (id) => accountName(store, id) });
  return table;
};

export const accountName = (store: Store, id: string): string | undefined =>
  store.get<{ name: string }>('SELECT name FROM accounts WHERE id = ?', id)?.name;

function readTable(store: Store, board: string, id: string): Table | undefined {
  const stored = currentTable(store, board, id);
  if (!stored) return undefined;
  const { savedViews: _, ...table } = stored.table;
  return table;
}
