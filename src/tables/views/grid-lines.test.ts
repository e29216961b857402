/*
 * Lays out small tables through groupRows and gridLines and compares each line's rails, key and
 * height as one string. The first two tests cover the section tree, open and folded; the last
 * covers row heights without sections or groups, where no headers or add lines appear.
 */
import { expect, test } from 'vitest';
import { tableOf } from '../../../tests/example-table.ts';
import type { Table } from '../table.ts';
import { gridLines } from './grid-lines.ts';
import { groupRows } from './record-groups.ts';
import type { ViewOptions } from './view-config.ts';

/** Records r1 and r2 in A, r3 in A's child B, r4 in none. */
function shots(): Table {
  const table = tableOf(
    'Shots',
    { Name: 'text', Proofs: { type: 'photos', imageAttachments: true } },
    ['1'],
    ['2'],
    ['3'],
    ['4'],
  );
  table.sections = [
    { id: 'a', name: 'A' },
    { id: 'b', name: 'B', parentId: 'a' },
  ];
  for (const [at, section] of ['a', 'a', 'b'].entries()) table.rows[at]!.sectionId = section;
  return table;
}

/** "group a 26" is a line and its height; the signs before it are the rails that pass it. */
const linesOf = (table: Table, options: ViewOptions): string[] =>
  gridLines(table, groupRows(table, table.rows, options), options, table.columns).map(
    ({ key, height, rails }) => `${rails.map((rail) => signs[rail]).join('')}${key} ${height}`,
  );
const signs = { elbow: '├', 'elbow end': '└', past: '│', end: '╵', '': ' ' };

test('sections stand as a tree, each with a place to add a record', () => {
  // r3 is the last record below both sections, so both rails end there and the add line of b gets
  // blanks.
  expect(linesOf(shots(), { sections: true })).toEqual([
    ...['group a 26', '├record r1 28', '├record r2 28', '│add a 30'],
    ...['├group b 26', '╵└record r3 28', '  add b 30'],
    ...['group unsectioned 22', 'record r4 28'],
  ]);
});

test('a folded section hides what lies in it, and the rails end before it', () => {
  // With b folded, its header becomes the last line of a and takes the closing elbow.
  expect(linesOf(shots(), { sections: true, collapsed: ['b'] }).slice(3, 6)).toEqual([
    ...['│add a 30', '└group b 26', 'group unsectioned 22'],
  ]);
  expect(linesOf(shots(), { sections: true, collapsed: ['a'] })).toEqual([
    ...['group a 26', 'group unsectioned 22', 'record r4 28'],
  ]);
});

test('records with pictures have room for them', () => {
  const table = shots();
  table.rows[0]!.values['Proofs'] = ['p'];
  const heights = (rowHeight: NonNullable<ViewOptions['rowHeight']>) =>
    linesOf(table, { rowHeight }).map((line) => Number(line.split(' ').at(-1)));
  // Pictures need at least 80: r1 grows from 24 to 80 when rows are short, while 104 already has
  // the room.
  expect([heights('short'), heights('extra')]).toEqual([
    [80, 24, 24, 24],
    [104, 104, 104, 104],
  ]);
});
