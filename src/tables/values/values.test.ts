/*
 * Checks the text that `formatNumber` gives for a value and a few settings of its field.
 */
import { expect, test } from 'vitest';
import type { Column, Value } from '../table.ts';
import { formatNumber } from './values.ts';

test('numbers read as their field wants them', () => {
  // `formatNumber` uses the default locale of the runtime, so these marks and currency signs hold
  // for US English.
  const cases: [Value | undefined, Partial<Column>, string][] = [
    [1234.5, { decimals: 2 }, '1,234.50'],
    [1234.5, { decimals: 2, separator: false }, '1234.50'],
    [1234.5, {}, '1,234.5'],
    [12, { format: 'percent' }, '12%'],
    [12, { format: 'currency', decimals: 0 }, '$12'],
    [12, { format: 'currency', currency: 'EUR' }, '€12.00'],
    ['12', { decimals: 2 }, '12'],
    [undefined, {}, ''],
  ];
  for (const [value, field, text] of cases) expect(formatNumber(value, field)).toBe(text);
});
