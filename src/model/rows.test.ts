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
  expect(text(splitRow(list('x milk eggs, ham'), 0, 5, 5, 'new'))).toBe('x milk , eggs, ham');
  expect(text(splitRow(list('milk eggs'), 0, 5, 9, 'new'))).toBe('milk , ');
});

test('a list has one to five hundred rows', () => {
  expect(removeRow(list(''), 0)).toBeUndefined();
  expect(text(removeRow(list('a, , b'), 1))).toBe('a, b');
  const full = list(Array(500).fill('a').join(', '));
  expect(splitRow(full, 0, 1, 1, 'new')).toBeUndefined();
});

test('other parts read a list as text, and call it by its first row that says something', () => {
  expect(checklistText({ checklist: list('x milk, eggs') })).toBe('☑ milk\n☐ eggs');
  expect(checklistName(list(',  , eggs'))).toBe('eggs');
  expect(checklistName(checklistData('a'))).toBe('Checklist');
});
