// Carries a transaction out on the tables of a board, the way every store of tables does: whole or not at all, and
// never over a version that its sender hasn't seen.

import { isList } from '../../model/reading.ts';
import { calculationIssues } from '../formulas/calculation-issues.ts';
import { copyTable, own, TABLE_LIMIT, validId } from '../table.ts';
import { TableValidationError } from '../validation/refusal.ts';
import type { TableSchema } from './catalog.ts';
import type { StoredTable, Transaction } from './requests.ts';

/** Of tables that stay as they are, their fields are enough. */
export type KeptTables<Kept extends TableSchema = StoredTable> = {
  /** Rises by one with every transaction. */
  revision: number;
  /** In board order. */
  tables: { table: Kept; revision: number }[];
  /** The last revision of each deleted table: revisions never repeat. */
  trash: Record<string, number>;
};

/** What can be said of a transaction before anything is looked up. */
export function isTransaction(value: Transaction | undefined): value is Transaction {
  return validId(value?.operationId) && isList(value?.operations, TABLE_LIMIT);
}

/** Refuses a transaction that was made over other tables than these. */
export function assertCurrent(
  { revision, tables }: KeptTables<TableSchema>,
  { catalogRevision, operations }: Transaction,
  isLocal = false,
): void {
  if (catalogRevision !== revision)
    refuse(409, `${isLocal ? 'Local tables' : 'The tables of this board'} changed. Retry to reconcile your draft.`);
  const revisions = new Map(tables.map((entry) => [entry.table.id, entry.revision]));
  const named = new Set<string>();
  for (const { tableId, revision, table } of operations) {
    if (!validId(tableId) || named.has(tableId)) refuse(400, `Choose each ${isLocal ? 'local ' : ''}table only once.`);
    named.add(tableId);
    if (revision !== (revisions.get(tableId) ?? -1)) refuse(409, 'This table changed. Retry to reconcile your draft.');
    if (table && table.id !== tableId) refuse(400, 'The table identity does not match its target.');
  }
}

/** The tables afterwards; those given stay as they are. */
export function transacted<Kept extends TableSchema>(
  kept: KeptTables<Kept>,
  transaction: Transaction,
  isLocal = false,
): KeptTables<Kept | StoredTable> {
  assertCurrent(kept, transaction, isLocal);
  const { operations, order } = transaction;
  const tables = new Map<string, { table: Kept | StoredTable; revision: number }>(
    kept.tables.map((entry) => [entry.table.id!, entry]),
  );
  const trash = { ...kept.trash };
  for (const { tableId, table } of operations) {
    const stored = tables.get(tableId);
    if (table) {
      const last = stored?.revision ?? own(trash, tableId) ?? -1;
      tables.set(tableId, { table: copyTable(table) as StoredTable, revision: last + 1 });
    } else {
      if (stored) trash[tableId] = stored.revision;
      tables.delete(tableId);
    }
  }
  const ordered = order ? arranged(tables, order) : [...tables.values()];
  if (!ordered) refuse(400, `Choose the complete ${isLocal ? 'local ' : ''}table order.`);
  const circle = calculationIssues(ordered.map(({ table }) => table)).find((issue) => 'path' in issue);
  if (circle) refuse(400, circle.message);
  return { revision: kept.revision + 1, tables: ordered, trash };
}

/** Nothing if the order doesn't name each of them once. */
function arranged<Entry>(tables: ReadonlyMap<string, Entry>, order: readonly string[]): Entry[] | undefined {
  const found = new Set(isList(order) ? order : []);
  const entries = [...found].flatMap((id) => tables.get(id) ?? []);
  return order.length === tables.size && entries.length === tables.size ? entries : undefined;
}

export function refuse(status: number, message: string): never {
  throw new TableValidationError(status, message);
}
