/*
 * Merges two changed copies of a table with the state that both began from, and checks the merged
 * table and its list of conflicts. `changed` makes such copies by direct edits of `plan`, while
 * `acted` applies named acts to the table from `planAndCrew`. The examples cover cells, settings,
 * order, deletions and whole tables; a property test at the end states the rule for cells in
 * general.
 */
import fc from 'fast-check';
import { expect, test } from 'vitest';
import { tableOf } from '../../../tests/example-table.ts';
import { acted, planAndCrew } from '../../../tests/table-acts.ts';
import { copyTable, type Value } from '../table.ts';
import { validateTable } from '../validation/table-validation.ts';
import { canonicalTable } from './canonical-table.ts';
import type { StoredTable } from './requests.ts';
import { mergeTableDraft } from './table-merge.ts';

const plan = {
  ...tableOf('plan', { Name: 'text', Cost: 'number', When: 'daterange', Tags: 'multi' }, ['A', 1], ['B', 2]),
  sections: [
    { id: 's', name: 'S' },
    { id: 't', name: 'T' },
  ],
} as StoredTable;
// Index 3 is `Tags`; the cases below pick `x` and `y` from these options.
plan.columns[3]!.options = ['x', 'y'];

/**
 * The change works on a copy, so that base, local and remote remain three separate tables.
 */
const changed = (change: (table: StoredTable) => void, from = plan): StoredTable => {
  const copy = copyTable(from) as StoredTable;
  change(copy);
  return copy;
};
/**
 * `row` is a position, not an id: 0 stands for `r1`. The edit is returned as a function, for
 * `changed` to apply.
 */
const cell = (row: number, field: string, value: Value) => (table: StoredTable) => {
  table.rows[row]!.values[field] = value;
};
const range = (start: number, end: number) => ({ start: `2026-01-0${start}`, end: `2026-01-0${end}` });

test('only what both changed in different ways is a conflict', () => {
  // The base has days 1 to 5. One side moves the start to 4, the other the end to 2; merging the
  // ends separately would give a range from 4 to 2, so the range has to conflict as a whole.
  const started = changed(cell(0, 'When', range(1, 5)));
  const removed = (table: StoredTable) => void table.rows.pop();
  // Name, my change, their change, and the path of the expected conflict. An empty path means that
  // both changes go together.
  const cases: [string, (t: StoredTable) => void, (t: StoredTable) => void, string][] = [
    ['other records', cell(0, 'Name', 'mine'), cell(1, 'Name', 'theirs'), ''],
    ['other cells of a record', cell(0, 'Name', 'mine'), cell(0, 'Cost', 7), ''],
    ['the same value', cell(0, 'Name', 'both'), cell(0, 'Name', 'both'), ''],
    ['a cell', cell(0, 'Name', 'mine'), cell(0, 'Name', 'theirs'), 'rows / r1 / values / Name'],
    ['both ends of a range', cell(0, 'When', range(4, 5)), cell(0, 'When', range(1, 2)), 'rows / r1 / values / When'],
    ['a list of values', cell(0, 'Tags', ['x']), cell(0, 'Tags', ['y']), 'rows / r1 / values / Tags'],
    ['a record that only one kept', removed, cell(1, 'Cost', 7), 'rows / r2'],
    ['a record that nobody changed', removed, (table) => (table.rows[1]!.audit = { modified: 5 }), ''],
    [
      'a setting',
      (table) => (table.columns[1]!.name = 'X'),
      (table) => (table.columns[1]!.name = 'Y'),
      'columns / Cost / name',
    ],
  ];
  for (const [name, mine, theirs, path] of cases) {
    const [local, remote] = [changed(mine, started), changed(theirs, started)];
    const { table, conflicts } = mergeTableDraft(started, local, remote);
    // Joined paths show more than the first: a second conflict would add a comma and fail the
    // comparison.
    expect(conflicts.map(({ path }) => path).join(), name).toBe(path);
    // The remote side stands in a conflict unless the fourth argument is true. Whole tables can be
    // compared, because in these cases nothing but the conflict differs.
    if (path) expect(canonicalTable(table!), name).toBe(canonicalTable(remote));
    if (path) expect(canonicalTable(mergeTableDraft(started, local, remote, true).table!)).toBe(canonicalTable(local));
  }
});

