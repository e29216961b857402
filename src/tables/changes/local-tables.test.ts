/*
 * Hands stores to validateLocalTables and compares what it throws. Each case of the first test
 * lays one part over the same empty store, so that nothing else can cause the refusal.
 */
import { expect, test } from 'vitest';
import { exampleTable } from '../../../tests/example-table.ts';
import { validateLocalTables } from './local-tables.ts';

const empty = { version: 1, id: 'local-1', revision: 0, tables: [], receipts: [], trash: {} };

/**
 * Undefined means accepted, so that stores that pass and stores that fail fit into one list.
 */
function refusal(store: unknown): [number, string] | undefined {
  try {
    validateLocalTables(store);
    return undefined;
  } catch (error) {
    const { status, message } = error as Error & { status: number };
    return [status, message];
  }
}

test('a store is refused at its first fault', () => {
  const named = (id: string, name = 'T') => {
    const table = { id, name, columns: [{ id: 'n', name: 'N', type: 'text' }], rows: [] as unknown[] };
    return { revision: 0, table };
  };
  /** Padded to so many bytes of JSON, in letters of two bytes each. */
  const sized = (id: string, bytes: number) => {
    const { revision, table } = named(id);
    // Without padding the text is all one-byte letters, so its length is its size in bytes. A
    // limit that counted letters instead of bytes would let 1,900,001 pass, since é is one letter.
    const padding = bytes - JSON.stringify({ ...table, padding: '' }).length;
    return { revision, table: { ...table, padding: `${'é'.repeat(padding / 2)}${padding % 2 ? 'e' : ''}` } };
  };
  const unusable = [400, 'Invalid local table storage.'];
  const duplicate = [400, 'Invalid or duplicate local table.'];
  // Order shows here: 33 copies of one table are refused as unusable storage, not as duplicates.
  // Five tables of 1,700,000 bytes are each small enough, but come to 8,500,000 together.
  const cases = [
    [{}, undefined],
    [{ version: 2 }, unusable],
    [{ trash: [] }, unusable],
    [{ tables: Array(33).fill(named('a')) }, unusable],
    [{ tables: [named('a'), named('b')] }, undefined],
    [{ tables: [named('a'), named('a')] }, duplicate],
    [{ tables: [null] }, duplicate],
    [{ tables: [{ ...named('a'), revision: -1 }] }, duplicate],
    [{ receipts: [{ id: 'r1' }] }, [400, 'Invalid local table receipt.']],
    [{ tables: [sized('a', 1_900_000)] }, undefined],
    [{ tables: [sized('a', 1_900_001)] }, [413, 'This table is too large.']],
    [
      { tables: ['a', 'b', 'c', 'd', 'e'].map((id) => sized(id, 1_700_000)) },
      [413, 'Local tables exceed 8 MB. Split this board before adding more data.'],
    ],
  ] as const;
  for (const [part, expected] of cases) expect(refusal({ ...empty, ...part })).toEqual(expected);
});

test('a table of the store passes the same gate as any other, with one person to assign', () => {
  const tables = [{ revision: 0, table: exampleTable(2) }];
  // Just the start of the message counts, the place of the fault; an accepted store would give
  // undefined and fail as well.
  expect(refusal({ ...empty, tables })?.[1]).toMatch(/^Shots \/ person \/ record/);
});
