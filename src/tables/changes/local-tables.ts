// The tables of a local board, kept inside its scene so that they travel with the file. A store is replaced
// with every change and never edited in place.

import { isObject } from '../../model/reading.ts';
import { type Row, TABLE_BYTES, TABLE_LIMIT, validId } from '../table.ts';
import { TableValidationError } from '../validation/refusal.ts';
import { jsonBytes } from '../validation/sizes.ts';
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

/** Stores that passed. Every request and every save asks again. */
const checked = new WeakSet<object>();
/** Their tables, with their sizes in bytes: most of them are the same in the next store. */
const checkedTables = new WeakMap<object, number>();

/** The store, or the first fault found in it. */
export function validateLocalTables(store: unknown): LocalTables {
  if (!isStore(store)) throw new TableValidationError(400, 'Invalid local table storage.');
  if (checked.has(store)) return store;
  const sizes = store.tables.map((entry) => checkedTables.get(entry) ?? jsonBytes(asSent(entry) ?? null));
  const commas = Math.max(0, sizes.length - 1);
  if (sizes.reduce((sum, size) => sum + size, jsonBytes({ ...store, tables: [] }) + commas) > storeBytes)
    throw new TableValidationError(413, 'Local tables exceed 8 MB. Split this board before adding more data.');
  const members = new Set<string>([localMember.id]);
  const taken = new Set<string>();
  for (const [place, entry] of store.tables.entries()) {
    const id = entry?.table?.id;
    if (!validId(id) || taken.has(id) || !isRevision(entry.revision))
      throw new TableValidationError(400, 'Invalid or duplicate local table.');
    taken.add(id);
    if (checkedTables.has(entry)) continue;
    validateTable(entry.table, members);
    if (sizes[place]! > TABLE_BYTES && jsonBytes(asSent(entry).table) > TABLE_BYTES)
      throw new TableValidationError(413, 'This table is too large.');
    checkedTables.set(entry, sizes[place]!);
  }
  for (const receipt of store.receipts)
    if (!validId(receipt?.id) || typeof receipt.payload !== 'string')
      throw new TableValidationError(400, 'Invalid local table receipt.');
  checked.add(store);
  return store;
}

/** An entry without who changed which record when: nobody can make that shorter. */
function asSent(entry: LocalTables['tables'][number]): LocalTables['tables'][number] {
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
