/*
 * Follows record names through withField while the first field changes its type, its formula or
 * just its description.
 */
import { expect, test } from 'vitest';
import { tableOf } from '../../../tests/example-table.ts';
import type { Table } from '../table.ts';
import { cellValue } from '../values/cell-values.ts';
import { withField } from './field-change.ts';

const names = (table: Table) => table.rows.map((row) => cellValue(table, row, table.columns[0]!));

test('records are named by a first field that becomes a formula, and keep those names when it turns to text', () => {
  const typed = tableOf('Shots', { Name: 'text', Takes: 'number' }, ['Stair', 8], ['Bowl', 17], ['Own', 3]);
  typed.rows[1]!.primaryCell = { mode: 'text' };
  typed.rows[2]!.primaryCell = { mode: 'builder', columns: ['Takes'], separator: '_' };
  const made = withField(typed, { id: 'Name', name: 'Name', type: 'formula', formula: '"S" & {Takes}' });
  expect(names(made)).toEqual(['S8', 'S17', '3']);
  // Bowl's record now carries the first formula itself; as that equals the field's old one, it is
  // swapped for the new.
  const again = withField(made, { id: 'Name', name: 'Name', type: 'formula', formula: '"T" & {Takes}' });
  expect(names(again)).toEqual(['T8', 'T17', '3']);
  // Only the first record gets its name, T8, written as text; the others keep their own way of
  // naming.
  expect(names(withField(again, { id: 'Name', name: 'Name', type: 'text' }))).toEqual(['T8', 'T17', '3']);
});

test('another description leaves names alone that were typed in place of the formula', () => {
  const table = tableOf('Shots', { Name: '={Takes}', Takes: 'number' }, ['Stair', 8]);
  table.rows[0]!.primaryCell = { mode: 'text' };
  // Type and formula are the same, so the records stay untouched; otherwise text mode would give
  // way to the formula.
  expect(names(withField(table, { ...table.columns[0]!, description: 'What it is called' }))).toEqual(['Stair']);
});
