// Carries a transaction out on the tables of a board, the way every store of tables does: whole or not at all, and
// never over a version that its sender hasn't seen.

import { isList } from '../../model/reading.ts';
import { calculationIssues } from '../formulas/calculation-issues.ts';
import { copyTable, own, TABLE_LIMIT, validId } from '../table.ts';
import { TableValidationError } from '../validation/refusal.ts';
import type { StoredTable, Transaction } from './requests.ts';

export type KeptTables = {
  /** Rises by one with every transaction. */
  revision: number;
  /** In board order. */
  tables: { table: StoredTable; revision: number }[];
  /** The last revision of each deleted table: revisions never repeat. */
  trash: Record<string, number>;
};

/** What can be said of a transaction before anything is looked up. */
export function isTransaction(value: Transaction | undefined): value is Transaction {
  return validId(value?.operationId) && isList(value?.operations, TABLE_LIMIT);
}

/** The tables afterwards; those given stay as they are. */
export function transacted(kept: KeptTables, { catalogRevision, operations, order }: Transaction): KeptTables {
  if (catalogRevision !== kept.revision) refuse(409, 'Local tables changed. Retry to reconcile your draft.');
  const tables = new Map(kept.tables.map((entry) => [entry.table.id, entry]));
  const trash = { ...kept.trash };
  const named = new Set<string>();
  for (const { tableId, revision, table } of operations) {
    if (!validId(tableId) || named.has(tableId)) refuse(400, 'Choose each local table only once.');
    named.add(tableId);
    const stored = tables.get(tableId);
    if (revision !== (stored?.revision ?? -1)) refuse(409, 'This table changed. Retry to reconcile your draft.');
    if (!table) {
      if (stored) trash[tableId] = stored.revision;
      tables.delete(tableId);
      continue;
    }
    if (table.id !== tableId) refuse(400, 'The table identity does not match its target.');
    const last = stored?.revision ?? own(trash, tableId) ?? -1;
    tables.set(tableId, { table: copyTable(table) as StoredTable, revision: last + 1 });
  }
  const ordered = order ? arranged(tables, order) : [...tables.values()];
  const circle = calculationIssues(ordered.map(({ table }) => table)).find((issue) => 'path' in issue);
  if (circle) refuse(400, circle.message);
  return { revision: kept.revision + 1, tables: ordered, trash };
}

function arranged(tables: ReadonlyMap<string, KeptTables['tables'][number]>, order: readonly string[]) {
  const found = new Set(isList(order) ? order : []);
  const entries = [...found].flatMap((id) => tables.get(id) ?? []);
  if (order.length !== tables.size || entries.length !== tables.size)
    refuse(400, 'Choose the complete local table order.');
  return entries;
}

function refuse(status: number, message: string): never {
  throw new TableValidationError(status, message);
}