test('what two mean is merged, not what it is called or where it stands', () => {
  const [made] = planAndCrew();
  // Each act gets its name and position as its text, so `rename a field` in first place yields
  // `rename a field0`, which the expectations below look for.
  const after = (...names: string[]) =>
    names.reduce((table, name, at) => acted(name, table, `${name}${at}`, 'ana'), made);
  // Merges two single acts on the same table and insists that they do not conflict.
  const both = (mine: string, theirs: string) => {
    const { table, conflicts } = mergeTableDraft(made, after(mine), after(theirs));
    expect(conflicts, `${mine} + ${theirs}`).toEqual([]);
    return table!;
  };
  const field = (table: StoredTable, id: string) => table.columns.find((column) => column.id === id)!;
  const ids = (list: readonly { id: string }[]) => list.map(({ id }) => id).join(' ');

  // One side wrote the formula with the old name of the field. The merged one must keep the new
  // factor and use the new name.
  expect(field(both('change a formula', 'rename a field'), 'Twice').formula).toBe('{rename a field0} * 3');
  // The cell was filled with an option that the other side renamed, so it has to follow to the new
  // name.
  const renamed = both('pick an option', 'rename an option');
  expect([renamed.rows[1]!.values['State'], field(renamed, 'State').options![2]]).toEqual([
    'rename an option0',
    'rename an option0',
  ]);
  // The same order must come out whichever side moved the record and whichever wrote the text.
  expect(ids(both('type a report', 'move a record').rows)).toBe('r3 r1 r2');
  expect(ids(both('move a record', 'type a report').rows)).toBe('r3 r1 r2');
  expect(ids(both('add a field', 'move a field').columns)).toBe(`${ids(after('move a field').columns)} add a field0`);
  // Both sides added to the same list. It is sorted before comparing, so the order of the two
  // additions is left open.
  const colours = mergeTableDraft(made, acted('add an option', made, 'x', ''), acted('add an option', made, 'y', ''));
  expect([field(colours.table!, 'State').options!.toSorted().join(), colours.conflicts]).toEqual([
    'Done,Late,Open,x,y',
    [],
  ]);
  const pictures = mergeTableDraft(made, acted('add a picture', made, 'x', ''), acted('add a picture', made, 'y', ''));
  expect((pictures.table!.rows[0]!.values['Pictures'] as string[]).toSorted()).toEqual(['p1', 'x', 'y']);
  // The default in its cells is nobody's word.
  expect(ids(both('add a choice with a default', 'delete a record').rows)).toBe('r2 r3');
  expect(ids(both('delete a record', 'add a choice with a default').rows)).toBe('r2 r3');
});

test('tables come and go whole', () => {
  const other = changed(cell(0, 'Name', 'mine'));
  // Base, local, remote, result and number of conflicts, with null for no table. If one side
  // deleted what the other changed, the remote side stands, even when that means no table.
  const cases: [StoredTable | null, StoredTable | null, StoredTable | null, StoredTable | null, number][] = [
    [null, plan, null, plan, 0],
    [plan, null, plan, null, 0],
    [plan, other, null, null, 1],
    [plan, null, other, other, 1],
  ];
  for (const [base, local, remote, table, conflicts] of cases) {
    const merged = mergeTableDraft(base, local, remote);
    expect([merged.table, merged.conflicts.length]).toEqual([table, conflicts]);
  }
});

