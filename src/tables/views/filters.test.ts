/*
 * Checks filterRows and groupRows against one table of three records. r1 has every field filled,
 * r2 holds empty values, and r3 stops after Cost, so its later fields are missing altogether. The
 * first test builds one filter for each case and compares the ids that pass; the second combines
 * two filters; the third prints groups as short strings, so that order, depth and hidden state are
 * compared together.
 */
import { expect, test } from 'vitest';
import { tableOf } from '../../../tests/example-table.ts';
import { filterRows } from './filters.ts';
import { groupRows } from './record-groups.ts';
import type { ViewFilter } from './view-config.ts';

/**
 * In Berlin, an hour ahead of UTC on these days, this runs from 23:00 on 7 March to 02:00 on 9
 * March, so it touches three local days.
 */
const range = { start: '2026-03-07T22:00:00.000Z', end: '2026-03-09T01:00:00.000Z' };
const table = {
  ...tableOf(
    'Shots',
    { Name: 'text', Tags: 'multi', Cost: 'number', Day: 'daterange', Shoot: 'datetimerange', Done: 'checkbox' },
    ['River', ['Sound', 'Colour'], 12, { start: '2026-03-01', end: '2026-03-04' }, range, true],
    ['', [], '', '', '', false],
    ['Sea', ['Sound'], 0],
  ),
  timeZone: 'Europe/Berlin',
};

test('records pass by what their cells hold', () => {
  const cases: [string, string, string | string[] | undefined, string][] = [
    // field, operator, what for, who passes
    ['Name', 'contains', 'RI', 'r1'],
    ['Name', 'not-equals', 'sea', 'r1 r2'],
    ['Name', 'empty', undefined, 'r2'],
    ['Gone', 'equals', 'x', 'r1 r2 r3'],
    ['Tags', 'any-of', ['Sound'], 'r1 r3'],
    ['Tags', 'all-of', ['Sound', 'Colour'], 'r1'],
    ['Tags', 'not-any', ['Colour'], 'r2 r3'],
    ['Tags', 'any-of', [], 'r1 r2 r3'],
    ['Tags', 'empty', [], 'r2'],
    ['Cost', 'greater', '', 'r1'],
    ['Cost', 'less', '12', 'r3'],
    ['Day', 'equals', '2026-03-03', 'r1'],
    ['Day', 'after', '2026-02-28', 'r1'],
    ['Day', 'equals', '', ''],
    ['Shoot', 'equals', '2026-03-06', ''],
    ['Shoot', 'equals', '2026-03-08', 'r1'],
    ['Shoot', 'equals', range.start, 'r1'],
    ['Shoot', 'before', '2026-03-08', 'r1'],
    ['Shoot', 'before', '2026-03-07T23:00', ''],
    ['Shoot', 'after', '2026-03-07T21:59:00Z', 'r1'],
    ['Shoot', 'before', '2026-03-29T02:30', ''], // skipped by the clock change
    ['Done', 'equals', 'False', 'r2 r3'],
    ['Done', 'empty', undefined, 'r2 r3'],
    ['Done', 'not-empty', undefined, 'r1'],
  ];
  for (const [column, operator, wanted, passed] of cases) {
    // An array becomes `values`, which are matched with stored ids; anything else, undefined
    // included, becomes `value`.
    const filter: ViewFilter = {
      column,
      operator,
      ...(Array.isArray(wanted) ? { values: wanted } : { value: wanted }),
    };
    const ids = filterRows(table, table.rows, { filters: [filter] }).map(({ id }) => id);
    expect(ids.join(' '), `${column} ${operator} ${wanted}`).toBe(passed);
  }
});

test('all conditions hold, or any of them', () => {
  // The first condition fits only r3 and the second only r1, so no record meets both and two meet
  // one.
  const filters = [
    { column: 'Name', operator: 'equals', value: 'sea' },
    { column: 'Cost', operator: 'equals', value: '12' },
  ];
  const count = (logic: 'all' | 'any') => filterRows(table, table.rows, { filters, logic }).length;
  expect([count('all'), count('any')]).toEqual([0, 2]);
});

test('groups stand in the order of their values, or of the tree of sections', () => {
  const sections = [
    { id: 'child', name: 'Child', parentId: 'b' },
    { id: 'a', name: 'A' },
    { id: 'b', name: 'B' },
  ];
  // r2 names a section that doesn't exist, and only r1 stores Done, so the others test a missing
  // tick.
  const rows = ['child', '', 'gone', 'b', ''].map((sectionId, index) => {
    const Name = ['B', 'A', 'B', '', 'A'][index]!;
    return { id: `r${index}`, sectionId, values: { Name, ...(index === 1 && { Done: false }) } };
  });
  const shown = (options: object) =>
    groupRows({ ...table, sections }, rows, options).map(
      ({ name, rows, depth = 0, hidden }) =>
        `${' '.repeat(depth)}${hidden ? '-' : ''}${name}:${rows.map(({ id }) => id)}`,
    );
  expect(shown({})).toEqual(['All rows:r0,r1,r2,r3,r4']);
  expect(shown({ groupBy: 'Name' })).toEqual(['B:r0,r2', 'A:r1,r4', 'Unassigned:r3']);
  expect(shown({ groupBy: 'Done' })).toEqual(['false:r0,r1,r2,r3,r4']);
  // Folding b hides Child but leaves it in the list with its record. The unsectioned records come
  // before `gone` because r1 precedes r2.
  const tree = ['A:', 'B:r3', ' -Child:r0', 'Unsectioned:r1,r4', 'gone:r2'];
  expect(shown({ sections: true, collapsed: ['b'] })).toEqual(tree);
});
