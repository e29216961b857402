/*
 * Checks the order that `compareCells` gives to records. Each test builds a small table with
 * `tableOf`, hands over its own `display`, and looks either at a whole sorted list or at the sign
 * of one comparison. Between them they cover values with an order of their own, failures that fall
 * back on the shown text, and lists that come from lookups.
 */
import { expect, test } from 'vitest';
import { tableOf } from '../../../tests/example-table.ts';
import type { Column, Value } from '../table.ts';
import { compareCells } from './cell-order.ts';
import { plainValue } from './values.ts';

test('records sort by what their cells mean, the empty ones last', () => {
  const cases: [string | Partial<Column>, ...Value[]][] = [
    ['text', 'Shot 2', 'Shot 10', ''],
    ['number', -5, 9, 10, ''],
    ['checkbox', false, true],
    // It was never ticked.
    ['checkbox', '', true],
    ['datetime', '2024-05-01T08:00:00.000Z', '2024-05-01T09:00:00.000Z', ''],
    [
      'daterange',
      { start: '2024-05-01', end: '2024-05-02' },
      { start: '2024-05-01', end: '2024-05-03' },
      { start: '2024-05-02', end: '2024-05-02' },
      '',
    ],
    [{ type: 'timecode', fps: 25 }, '00:00:00:24', '00:00:01:00', '01:00:00:00', ''],
  ];
  for (const [field, ...sorted] of cases) {
    // Built in reverse: sorting is stable, so a comparison that found everything equal would leave
    // the rows in the wrong order.
    const table = tableOf('T', { Name: 'text', X: field }, ...sorted.toReversed().map((value) => ['', value]));
    const column = table.columns[1]!;
    const display = (row: { values: Record<string, Value> }) => plainValue(row.values['X']);
    const rows = table.rows.toSorted((a, b) => compareCells(table, a, b, column, display));
    expect(rows.map((row) => row.values['X'])).toEqual(sorted);
  }
});

test('cells that fail sort by the text that they show', () => {
  // No field is called Gone, so both cells fail and `display` decides: 10 comes after 9, as digits
  // are compared by their number.
  const table = tableOf('T', { Name: 'text', X: '={Gone}' }, ['10'], ['9']);
  const [ten, nine] = table.rows as [(typeof table.rows)[0], (typeof table.rows)[0]];
  const name = (row: typeof ten) => String(row.values['Name']);
  expect(compareCells(table, ten, nine, table.columns[1]!, name)).toBeGreaterThan(0);
});

test('lookups of numbers sort as numbers', () => {
  const pays = [-5, -3, 1.25, 1.5, 9, 10, ''];
  const table = tableOf(
    'T',
    { Pay: 'number', To: 'record', Pays: { type: 'lookup', linkColumn: 'To', lookupColumn: 'Pay' } },
    ...pays.map((pay, at) => [pay, pay === '' ? [] : [`r${at + 1}`]]),
  );
  // With an empty text shown for every cell, only the looked-up lists can give the order. As
  // texts, 1.5 would come before 1.25.
  const rows = table.rows.toReversed().sort((a, b) => compareCells(table, a, b, table.columns[2]!, () => ''));
  expect(rows.map((row) => row.values['Pay'])).toEqual(pays);
});
