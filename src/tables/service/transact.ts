// Carries out what a member did to the tables of a board. To what he sends, the service adds what only it knows: who
// changed which record when, and the views that this member can't see.

import { noteEdit } from '../../cloud/service/boards.ts';
import { demandEditRoom } from '../../cloud/service/uploads.ts';
import { isList, isText } from '../../model/reading.ts';
import { Refusal } from '../../service/refusal.ts';
import { risen } from '../../service/store.ts';
import type { Service } from '../../service/subject.ts';
import { assertAllowed, assertValid } from '../changes/allowed.ts';
import { audited } from '../changes/audit.ts';
import { renamedViews, renamesBetween } from '../changes/meaning.ts';
import type { Catalog, StoredTable, Transaction } from '../changes/requests.ts';
import { assertCurrent, transacted } from '../changes/transaction.ts';
import { withCalculationCache } from '../formulas/calculation-scope.ts';
import { type Row, TABLE_BYTES, TABLE_LIMIT } from '../table.ts';
import { assertTableSize } from '../validation/sizes.ts';
import { mergeViews } from '../views/saved-views.ts';
import { tellAssigned } from './assigned-records.ts';
import { catalogOf, type Member, shownTo } from './catalog.ts';
import { findRemoved, findRemovedViews, keepRemoved } from './removed-records.ts';
import {
  currentTable,
  dropTable,
  keepList,
  keepPolicy,
  keepPosition,
  keepTable,
  type Stored,
  tableList,
} from './stored-tables.ts';

type Operation = Transaction['operations'][number] & { readonly stored: Stored | undefined };

/**
 * Within a transaction of the database: if it fails, everything stays as it was. `size` is that of the body, in bytes.
 */
export function transact(service: Service, member: Member, transaction: Transaction, size: number): void {
  const { store, now } = service;
  const { account, board, role } = member;
  if (role === 'viewer') throw new Refusal(403, 'This board is view only.');
  demandEditRoom(service, account.id, () => size);
  const list = tableList(store, board.id);
  assertCurrent(list, transaction);
  const sent = transaction.operations.map((each) => ({ ...each, stored: currentTable(store, board.id, each.tableId) }));
  assertTaken(sent, transaction.order, catalogOf(store, member, list));

  const operations = sent.map((each) => ({ ...each, table: each.table && completed(service, member, each) }));
  // What is added to a smaller request never comes to so much.
  if (size > TABLE_BYTES / 2)
    for (const { table, stored } of operations) if (table) assertTableSize(table, stored?.table);
  const next = transacted(list, { ...transaction, operations });
  if (next.tables.length > TABLE_LIMIT) throw new Refusal(400, `Use at most ${TABLE_LIMIT} tables.`);

  keepList(store, board.id, risen(list.revision, now()));
  const places = new Map(next.tables.map(({ table, revision }, position) => [table.id!, { revision, position }]));
  for (const { tableId, table, stored } of operations) {
    if (stored) keepRemoved(service, board.id, stored.table, table);
    if (table) keepTable(service, board.id, table, places.get(tableId)!);
    else dropTable(store, board.id, tableId);
    const policy = list.policies[tableId];
    const names = policy?.states && stored && table && renamesBetween(stored.table, table).get(policy.status);
    if (names)
      keepPolicy(store, board.id, tableId, {
        ...policy,
        states: policy.states!.map((name) => names.get(name) ?? name),
      });
  }
  for (const [id, { position }] of places) keepPosition(store, board.id, id, position);
  // One budget for the names of all records: everybody waits while they are worked out.
  withCalculationCache(() => {
    for (const { tableId, table, stored } of operations) {
      const old = new Map(stored?.table.rows.map((row) => [row.id, row]));
      const before = (row: Row) => old.get(row.id) ?? findRemoved(store, board.id, tableId, row.id);
      if (table) tellAssigned(service, { board: board.id, by: account.id, table, before });
    }
  });
  noteEdit(store, board.id, account.id, now());
}

function assertTaken(operations: readonly Operation[], order: Transaction['order'], catalog: Catalog): void {
  const changes = new Map<string, StoredTable | null>();
  const before = new Map<string, StoredTable | null>();
  for (const { tableId, table, stored } of operations) {
    const old = stored?.table ?? null;
    if (table) assertValid(table, old, catalog.members);
    if (table) assertReadable(table);
    changes.set(tableId, table);
    before.set(tableId, old && shownTo(catalog.me, old));
  }
  assertAllowed({ changes, before, order }, catalog);
}

const texts = ['targetTable', 'targetBoard', 'sourceTable', 'sourceLinkColumn', 'linkColumn', 'lookupColumn'] as const;

/** A field keeps what it had as another type. No rule of its present type asks for that, and yet everybody reads it. */
function assertReadable({ columns }: StoredTable): void {
  const isReadable = columns.every(
    (column) =>
      texts.every((name) => column[name] == null || isText(column[name])) &&
      (column.options == null || isList(column.options)),
  );
  if (!isReadable) throw new Refusal(400, 'The online service could not read this request.');
}

/** The table as it is stored. */
function completed(
  { store, now }: Service,
  { account, board }: Member,
  { tableId, table, stored }: Operation,
): StoredTable {
  const before = new Map(stored?.table.rows.map((row) => [row.id, row]));
  const change = { name: account.name, time: now() };
  const rows = table!.rows.map((row) =>
    audited(row, before.get(row.id) ?? findRemoved(store, board.id, tableId, row.id), change),
  );
  const renames = stored ? renamesBetween(stored.table, table!) : new Map();
  const views = stored ? stored.table.savedViews : findRemovedViews(store, board.id, tableId);
  const [old, next] = renames.size
    ? [renamedViews(views, renames), table!.savedViews && renamedViews(table!.savedViews, renames)]
    : [views, table!.savedViews];
  return { ...table!, rows, savedViews: mergeViews(old, next, account.id) };
}
