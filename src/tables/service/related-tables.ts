// The tables that a table's links, lookups and rollups reach, however many tables lie in between.

import type { Store } from '../../service/store.ts';
import type { TableSchema } from '../changes/catalog.ts';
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

function readTable(store: Store, board: string, id: string): Table | undefined {
  const stored = currentTable(store, board, id);
  if (!stored) return undefined;
  const { savedViews: _, ...table } = stored.table;
  return table;
}
