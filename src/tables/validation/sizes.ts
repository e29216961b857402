// The sizes that limits on tables count, in bytes of JSON text as UTF-8.

import type { Table } from '../table.ts';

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

/** The size of the request that saves the table. */
export function tableRequestBytes(table: Table, revision: number): number {
  let bytes = tableBytes.get(table);
  if (bytes === undefined) tableBytes.set(table, (bytes = jsonBytes(table)));
  return bytes + jsonBytes({ table: 0, revision, recordLinksVersion: 1 }) - 1;
}
