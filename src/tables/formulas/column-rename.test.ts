/*
 * Checks that renaming a field in place rewrites the references to it in formula fields and in a
 * record's own formula, and that a refused rename leaves the table as it was. Three tests use
 * fixed tables, where a field's id is the name it was first given; the last generates names and
 * formulas and compares the calculated value before and after.
 */
import fc from 'fast-check';
import { expect, test } from 'vitest';
import { outcome, tableOf } from '../../../tests/example-table.ts';
import { copyTable, type Table } from '../table.ts';
import { cellValue } from '../values/cell-values.ts';
import { renameColumn } from './column-rename.ts';

test('formulas follow a field to its new name, quoted texts stay', () => {
  // The escaped quote keeps the text open, so both {Cost} inside it stay. {Cost } with its space
  // is another name.
  const table = tableOf('T', { Name: 'text', Cost: 'number', Sum: `={Cost} * 2 & '{Cost} \\' {Cost}' & {Cost }` }, [
    'A',
  ]);
  // {open Cost lacks its closing brace, so it isn't a reference.
  table.rows[0]!.primaryCell = { mode: 'formula', formula: '{Cost} & {open Cost' };
  renameColumn(table, 'Cost', 'Price');
  expect(table.columns[1]!.name).toBe('Price');
  expect(table.columns[2]!.formula).toBe(`{Price} * 2 & '{Cost} \\' {Cost}' & {Cost }`);
  expect(table.rows[0]!.primaryCell).toEqual({ mode: 'formula', formula: '{Price} & {open Cost' });
});

test('a field is not renamed where its references would become unclear', () => {
  const unique = 'Use a unique field name before renaming formula references.';
  const table = tableOf('T', { Name: 'text', Cost: 'number', Sum: '={Cost}' });
  expect(outcome(() => renameColumn(table, 'gone', 'X'))).toBe('Field no longer exists.');
  expect(outcome(() => renameColumn(table, 'Cost', 'Name'))).toBe(unique);
  // The first } ends a reference, so {a}b} would read as {a} followed by b}.
  expect(outcome(() => renameColumn(table, 'Cost', 'a}b'))).toBe('Formulas refer to this field. Use a name without }.');
  expect(table).toEqual(tableOf('T', { Name: 'text', Cost: 'number', Sum: '={Cost}' }));
});

test('two fields of one name can be told apart again, unless a formula means one of them', () => {
  const table = tableOf('T', { Name: 'text', Cost: 'number', Price: 'number', Sum: '="{Cost}"' });
  table.columns[2]!.name = 'Cost';
  const read = copyTable(table);
  // Without the quotes this is a real reference, and either field called Cost could be meant.
  read.columns[3]!.formula = '{Cost}';
  expect(outcome(() => renameColumn(read, 'Price', 'Price'))).toContain('Use a unique field name');
  renameColumn(table, 'Price', 'Price');
  expect(table.columns.map(({ name }) => name)).toEqual(['Name', 'Cost', 'Price', 'Sum']);
});

test('renaming a field leaves the value of every formula as it was', () => {
  // There is no } among these, since a rename to such a name is refused once a formula reads the
  // field.
  const name = fc.string({
    unit: fc.constantFrom('A', 'b', ' ', '"', "'", '{', '\\', '+'),
    minLength: 1,
    maxLength: 5,
  });
  // Quotes and backslashes are taken out of the name so that the quoted term stays one text.
  const parts = (a: string, b: string) =>
    fc.array(fc.constantFrom(`{${a}}`, `{${b}}`, `"{${a.replace(/["\\]/g, '')}}"`, `'\\'x'`, '1'), {
      minLength: 1,
      maxLength: 6,
    });
  const tables = fc.uniqueArray(
    name.filter((text) => text.trim() !== ''),
    { minLength: 3, maxLength: 3 },
  );
  const cases = tables.chain((names) => fc.tuple(fc.constant(names), parts(names[0]!, names[1]!)));
  const value = (table: Table) => outcome(() => cellValue(table, table.rows[0]!, table.columns[2]!));
  fc.assert(
    fc.property(cases, ([[first, second, next], terms]) => {
      // The two values differ, so a reference that lands on the wrong field shows in the result.
      const table = tableOf('T', { [first!]: 'text', [second!]: 'number' }, ['x', 5]);
      table.columns.push({ id: 'f', name: 'Formula', type: 'formula', formula: terms.join(' & ') });
      const after = copyTable(table);
      renameColumn(after, first!, next!);
      expect(value(after)).toBe(value(table));
    }),
  );
});
