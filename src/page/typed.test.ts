/*
 * Checks that typed numbers and dates are read by the habits of a locale into one plain form, such
 * as `1234.5` or `2026-09-14`, and that what can't be read comes back as typed. Tables fix single
 * cases; random numbers and a list of locales then go through writing and reading again.
 */
import fc from 'fast-check';
import { expect, test } from 'vitest';
import { copiedNumber, typedDate, typedNumber, writtenDate, writtenNumber } from './typed.ts';

// In German, a point before exactly three digits groups thousands, so `1.200` is 1200; `0.125` and
// `1.2345` don't fit such groups and keep it as decimal mark.
test.each([
  ['de', '1,5', '1.5'],
  ['de', '1.5', '1.5'],
  ['de', '-1.234,5', '-1234.5'],
  ['de', '1.234.567', '1234567'],
  ['de', '1.200', '1200'],
  ['de', '-12.000 %', '-12000%'],
  ['de', '0.125', '0.125'],
  ['de', '1.2345', '1.2345'],
  ['en', '1.200', '1.200'],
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

test('a copied number is read rightly in any country, or refused', () => {
  const locales = ['en', 'de', 'fr', 'de-CH', 'en-IN', 'sv', 'pt-BR', 'ar-EG', 'ja'];
  const numbers = fc.double({ noNaN: true, noDefaultInfinity: true }).map((number) => Number(number.toPrecision(9)));
  const decimals = fc.tuple(fc.integer({ min: -9_999_999, max: 9_999_999 }), fc.nat(6));
  // The divided integers often have three decimals: 1234 and 3 make 1.234, which looks like German
  // thousands.
  const anyNumber = fc.oneof(
    numbers,
    decimals.map(([digits, after]) => digits / 10 ** after),
  );
  const anywhere = fc.constantFrom(...locales);
  fc.assert(
    fc.property(anyNumber, anywhere, anywhere, (number, from, to) => {
      const read = Number(typedNumber(copiedNumber(`${number}`, from), to));
      // NaN counts as refused, which is allowed only between different locales. Adding 0 turns -0
      // into 0, because `toBe` tells them apart and -0 is written as `0`.
      if (from === to || !Number.isNaN(read)) expect(read).toBe(number + 0);
    }),
    { numRuns: 2000 },
  );
});

// `1/2/2026` is in January for `en-US` and in February for `en-GB`, but `1.2.2026` is in February
// even for `en-US`. Days that don't exist, such as 30 February, stay as typed.
test.each([
  ['en-US', '9/14/26', '2026-09-14'],
  ['en-US', '1/2/2026', '2026-01-02'],
  ['en-US', '14/9/2026', '14/9/2026'],
  ['en-GB', '1/2/2026', '2026-02-01'],
  ['en-GB', ' 14-09-26 ', '2026-09-14'],
  ['de', '14.9.26', '2026-09-14'],
  ['en-US', '1.2.2026', '2026-02-01'],
  ['en-US', '14. 9. 26', '2026-09-14'],
  ['en-US', '2026.9.14', '2026-09-14'],
  ['ja', '1.2.2026', '2026-02-01'],
  ['ja', '26.9.14', '2026-09-14'],
  ['de', '1.2.1985', '1985-02-01'],
  ['de', '30.2.2026', '30.2.2026'],
  ['de', '29.02.2028', '2028-02-29'],
  ['ja', '26/9/14', '2026-09-14'],
  ['ja', '２０２６年９月１４日', '2026-09-14'],
  ['ja', '14/9/2026', '14/9/2026'],
  ['en-US', '9/14', '9/14'],
  ['en-US', '9/14/2', '9/14/2'],
  ['en-US', 'Take 1/2/26', 'Take 1/2/26'],
  ['en-US', '1/2/26/3', '1/2/26/3'],
  ['en-US', '', ''],
])('%s: %s is %s', (locale, typed, plain) => expect(typedDate(typed, locale)).toBe(plain));

test('every country reads what it is shown, and the plain form', () => {
  const wrong =
    'ar-EG bg bn cs da de de-CH en-AU en-CA en-GB en-IN en-US es fa fi fr he hi hr hu it ja ko lt lv mr nb nl pl pt-BR ro ru sk sl sv th tr uk vi zh-CN zh-TW'
      .split(' ')
      .flatMap((locale) => {
        const shown = writtenDate('2026-09-04', locale);
        // 9 and 4 could both be months, so a swapped order shows. The texts that fail are kept, so
        // the result names them.
        return [shown, '2026-09-04', '2026/9/4'].filter((text) => typedDate(text, locale) !== '2026-09-04');
      });
  expect(wrong).toEqual([]);
});
