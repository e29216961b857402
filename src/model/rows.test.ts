/*
 * Checks the row functions through a short notation: `list` builds a checklist from text such as
 * 'x milk, eggs', and `text` writes an answer back the same way. This keeps the random ids of
 * split rows out of the comparison.
 */
import { expect, test } from 'vitest';
import { checklistData, checklistName, checklistText, removeRow, splitRow } from './rows.ts';
import type { Checklist } from './scene.ts';

// 'milk, x eggs': two rows, the second ticked.
const list = (text: string): Checklist => ({
  version: 1,
  items: text
    .split(', ')
    .map((row, i) => ({ id: `${i}`, text: row.replace(/^x /, ''), checked: row.startsWith('x ') })),
});
const text = (checklist?: Checklist): string | undefined =>
  checklist?.items.map((row) => (row.checked ? 'x ' : '') + row.text).join(', ');

test('a row is split where Enter was pressed, and the new row is open', () => {
  // Offset 5 cuts 'milk eggs' into 'milk ' and 'eggs', hence the space before the comma.
  expect(text(splitRow(list('x milk eggs, ham'), 0, 5, 5))).toBe('x milk , eggs, ham');
  expect(text(splitRow(list('milk eggs'), 0, 5, 9))).toBe('milk , ');
});

test('pasted lines become rows, as far as there is room', () => {
  expect(text(splitRow(list('x milk eggs, ham'), 0, 5, 9, ['tea', 'jam', 'rice']))).toBe('x milk tea, jam, rice, ham');
  const nearlyFull = list(Array(499).fill('a').join(', '));
  // The split row is itself replaced, so two lines add one: 499 + 2 - 1 = 500 fits, while three
  // lines make 501.
  expect(splitRow(nearlyFull, 0, 0, 0, ['b', 'c'])?.items.length).toBe(500);
  expect(splitRow(nearlyFull, 0, 0, 0, ['b', 'c', 'd'])).toBeUndefined();
});

test('a list has one to five hundred rows', () => {
  // Empty text still gives one empty row, and the last row stays.
  expect(removeRow(list(''), 0)).toBeUndefined();
  expect(text(removeRow(list('a, , b'), 1))).toBe('a, b');
  const full = list(Array(500).fill('a').join(', '));
  expect(splitRow(full, 0, 1, 1)).toBeUndefined();
});

test('other parts read a list as text, and call it by its first row that says something', () => {
  expect(checklistText({ checklist: list('x milk, eggs') })).toBe('☑ milk\n☐ eggs');
  // The rows are '', a single space and 'eggs'; blank ones are passed over.
  expect(checklistName(list(',  , eggs'))).toBe('eggs');
  expect(checklistName(checklistData('a'))).toBe('Checklist');
});
