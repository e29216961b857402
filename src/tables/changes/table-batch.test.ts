/*
 * Feeds requests for new tables to `compileTableBatch` and checks what comes out: the tables, the
 * ids behind their keys, the record count, or the one sentence of a refusal. Requests are plain
 * objects built by `table`, and `compile` adds the surroundings: one existing table, one member
 * and ids that can be foretold from their labels. The last test stands apart: it compares a table
 * as handed in with its stored form through `canonicalTable`.
 */
import { expect, test } from 'vitest';
import { exampleTable, tableOf } from '../../../tests/example-table.ts';
import { exampleBatch } from '../../assistant/capabilities.ts';
import { validateTable } from '../validation/table-validation.ts';
import { canonicalTable } from './canonical-table.ts';
import { compileTableBatch } from './table-batch.ts';

/**
 * The whole catalog of these batches. The tests count on its id `crew`, on a first record with the
 * id `r1`, and on a name that ` Crew` clashes with once it is trimmed and lower-cased.
 */
const existing = tableOf('crew', { Name: 'text', Pay: 'number' }, ['Ana', 5]);
const members = [{ id: 'ana', name: 'Ana' }];

/** Ids are the labels that they were asked for with, as far as ids may look like them. */
const compile = (...tables: object[]) =>
  compileTableBatch({ tables }, [existing], members, (label) => label.replaceAll(/[^a-z\d]/gi, '-'));

/**
 * The key serves as the name too, unless `more`, which is spread last, brings another one.
 */
const table = (key: string, columns: object[] = [], rows: object[] = [], more: object = {}) => ({
  ...{ key, name: key, columns, rows },
  ...more,
});

test('new tables are linked whatever order they are declared in', () => {
  const link = { key: 'client', name: 'Client', type: 'record', config: { targetTable: '@clients', multiple: false } };
  const city = {
    key: 'city',
    name: 'City',
    type: 'lookup',
    config: { linkColumn: '@orders.client', lookupColumn: '@clients.city' },
  };
  // `Name` is not among the columns, since the primary field exists anyway. One value is keyed by
  // display name and the other by full alias; both must find their field.
  const orders = table(
    'orders',
    [link, city],
    [{ key: 'o1', values: { Name: 'Spot', '@orders.client': '@clients.c1' } }],
  );
  // `title` declares the primary field, so it adds no column and its key becomes a second alias of
  // `name`. The record uses local keys for its values.
  const clients = table(
    'clients',
    [
      { key: 'title', name: 'Name', type: 'text' },
      { key: 'city', name: 'City', type: 'text' },
      {
        key: 'sum',
        name: 'Orders',
        type: 'rollup',
        config: { sourceTable: '@orders', sourceLinkColumn: '@orders.client', aggregate: 'count' },
      },
    ],
    [{ key: 'c1', values: { title: 'Harbour', city: 'Halifax' } }],
  );
  const { changes, aliases, recordCount } = compile(orders, clients);
  // The link was given as a single alias, yet its cell holds a list of one id. UTC is the
  // fallback, as neither the table nor the batch names a zone.
  expect(changes['table--orders']).toMatchObject({
    id: 'table--orders',
    timeZone: 'UTC',
    columns: [
      { id: 'name' },
      { id: 'column--orders-client', targetTable: 'table--clients' },
      { linkColumn: 'column--orders-client', lookupColumn: 'column--clients-city' },
    ],
    rows: [{ id: 'record--orders-o1', values: { name: 'Spot', 'column--orders-client': ['record--clients-c1'] } }],
  });
  expect(changes['table--clients']!.rows).toEqual([
    { id: 'record--clients-c1', values: { name: 'Harbour', 'column--clients-city': 'Halifax' } },
  ]);
  expect(aliases).toEqual({
    tables: { '@orders': 'table--orders', '@clients': 'table--clients' },
    columns: {
      '@orders.name': 'name',
      '@orders.client': 'column--orders-client',
      '@orders.city': 'column--orders-city',
      '@clients.name': 'name',
      '@clients.title': 'name',
      '@clients.city': 'column--clients-city',
      '@clients.sum': 'column--clients-sum',
    },
    records: { '@orders.o1': 'record--orders-o1', '@clients.c1': 'record--clients-c1' },
  });
  expect(recordCount).toBe(2);
});

test('records may link to those of existing tables', () => {
  // Without an `@`, `crew` and `r1` are taken for ids. No record of the batch is called `r1`, so
  // it has to be found in the rows of the catalog table.
  const column = { key: 'who', name: 'Who', type: 'record', config: { targetTable: 'crew' } };
  const { changes } = compile(table('shifts', [column], [{ key: 's', values: { Who: ['r1'] } }]));
  expect(changes['table--shifts']!.rows[0]!.values).toEqual({ 'column--shifts-who': ['r1'] });
});

test('the example that models are given can be created', () => {
  expect(compile(...exampleBatch.batch.tables).recordCount).toBe(2);
});

