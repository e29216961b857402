/*
 * Runs `typedNumber` over rows of locale, typed text and expected plain text, then `writtenNumber`
 * the other way round.
 */
import { expect, test } from 'vitest';
import { typedNumber, writtenNumber } from './typed-number.ts';

// In `en`, 1,5 stays as typed because the last group needs three digits; in `en-IN`, 12,34,567
// passes because inner groups may have two.
test.each([
  ['de', '1,5', '1.5'],
  ['de', '1.5', '1.5'],
  ['de', '1.200', '1200'],
  ['de', '-12.345.678 %', '-12345678%'],
  ['de', '0.125', '0.125'],
  ['en', '1.200', '1.200'],
  ['de', '-1.234,5', '-1234.5'],
  ['de', '1.234.567', '1234567'],
  ['de', '12,5 %', '12.5%'],
  ['fr', '1\u202f234,5', '1234.5'],
  ['fr', '1 234,5', '1234.5'],
  ['en', '1,234.5', '1234.5'],
  ['en', '1,5', '1,5'],
  ['en', '1,50', '1,50'],
  ['en-IN', '12,34,567', '1234567'],
  ['ja', '１２．５', '12.5'],
  ['ar-EG', '١٬٢٣٤٫٥', '1234.5'],
  ['ar-EG', '\u061c-٧', '-7'],
  ['sv', '\u22127', '-7'],
  ['de', '1:30', '1:30'],
  ['de', 'drei', 'drei'],
  ['de', '1,2,3', '1,2,3'],
  ['de', '', ''],
])('%s: %s is %s', (locale, typed, plain) => expect(typedNumber(typed, locale)).toBe(plain));

test('a number is changed with the decimal mark of its country', () => {
  expect([writtenNumber('1234.5', 'de'), writtenNumber('7', 'de'), writtenNumber('1.5', 'en')]).toEqual([
    ...['1234,5', '7', '1.5'],
  ]);
});
