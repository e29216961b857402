// What the tables of a board are to each other: circles, lost links, and fields that others still read.

import { expect, test } from 'vitest';
import { outcome, tableOf } from '../../tests/example-table.ts';
import { blankTable, tableCatalog } from './changes/catalog.ts';
import { calculationIssues } from './formulas/calculation-issues.ts';
import { assertColumnRemoval, deleteColumns, resolveColumnTargets } from './formulas/column-delete.ts';
import { clearDeletedLinks, deletionImpact, incomingTables } from './formulas/deletion-impact.ts';
import type { Table } from './table.ts';

const toShots = { type: 'record', targetTable: 'Shots' } as const;
/**
 * A link without a target table points to its own table: A links to r2, and B to r1 and to itself.
 */
const shots = tableOf(
  'Shots',
  { Name: 'text', Cost: 'number', Total: '={Cost} * 2', Next: { type: 'record' } },
  ['A', 1, '', ['r2']],
  ['B', 2, '', ['r1', 'r2']],
);
/**
 * Reads Shots in both directions. Costs and Count follow Crew's own link, while Back goes by the
 * field Next in Shots and so needs no link in Crew.
 */
const crew = tableOf(
  'Crew',
  {
    Name: 'text',
    Shots: toShots,
    Costs: { type: 'lookup', linkColumn: 'Shots', lookupColumn: 'Cost' },
    Count: { type: 'count', linkColumn: 'Shots' },
    Back: { type: 'rollup', sourceTable: 'Shots', sourceLinkColumn: 'Next', lookupColumn: 'Cost', aggregate: 'sum' },
  },
  ['Ana', ['r1', 'r2']],
);
const catalog = [shots, crew];

test('a new table has a name field and nothing else', () => {
  // The spaces around the name are gone in the result.
  const table = blankTable('t-1', ' Plan ', 'Asia/Tokyo');
  expect(table).toMatchObject({ name: 'Plan', columns: [{ id: 'name', name: 'Name', type: 'text' }], rows: [] });
  expect(tableCatalog(table, 3, 1)).toMatchObject({ revision: 3, position: 1, recordCount: 0, timeZone: 'Asia/Tokyo' });
  // One character too many, nothing left after trimming, and an id with an underscore: all three
  // are refused with the same sentence.
  for (const [id, name] of [
    ['t-1', 'x'.repeat(101)],
    ['t-1', ' '],
    ['t_1', 'Plan'],
  ] as const)
    expect(outcome(() => blankTable(id, name))).toBe('Choose a table name of 1–100 characters.');
});

test('formulas that name no field are found, and calculations that run in a circle', () => {
  const messages = (...tables: Table[]) => calculationIssues(tables).map(({ message }) => message);
  expect(messages(shots, crew)).toEqual([]);
  // As long as B can't be read as a formula, neither the unknown field C nor the circle is
  // reported.
  expect(messages(tableOf('T', { Name: 'text', A: '={B}', B: '={A} & {C} & (' }))).toEqual([
    'T / B.formula: Use {Field}, numbers, text or a supported function.',
  ]);
  // Without the stray bracket both come up, and the unknown field doesn't hide the circle.
  expect(messages(tableOf('T', { Name: 'text', A: '={B}', B: '={A} & {C}' }))).toEqual([
    'T / B.formula: Unknown or ambiguous field {C}. Available: Name, A, B. Range values use DURATION({When}, "hours"), not {When.start}.',
    'Circular calculation: T / A → T / B → T / A. Change one of these field references.',
  ]);
  // A circle through two tables: One sums up the field Sum of Two, which looks up the Sum of One.
  const sum = {
    type: 'rollup',
    sourceTable: 'Two',
    sourceLinkColumn: 'One',
    lookupColumn: 'Sum',
    aggregate: 'sum',
  } as const;
  const back = { type: 'lookup', linkColumn: 'One', lookupColumn: 'Sum' } as const;
  const one = tableOf('One', { Name: 'text', Sum: sum });
  const two = tableOf('Two', { Name: 'text', One: { type: 'record', targetTable: 'One' }, Sum: back });
  // The path ends with the field it began with, so that the circle can be followed all round.
  expect(calculationIssues([one, two])).toEqual([
    {
      message: 'Circular calculation: One / Sum → Two / Sum → One / Sum. Change one of these field references.',
      path: ['One:Sum', 'Two:Sum', 'One:Sum'],
    },
  ]);
});

test('deleting tells what it does to the other tables', () => {
  expect(incomingTables(catalog, 'Shots')).toEqual(['Crew']);
  const effect = (table: string, field: string, kind: string) => ({ tableId: table, table, field, kind });
  // Counts the links that are lost, not the records that hold them: Crew has one record, but its
  // two links give 2.
  const links = (records: number) => ({ ...effect('Crew', 'Shots', 'links'), records });
  const checks = [
    effect('Shots', 'Total', 'calculation-check'),
    links(2),
    effect('Crew', 'Costs', 'calculation-check'),
  ];
  // No table after the change means that the whole table is deleted. Only then does Back also get
  // "missing-table".
  expect(deletionImpact(shots, undefined, catalog)).toEqual({
    table: 'Shots',
    removedRecords: 2,
    removedFields: ['Name', 'Cost', 'Total', 'Next'],
    deletedTable: true,
    effects: [...checks, effect('Crew', 'Back', 'calculation-check'), effect('Crew', 'Back', 'missing-table')],
  });
  // Without r1, Ana loses one link. No field was removed, so no calculation has to be checked, and
  // B's link to r1 within Shots isn't listed.
  const shorter = { ...shots, rows: shots.rows.slice(1) };
  expect(deletionImpact(shots, shorter, catalog).effects).toEqual([links(1)]);
});