// The first fault found ends the work, so a request must pass the checks that come before the one
// it is about. Forty empty columns, for example, are refused for their number before any of them
// is read.
test('a batch with a fault is refused in one sentence', () => {
  const text = (key: string, name: string, more = {}) => ({ key, name, type: 'text', ...more });
  // Without a target table the field links to its own table, so `record({})` is valid by itself.
  const record = (config: object) => ({ key: 'link', name: 'Link', type: 'record', config });
  const envelope = 'Batch needs 1–8 new tables and at most 250 KB.';
  const sizes = 'Batch supports 39 additional columns per table and 1,000 records total.';
  const keys = 'Use unique local keys of 1–48 letters, numbers, underscores or hyphens.';
  const row = (values: unknown) => [{ key: 'r', values }];
  // Each request stands beside its complete sentence. Two tables of 600 records would pass one by
  // one, but their sum of 1,200 exceeds 1,000.
  const cases: [object[], string][] = [
    [[], envelope],
    [Array(9).fill(table('a')), envelope],
    [[table('a', [], row({ Name: 'x'.repeat(250_000) }))], envelope],
    [[table('a', Array(40).fill({}))], sizes],
    [[table('a', [], Array(600).fill({})), table('b', [], Array(600).fill({}))], sizes],
    [[table('a b')], keys],
    [[table('a'), table('a')], 'Duplicate table key: a'],
    [
      [table('a', [], [], { name: ' Crew' })],
      'Table already exists or has no name:  Crew. Inspect and use its stable ID instead of creating a duplicate.',
    ],
    [[table('a', [], [], { name: 'x'.repeat(101) })], 'Choose a table name of 1–100 characters.'],
    [
      [table('a', [text('x', 'Cost'), text('y', 'cost')])],
      'a / columns.name: Give each field one unique name; declare the primary Name field at most once.',
    ],
    [[table('a', [text('x', 'X'), text('x', 'Y')])], 'Duplicate column key: @a.x'],
    [
      [table('a', [text('name', 'Title')])],
      'Duplicate column key: @a.name; name is reserved for the primary Name field.',
    ],
    [
      [table('a', [text('x', 'Name', { type: 'number' })])],
      'a / Name: Primary Name text is automatic; omit it or declare plain text without settings.',
    ],
    [[table('a', [], [...row({}), ...row({})])], 'Duplicate record key: @a.r'],
    [
      [table('a', [record({ targetBoard: 'b' })])],
      'Batch creation supports same-board links only. Configure explicit cross-board grants separately.',
    ],
    [[table('a', [record({ targetTable: '@b' })])], 'Unknown table alias: @b'],
    [[table('a', [record({ targetTable: 'b' })])], 'a / Link: target table is unavailable.'],
    [[table('a', [], row([]))], 'Each record needs values keyed by exact column names.'],
    [
      [table('a', [text('x', 'X')], row({ Y: 1 }))],
      'a / r.values.Y: Choose an editable batch column: Y. Accepted display names: Name, X. Local column keys and @table.columnKey also work when unambiguous.',
    ],
    // The primary field has the same id everywhere.
    [
      [table('a', [], row({ '@b.name': 1 })), table('b')],
      'a / r.values.@b.name: Choose an editable batch column: @b.name. Accepted display names: Name. Local column keys and @table.columnKey also work when unambiguous.',
    ],
    [[table('a', [text('x', 'X')], row({ x: 1, X: 2 }))], 'a / r: Duplicate values for X'],
    [[table('a', [record({})], row({ Link: '@a.s' }))], 'Unknown record alias: @a.s'],
    [
      [table('a', [record({})], row({ Link: ['@b.r'] })), table('b', [], row({}))],
      'a / Link: referenced record is unavailable.',
    ],
    [
      [table('a', [text('x', 'X'), { key: 'n', name: 'N', type: 'count', config: { linkColumn: '@a.x' } }])],
      'a / N: choose a record-link field.',
    ],
    [
      [
        table('a', [
          record({}),
          { key: 'n', name: 'N', type: 'lookup', config: { linkColumn: '@a.link', lookupColumn: 'gone' } },
        ]),
      ],
      'a / N: source field is unavailable.',
    ],
    [
      [
        table('a', [
          {
            key: 'n',
            name: 'N',
            type: 'rollup',
            config: { sourceTable: 'crew', sourceLinkColumn: 'Pay', aggregate: 'count' },
          },
        ]),
      ],
      'a / N: choose a reverse record-link field.',
    ],
    [
      [table('a', [{ key: 'f', name: 'F', type: 'formula', config: { formula: '{F} + 1' } }])],
      'Circular calculation: a / F → a / F. Change one of these field references.',
    ],
    [
      [table('a', [text('x', 'X')], [], { timeZone: 'Mars' })],
      'a.timeZone: Choose an IANA timezone, for example America/Toronto or UTC.',
    ],
  ];
  // The sentence also labels the case when it fails. Comparing `message` as a property demands the
  // full text, whereas a plain string given to `toThrow` would accept a part of it.
  for (const [tables, sentence] of cases)
    expect(() => compile(...tables), sentence).toThrow(expect.objectContaining({ message: sentence }));
});

test('a table is the same after storage has filled it in', () => {
  const table = exampleTable(2);
  // The validated table, with its id and an empty list of views, plays the stored one.
  const stored = { ...validateTable(table, new Set(['ana', 'ben'])), id: table.id!, savedViews: [] };
  // Rows are copied before they are stamped, so the stamps cannot reach the table that this one is
  // compared with.
  stored.rows = stored.rows.map((row) => ({ ...row, audit: { created: 5 } }));
  for (const column of table.columns) {
    if (column.type === 'multi') delete column.colors;
    if (column.type === 'number') delete column.separator;
  }
  expect(canonicalTable(stored)).toBe(canonicalTable(table));
  // A canonical form that left out too much would pass the line above, so a real difference must
  // still show.
  expect(canonicalTable({ ...table, name: 'Other' })).not.toBe(canonicalTable(table));
});
