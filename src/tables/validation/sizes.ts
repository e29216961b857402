// The sizes that limits on tables count, in bytes of JSON text as UTF-8.

import { TABLE_BYTES, type Table } from '../table.ts';
import { TableValidationError } from './refusal.ts';

/** The largest transaction that the online service takes. */
export const transactionBytes = 8_000_000;

/** The largest picture in a table. */
export const imageBytes = 10 * 1024 * 1024;

const utf8 = new TextEncoder();

export function jsonBytes(value: unknown): number {
  const text = JSON.stringify(value);
  let bytes = text.length;
  // Most of it is as long as it looks, and turning a megabyte into bytes only to count them takes its time.
  for (const [run] of text.matchAll(/[^\0-\x7f]+/g)) bytes += utf8.encode(run).length - run.length;
  return bytes;
}

/** A table is replaced at every change, and the grid asks for its size at every paint. */
const tableBytes = new WeakMap<Table, number>();

/** Of a table that nobody changes any more. */
export function bytesOf(table: Table): number {
  let bytes = tableBytes.get(table);
  if (bytes === undefined) tableBytes.set(table, (bytes = jsonBytes(table)));
  return bytes;
}

/** The size of the request that saves the table. */
export const tableRequestBytes = (table: Table, revision: number): number =>
  bytesOf(table) + jsonBytes({ table: 0, revision, recordLinksVersion: 1 }) - 1;

/** Refuses a table that is larger, as it is to be stored, than there is room for. One that was so before may stay so. */
export function assertTableSize(table: Table, before: Table | null | undefined): void {
  const size = bytesOf(table);
  if (size > TABLE_BYTES && !(before && size <= bytesOf(before)))
    throw new TableValidationError(413, 'This table is too large.');
}
