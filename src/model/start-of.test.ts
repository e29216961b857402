/*
 * Checks that a cut text keeps to its limit, counted in UTF-16 units or in bytes.
 */
import { expect, test } from 'vitest';
import { startInBytes, startOf } from './start-of.ts';

test.each([
  ['Chair', 9, 'Chair'],
  ['Chair', 4, 'Chai'],
  ['a👍🏽', 4, 'a'],
  ['a👍🏽b', 5, 'a👍🏽'],
  ['🇯🇵🇫🇷', 6, '🇯🇵'],
  ['👨‍👩‍👧‍👦', 4, '👨‍'],
  ['Café'.normalize('NFD'), 4, 'Caf'],
  [`${'長'.repeat(100)}👍`, 101, '長'.repeat(100)],
])('%s, cut to %i', (text, longest, start) => expect(startOf(text, longest)).toBe(start));

test('names of files are measured in bytes', () => {
  // 65 times 3 bytes and one emoji of 4 make 199; a second one would make 203.
  expect(startInBytes(`${'長'.repeat(65)}👍👍`, 200)).toBe(`${'長'.repeat(65)}👍`);
});
