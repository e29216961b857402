// The tables of a local board, kept inside its scene so that they travel with the file. A store is replaced
// with every change and never edited in place.

import { isObject } from '../model/reading.ts';
import { TableValidationError } from './refusal.ts';
import { jsonBytes } from './sizes.ts';
import { TABLE_BYTES, TABLE_LIMIT, type Table, validId } from './table.ts';
import { validateTable } from './table-validation.ts';

export type LocalTables = {
  version: 1;
  id: string;
  /** Rises by one with every change. */
  revision: number;
  /** In board order. */
  tables: { table: Table & { id: string }; revision: number }[];
  /** The last changes applied, oldest first, so that none is applied twice. */
  receipts: { id: string; payload: string }[];
  /** The last revision of each deleted table: revisions never repeat. */
  trash: Record<string, number>;
};

/** The one member of a local board. */
export const localMember = { id: 'local-user', name: 'You (local)', role: 'owner' } as const;

const storeBytes = 8_000_000;
const receiptLimit = 64;

/** Stores that passed. Every request and every save asks again. */
const checked = new WeakSet<object>();

/** The store, or the first fault found in it. */
export function validateLocalTables(store: unknown): LocalTables {
  if (!isStore(store)) throw new TableValidationError(400, 'Invalid local table storage.');
  if (checked.has(store)) return store;
  const bytes = jsonBytes(store);
  if (bytes > storeBytes)
    throw new TableValidationError(413, 'Local tables exceed 8 MB. Split this board before adding more data.');
  const members = new Set<string>([localMember.id]);
  const taken = new Set<string>();
  for (const entry of store.tables) {
    const id = entry?.table?.id;
    if (!validId(id) || taken.has(id) || !isRevision(entry.revision))
      throw new TableValidationError(400, 'Invalid or duplicate local table.');
    taken.add(id);
    validateTable(entry.table, members);
    if (bytes > TABLE_BYTES && jsonBytes(entry.table) > TABLE_BYTES)
      throw new TableValidationError(413, 'This table is too large.');
  }
  for (const receipt of store.receipts)
    if (!validId(receipt?.id) || typeof receipt.payload !== 'string')
      throw new TableValidationError(400, 'Invalid local table receipt.');
  checked.add(store);
  return store;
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
