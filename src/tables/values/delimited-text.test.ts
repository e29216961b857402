/*
 * Checks `encodeDelimited` and `parseDelimited` first with fixed texts, one or more for each rule
 * on quotes, separators and line breaks, then with random rows that have to survive being written
 * and read back.
 */
import fc from 'fast-check';
import { expect, test } from 'vitest';
import { outcome } from '../../../tests/example-table.ts';
import { encodeDelimited, parseDelimited } from './delimited-text.ts';

test('cells are quoted only where the text would read differently', () => {
  expect(encodeDelimited([['1,5', 'say "hi"', null, 0]], ',')).toBe('"1,5","say ""hi""",,0');
  expect(encodeDelimited([['1,5']])).toBe('1,5');
});

test('text from other programs reads as it was meant', () => {
  // The last case pairs its text with the message that `parseDelimited` throws, so `outcome` has
  // to hand that message back as a result.
  const cases = [
    ['a\tb\r\nc\rd\n', [['a', 'b'], ['c'], ['d']]],
    ['a\n\nb', [['a'], [''], ['b']]],
    ['5" pipe\t"x""y"', [['5" pipe', 'x"y']]],
    ['"a\tb\nc"', [['a\tb\nc']]],
    ['\t', [['', '']]],
    ['', []],
    ['a\t"b', 'Unclosed quoted cell.'],
  ] as const;
  for (const [text, rows] of cases)
    expect(
      outcome(() => parseDelimited(text)),
      text,
    ).toEqual(rows);
});

test('what is written reads back the same', () => {
  // Six of these nine characters are special to the format, so even short cells often need quotes.
  const cell = fc.string({ unit: fc.constantFrom('a', 'é', ' ', '"', ',', ';', '\t', '\r', '\n'), maxLength: 8 });
  // A single empty cell at the very end leaves no trace in the text.
  const rows = fc.array(fc.array(cell, { minLength: 2, maxLength: 5 }), { maxLength: 6 });
  fc.assert(
    fc.property(rows, fc.constantFrom('\t', ',', ';'), (rows, separator) => {
      expect(parseDelimited(encodeDelimited(rows, separator), separator)).toEqual(rows);
    }),
  );
});
