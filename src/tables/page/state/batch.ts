// Several linked tables at once, as the assistant asks for them. What storage made of them is read back, so that it
// reports nothing that isn't there.

import { fields, isText } from '../../../model/reading.ts';
import { isSameTable } from '../../changes/canonical-table.ts';
import { assertBatchEnvelope, compileTableBatch, type TableBatch } from '../../changes/table-batch.ts';
import type { Column, Table } from '../../table.ts';
import type { BoardTables } from './board-tables.ts';
import type { SaveQueue } from './save-queue.ts';

export type BatchReceipt = {
  verified: true;
  atomic: true;
  recordCount: number;
  tables: { id: string; name: string; recordCount: number; columnCount: number; columns: readonly Column[] }[];
  aliases: TableBatch['aliases'];
  omittedRecordAliases: number;
  instruction: string;
};

/**
 * The queue is looked at twice: it has to be idle before `save`, and when `save` answers `false`,
 * its `error` or `refusal` is what the caller gets to see.
 */
export type BatchHost = {
  readonly tables: BoardTables;
  readonly queue: SaveQueue;
  /** Answers whether the tables were stored. */
  save(batch: TableBatch): Promise<boolean>;
};

export async function createTableBatch({ tables, queue, save }: BatchHost, request: unknown): Promise<BatchReceipt> {
  const { access, members } = tables.catalog;
  if (access === 'viewer' || access === 'assigned')
    throw Object.assign(new Error('Creating tables requires Editor or owner access.'), {
      status: 403,
      code: 'PERMISSION',
    });
  if (!queue.isIdle)
    throw new Error(
      'Resolve the retained table draft before creating a batch. Retry uncertain saves; do not recreate records.',
    );
  // Has to come before `existingTables`, which takes `tables` and each `columns` for lists without
  // checking.
  assertBatchEnvelope(request);
  const known = new Map<string, (typeof tables.catalog.tables)[number] | Table>();
  for (const entry of tables.catalog.tables) known.set(entry.id, entry);
  for (const id of existingTables(request.tables)) {
    if (!known.has(id)) throw new Error(`Referenced table is unavailable: ${id}`);
    // A linked table takes the place of its list entry, read anew with its records, so the batch
    // is compiled against what storage has now. The others stay as the list has them.
    known.set(id, (await tables.read(id, true)).table);
  }
  const batch = compileTableBatch(request, [...known.values()], members, () => crypto.randomUUID());
  if (!(await save(batch)))
    throw (
      queue.error ??
      queue.refusal ??
      new Error('Batch was not saved. Resolve the retained draft; do not recreate its records.')
    );
  const stored: Table[] = [];
  // From here on the batch is stored, and a throw undoes nothing. Each table is read with `true`,
  // since a remembered state would say nothing about storage.
  for (const [id, table] of Object.entries(batch.changes)) {
    const state = await tables.read(id, true);
    if (!isSameTable(state.table, table))
      throw new Error('Batch storage verification differs. Inspect the saved tables before retrying.');
    stored.push(state.table);
  }
  return receiptOf(batch, stored);
}

/** Those that fields of the new tables link to. Keys of the batch itself begin with "@". */
function existingTables(requested: readonly unknown[]): Set<string> {
  const configs = requested.flatMap((table) =>
    (fields(table)['columns'] as unknown[]).map((column) => fields(fields(column)['config'])),
  );
  const named = configs.flatMap(({ targetTable, sourceTable }) => [targetTable, sourceTable]);
  return new Set(named.filter((id): id is string => isText(id) && id !== '' && !id.startsWith('@')));
}

/**
 * Shortens lists but not counts. With 50 records, `recordCount` stays 50, 20 aliases are listed
 * and `omittedRecordAliases` is 30; with 12 it is 0. A table of 25 fields lists 20 and still says
 * 25 in `columnCount`.
 */
function receiptOf({ aliases, recordCount }: TableBatch, stored: readonly Table[]): BatchReceipt {
  const first = (record: Readonly<Record<string, string>>, count: number) =>
    Object.fromEntries(Object.entries(record).slice(0, count));
  return {
    verified: true,
    atomic: true,
    recordCount,
    tables: stored.map(({ id, name, rows, columns }) => {
      return { id: id!, name, recordCount: rows.length, columnCount: columns.length, columns: columns.slice(0, 20) };
    }),
    aliases: { tables: aliases.tables, columns: first(aliases.columns, 80), records: first(aliases.records, 20) },
    omittedRecordAliases: Math.max(0, recordCount - 20),
    instruction:
      'Storage read-back matched the complete batch. Query only additional IDs or calculated values you still need.',
  };
}
