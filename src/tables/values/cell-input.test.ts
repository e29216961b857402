/*
 * Runs `coerce` over a table of inputs and `pasteBlock` over a small table with a formula field.
 * Both go through `outcome`, so a thrown error is compared by its message just as a result is by
 * its value. The paste cases share one table, which has to come out of them unchanged.
 */
import { expect, test } from 'vitest';
import { outcome, tableOf } from '../../../tests/example-table.ts';
import type { Column } from '../table.ts';
import { pasteBlock } from './block-paste.ts';
import { coerce } from './cell-input.ts';

/**
 * Two members share the name Ben, so that name is refused as unclear while the id m2 still finds
 * one of them.
 */
const members = [
  { id: 'm1', name: 'Ana' },
  { id: 'm2', name: 'Ben' },
  { id: 'm3', name: 'Ben' },
];

test('what people type becomes what the field stores', () => {
  const options = ['Red', 'Blue'];
  const range = { start: '2024-05-01', end: '2024-05-02' };
  // Both ends are in UTC: 10:00 at +02:00 is 08:00, and 09:00Z stays.
  const instants = { start: '2024-05-01T08:00:00.000Z', end: '2024-05-01T09:00:00.000Z' };
  const needsOffset = 'Use an ISO date/time with a timezone offset.';
  // Each case is a part of a column, the input and the outcome. A text as outcome may be a stored
  // value, such as 'Red', or an error message, such as 'Invalid X'.
  const cases: [Partial<Column>, unknown, unknown][] = [
    [{ type: 'text' }, ' a b ', 'a b'],
    [{ type: 'text' }, 'x'.repeat(10_001), 'Cell text is too long.'],
    [{ type: 'checkbox' }, '  ', ''],
    [{ type: 'checkbox' }, 'Yes', true],
    [{ type: 'checkbox' }, 0, false],
    [{ type: 'checkbox' }, 'maybe', 'Use true/false for X'],
    [{ type: 'number' }, ' -1.5e3', -1500],
    [{ type: 'number' }, '50%', 'Invalid X'],
    [{ type: 'number', format: 'percent' }, '50%', 50],
    [{ type: 'duration' }, '90', 90],
    [{ type: 'duration' }, '1:30', 90],
    [{ type: 'duration' }, '1::30', 3630],
    [{ type: 'duration' }, '-1:30', 'Invalid X'],
    [{ type: 'duration' }, '01:00:00:12', 'Invalid X'],
    [{ type: 'choice', options }, 'Red', 'Red'],
    [{ type: 'choice', options }, 'Green', 'Unknown option for X: Green'],
    [{ type: 'multi', options }, 'Blue, Red,,Blue', ['Blue', 'Red']],
    [{ type: 'multi', options }, 'Blue, Green', 'Unknown tag for X'],
    [{ type: 'choice', options: ['Red', ' Blue'] }, ' Blue', ' Blue'],
    [{ type: 'multi', options: ['Red, dark'] }, ['Red, dark'], ['Red, dark']],
    [{ type: 'multi', options: ['Red', 'Red, dark', 'Blue'] }, 'Blue, Red, dark, Red', ['Blue', 'Red, dark', 'Red']],
    [{ type: 'person' }, 'm2', 'm2'],
    [{ type: 'person' }, 'Ana', 'm1'],
    [{ type: 'person' }, 'Ben', 'Choose a board member for X'],
    [{ type: 'date' }, '2024-02-30', 'Use YYYY-MM-DD for X'],
    [{ type: 'daterange' }, '2024-05-01 → 2024-05-02', range],
    [{ type: 'daterange' }, range, range],
    [{ type: 'daterange' }, '2024-05-02|2024-05-01', 'End date precedes start.'],
    [{ type: 'daterange' }, '2024-05-02', 'Use YYYY-MM-DD → YYYY-MM-DD.'],
    [{ type: 'datetime' }, '2024-05-01T10:00+02:00', instants.start],
    [{ type: 'datetimerange' }, '2024-05-01T10:00+02:00|2024-05-01T09:00Z', instants],
    [{ type: 'datetimerange' }, '2024-05-01T10:00+02:00', needsOffset],
    [{ type: 'timecode' }, '01:00:00:24', 'Use HH:MM:SS:FF at the column frame rate.'],
    [{ type: 'timecode', fps: 25 }, '01:00:00:24', '01:00:00:24'],
    [{ type: 'link' }, 'https://example.com/a', { url: 'https://example.com/a', label: '' }],
    [{ type: 'link' }, 'example.com', 'Invalid link.'],
    [{ type: 'link' }, 'javascript:alert(1)', 'Use an HTTP(S) link.'],
    [{ type: 'record', multiple: false }, ['a', 'b'], 'Use the linked-record picker and stable record IDs.'],
    [{ type: 'photos' }, 'a.png', 'Use completion photo uploads for this record.'],
    [{ type: 'asset' }, 'a.png', 'Use the source/asset picker to link media.'],
    [{ type: 'formula' }, '', 'X is read only.'],
  ];
  // The case's part is spread last, so it replaces the default type; the name X is what the
  // messages show.
  for (const [column, input, expected] of cases)
    expect(
      outcome(() => coerce({ id: 'x', name: 'X', type: 'text', ...column }, input, members)),
      `${column.type} ${input}`,
    ).toEqual(expected);
});

test('a block is pasted over the cells shown, and over new records below them', () => {
  const table = tableOf('T', { Name: 'text', Twice: '={Cost} * 2', Cost: 'number' }, ['A', '', 1], ['B', '', 2]);
  // A formula in the primary cell of r2, so that the paste can be seen to turn it into text.
  table.rows[1]!.primaryCell = { mode: 'formula', formula: '1' };
  // The records are shown in the reverse of their stored order, which tells apart a paste that
  // follows the view from one that follows the table. The fixed id makes added records
  // predictable.
  const paste = (block: string[][], rows = ['r2', 'r1'], startRow = 0) =>
    outcome(() => pasteBlock(table, rows, ['Name', 'Twice', 'Cost'], startRow, 0, block, undefined, () => 'new'));
  const before = structuredClone(table);
  // Line one lands on r2, line two on r1, and line three needs a new record. The 9 over Twice is
  // passed over because a formula is read only, and the short second line leaves the Cost of r1 at
  // 1.
  expect(paste([['X', '9', '9'], ['Y'], ['Z']])).toMatchObject({
    rows: [
      { id: 'r1', values: { Name: 'Y', Cost: 1 } },
      { id: 'r2', values: { Name: 'X', Twice: '', Cost: 9 }, primaryCell: { mode: 'text' } },
      { id: 'new', values: { Name: 'Z' } },
    ],
  });
  expect(paste([['X'], ['Y', '9', 'many']])).toBe('Row 2: Invalid Cost');
  expect(paste([['X', '9', '9', '9']])).toBe('Add enough columns before pasting.');
  expect(paste([])).toEqual(before);
  // Holds after the failed pastes too, as they only touched a copy.
  expect(table).toEqual(before);
  // One line falls on r999 and two need new records: 999 + 2 is 1001, one over the limit.
  const rows = Array.from({ length: 999 }, () => ['A']);
  const full = tableOf('T', { Name: 'text' }, ...rows);
  expect(outcome(() => pasteBlock(full, ['r999'], ['Name'], 0, 0, [['1'], ['2'], ['3']]))).toBe(
    'Table limit: 1000 rows.',
  );
});
