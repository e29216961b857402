// The tables of a local board, kept inside its scene so that they travel with the file. A store is replaced
// with every change and never edited in place.

import { isObject } from '../../model/reading.ts';
import { type Row, TABLE_BYTES, TABLE_LIMIT, validId } from '../table.ts';
import { TableValidationError } from '../validation/refusal.ts';
import { assertTableSize, bytesOf, jsonBytes } from '../validation/sizes.ts';
import { validateTable } from '../validation/table-validation.ts';
import { withoutAudit } from './canonical-table.ts';
import type { KeptTables } from './transaction.ts';

export type LocalTables = KeptTables & {
  version: 1;
  id: string;
  /** The last changes applied, oldest first, so that none is applied twice. */
  receipts: { id: string; payload: string }[];
};

/** The one member of a local board. */
export const localMember = { id: 'local-user', name: 'You (local)', role: 'owner' } as const;

/** What a board holds of tables at most. */
export const storeBytes = 8_000_000;
export const receiptLimit = 64;

/** Stores that passed, and their tables. Every request and every save asks again. */
const checked = new WeakSet<object>();

type Entry = LocalTables['tables'][number];

/** The store, or the first fault found in it. */
export function validateLocalTables(store: unknown): LocalTables {
  if (!isStore(store)) throw new TableValidationError(400, 'Invalid local table storage.');
  if (checked.has(store)) return store;
  if (isLarge(store, storeSize, storeBytes)) throw fullStore();
  const members = new Set<string>([localMember.id]);
  const taken = new Set<string>();
  for (const entry of store.tables) {
    const id = entry?.table?.id;
    if (!validId(id) || taken.has(id) || !isRevision(entry.revision))
      throw new TableValidationError(400, 'Invalid or duplicate local table.');
    taken.add(id);
    if (checked.has(entry)) continue;
    validateTable(entry.table, members);
    if (isLarge({ ...store, tables: [entry] }, ({ tables }) => bytesOf(tables[0]!.table), TABLE_BYTES))
      throw new TableValidationError(413, 'This table is too large.');
    checked.add(entry);
  }
  for (const receipt of store.receipts)
    if (!validId(receipt?.id) || typeof receipt.payload !== 'string')
      throw new TableValidationError(400, 'Invalid local table receipt.');
  checked.add(store);
  return store;
}

/** Refuses what makes a board larger than it may be. */
export function assertStoreSize(next: LocalTables, before: LocalTables): void {
  const known = new Map(before.tables.map(({ table }) => [table.id, table]));
  for (const { table } of next.tables) assertTableSize(table, known.get(table.id));
  if (storeSize(next) > Math.max(storeBytes, storeSize(before))) throw fullStore();
}

const fullStore = (): Error =>
  new TableValidationError(413, 'Local tables exceed 8 MB. Split this board before adding more data.');

/** In bytes. */
const storeSize = (store: LocalTables): number =>
  store.tables.reduce(
    (sum, entry) => sum + (isObject(entry?.table) ? bytesOf(entry.table) - 1 : 0),
    jsonBytes({
      ...store,
      tables: store.tables.map((entry) => (isObject(entry?.table) ? { ...entry, table: 0 } : entry)),
    }),
  );

/** Earlier versions didn't count who changed which record when. Boards that they have filled still open. */
function isLarge(store: LocalTables, size: (store: LocalTables) => number, most: number): boolean {
  return size(store) > most && size({ ...store, tables: store.tables.map(asSent) }) > most;
}

function asSent(entry: Entry): Entry {
  const rows: unknown = entry?.table?.rows;
  if (!Array.isArray(rows)) return entry;
  return {
    ...entry,
    table: { ...entry.table, rows: rows.map((row) => (isObject(row) ? withoutAudit(row as Row) : row)) },
  };
}

/** The outline of a store. What its lists hold is still unread. */
function isStore(value: unknown): value is LocalTables {
  if (!isObject(value)) return false;
  const { version, id, revision, tables, receipts, trash } = value;
  return (
    version === 1 &&
    validId(id) &&
    isRevision(revision) &&
    Array.isArray(tables) &&
    tables.length <= TABLE_LIMIT &&
    Array.isArray(receipts) &&
    receipts.length <= receiptLimit &&
    isObject(trash)
  );
}

function isRevision(value: unknown): boolean {
  return Number.isSafeInteger(value) && Number(value) >= 0;
}