test('what one side deleted is not referred to by the other', () => {
  const row = { id: 'r3', values: { Name: 'C', Cost: 3 }, sectionId: 's' };
  // Local leans on what remote takes away: a new record in section `s` with a cost, a new cost in
  // `r1`, and section `t` moved into `s`.
  const local = changed((table) => {
    table.rows.push(row);
    table.rows[0]!.values['Cost'] = 9;
    table.sections![1]!.parentId = 's';
  });
  // Remote deletes section `s` and the field `Cost` with its values.
  const remote = changed((table) => {
    table.sections = [{ id: 't', name: 'T' }];
    table.columns.splice(1, 1);
    for (const { values } of table.rows) delete values['Cost'];
  });
  const theirs = mergeTableDraft(plan, local, remote);
  // The server has no value to show, since the field is gone there. The cost of the new record is
  // listed too, so it does not vanish unnoticed.
  expect(theirs.conflicts).toEqual([
    { path: 'rows / r1 / values / Cost', server: undefined, mine: 9 },
    { path: 'rows / r3 / values / Cost', server: undefined, mine: 3 },
  ]);
  // The new record survives but loses its section and its cost, which no longer exist; `t`
  // likewise loses its parent.
  expect(theirs.table!.rows[2]).toEqual({ id: 'r3', values: { Name: 'C' } });
  expect(theirs.table!.sections).toEqual([{ id: 't', name: 'T' }]);
  // Keeping my values brings the deleted field back, as a value of 9 needs a column to stand in.
  // It returns at the end of the columns.
  const mine = mergeTableDraft(plan, local, remote, true).table!;
  expect([mine.columns.at(-1)!.id, mine.rows[0]!.values['Cost']]).toEqual(['Cost', 9]);
  for (const { table } of [theirs, { table: mine }]) expect(() => validateTable(table, new Set())).not.toThrow();
});

test('sections that two people put into each other stay on the board', () => {
  const inside = (inner: number, outer: string) => (table: StoredTable) => {
    table.sections![inner]!.parentId = outer;
  };
  // Either move is fine alone, but together `s` would be in `t` and `t` in `s`. One of the two
  // parents has to go.
  const { table } = mergeTableDraft(plan, changed(inside(0, 't')), changed(inside(1, 's')));
  expect(() => validateTable(table, new Set())).not.toThrow();
  expect(table!.sections!.filter(({ parentId }) => parentId)).toHaveLength(1);
});

test('whatever two people do, the result is a table, and edits of different cells are all in it', () => {
  type Edit = { row: number; field: string; value: string };
  // No edit writes `o`, the value that the cells begin with, so every edited cell really differs
  // from the base. Emptying a cell counts as an edit too.
  const edits = fc.array(
    fc.record({ row: fc.nat(1), field: fc.constantFrom('Name', 'Other'), value: fc.constantFrom('p', 'q', '') }),
    { maxLength: 4 },
  );
  const texts = { ...plan, columns: [plan.columns[0]!, { id: 'Other', name: 'Other', type: 'text' }] } as StoredTable;
  for (const row of texts.rows) row.values = { Name: 'o', Other: 'o' };
  const make = (edits: readonly Edit[]) =>
    changed((table) => {
      for (const { row, field, value } of edits) table.rows[row]!.values[field] = value;
    }, texts);
  fc.assert(
    fc.property(edits, edits, (mine, theirs) => {
      const [local, remote] = [make(mine), make(theirs)];
      const { table, conflicts } = mergeTableDraft(texts, local, remote);
      // No edit adds, removes or moves a record, so the same position means the same record in all
      // three tables.
      texts.rows.forEach(({ id, values }, at) => {
        for (const field of Object.keys(values)) {
          const [was, l, r] = [texts, local, remote].map(({ rows }) => rows[at]!.values[field]);
          const isConflict = conflicts.some(({ path }) => path === `rows / ${id} / values / ${field}`);
          expect(isConflict).toBe(l !== was && r !== was && l !== r);
          // From `o`, the edits `p` and `q` conflict and leave the remote `q`. If remote still has
          // `o`, the local value stands, changed or not.
          expect(table!.rows[at]!.values[field]).toBe(r === was ? l : r);
        }
      });
    }),
  );
});