test('links to removed records are cleared, those within the same table too', () => {
  const removed = new Set(['r2']);
  const cleared = clearDeletedLinks(shots, 'Shots', removed);
  // Both records stay and only their links to r2 go: A is left with none, B with r1.
  expect([cleared.count, ...cleared.table.rows.map(({ values }) => values['Next'])]).toEqual([2, [], ['r1']]);
  expect(clearDeletedLinks(crew, 'Shots', removed).table.rows[0]!.values['Shots']).toEqual(['r1']);
  // Nothing in Crew links to Crew, so the r2 in its field Shots means a record of another table
  // and stays.
  expect(clearDeletedLinks(crew, 'Crew', removed).count).toBe(0);
});

test('a field goes only when nothing reads it any more', () => {
  const remove = (...ids: string[]) => outcome(() => deleteColumns(shots, { ids }, catalog));
  const first = 'Remove or reconfigure dependent fields first:';
  // The first field names the records, so it is refused without listing who reads it.
  expect(remove('Name')).toBe(
    'Cannot delete primary column Shots / Name [Name]. Keep this field and edit its settings instead.',
  );
  // Count isn't listed: it counts links and reads no field of Shots.
  expect(remove('Cost')).toBe(
    `Cannot delete Shots / Cost [Cost]. ${first} ${[
      'Shots / Total [Total] (formula; uses Shots / Cost [Cost])',
      'Crew / Costs [Costs] (lookup value; uses Shots / Cost [Cost])',
      'Crew / Back [Back] (rollup value; uses Shots / Cost [Cost])',
    ].join('; ')}.`,
  );
  expect(remove('Next')).toBe(
    `Cannot delete Shots / Next [Next]. ${first} Crew / Back [Back] (rollup source link; uses Shots / Next [Next]).`,
  );
  // Without a catalog only dependents in the same table are found; here both go through the link
  // itself.
  expect(outcome(() => deleteColumns(crew, { id: 'Shots' }))).toMatch(
    /Costs \[Costs\] \(linked-record field; uses .*Count \[Count\] \(linked-record field;/,
  );
  // A table that goes as a whole isn't held back by those who read its fields.
  expect(outcome(() => assertColumnRemoval(shots, undefined, catalog))).toBe(undefined);
  // Total reads Cost, but goes in the same request and so doesn't hold it. Crew, which reads Cost
  // too, isn't seen without the catalog. The values leave the rows along with the fields.
  const alone = deleteColumns(shots, { ids: ['Cost', 'Total'] });
  expect([alone.columns.map(({ id }) => id), alone.rows[0]!.values]).toEqual([
    ['Name', 'Next'],
    { Name: 'A', Next: ['r2'] },
  ]);
});

test('the name of a record holds a field when it is a formula, and loses it when it is put together', () => {
  const table = tableOf('T', { Name: 'text', A: 'text', B: 'text' }, ['x']);
  // A formula of a single record is enough to hold the field for the whole table.
  table.rows[0]!.primaryCell = { mode: 'formula', formula: '{A}' };
  expect(outcome(() => deleteColumns(table, { id: 'A' }))).toBe(
    'Cannot delete T / A [A]. Remove or reconfigure dependent fields first: T / Name (record r1) [Name] (record formula; uses T / A [A]).',
  );
  // A name put together from fields can do without one of them, so the field is taken off its list
  // instead.
  table.rows[0]!.primaryCell = { mode: 'builder', columns: ['A', 'B'] };
  expect(deleteColumns(table, { id: 'A' }).rows[0]!.primaryCell).toEqual({ mode: 'builder', columns: ['B'] });
});

test('a request to delete must say which fields it means', () => {
  const table = tableOf('T', {
    Name: 'text',
    a: 'text',
    b: { name: 'Status' },
    c: { name: 'Status' },
    d: { name: 'Cost' },
  });
  const choose = 'Choose column IDs in ids (or one id) from "T" [T].';
  // Ids and names can be mixed, and the result has ids. "d" and "Cost" are the same field and
  // don't conflict, while "a" against "a" and "d" does. The 41 entries are refused although they
  // all name one field.
  const cases = [
    [{ ids: ['a', 'Cost'] }, new Set(['a', 'd'])],
    [{ id: 'd', ids: ['Cost'] }, new Set(['d'])],
    [{ id: 'a', ids: ['a', 'd'] }, 'Conflicting id and ids column targets. Specify the intended column IDs once.'],
    [{ ids: [] }, choose],
    [{}, choose],
    [{ ids: Array.from({ length: 41 }, () => 'a') }, choose],
    [{ id: 'Status' }, 'Column name "Status" is ambiguous in "T". Use its exact column ID.'],
    [{ id: 'x' }, 'Column "x" is not in "T" [T]. Inspect its current columns before deleting.'],
    [
      { id: 'a', tableId: 'U' },
      'Column deletion targets table [U], but the inspected table is "T" [T]. Select and inspect the intended table.',
    ],
  ] as const;
  // outcome gives either the result or the message of the error, so one comparison serves both
  // kinds of case.
  for (const [request, expected] of cases)
    expect(outcome(() => resolveColumnTargets(table, request))).toEqual(expected);
});
