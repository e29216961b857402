// Edits of many records at once, and what members with assigned work may change.

import { expect, test } from 'vitest';
import { outcome, tableOf } from '../../../tests/example-table.ts';
import { copyTable, type Table } from '../table.ts';
import { editCellBatch } from '../values/cell-batch.ts';
import { explicitPrimaryCells } from '../values/primary-cells.ts';
import { moveTableRows, sectionRecord } from './row-order.ts';
import { moveSection } from './sections.ts';
import { assertAssignedChange, type WorkPolicy } from './work-policy.ts';

const options = ['Open', 'Urgent'];
const tasks = tableOf(
  'Tasks',
  {
    Name: 'text',
    Cost: 'number',
    Time: 'duration',
    Long: 'longtext',
    State: { type: 'choice', options, default: 'Open' },
    Tags: { type: 'multi', options, default: 'Urgent' },
    Photos: 'photos',
    Who: 'person',
  },
  ['A', 1, 60, '', 'Open', [], ['p1'], 'ana'],
  ['B', 2, 60, '', 'Open', [], ['p2'], 'ben'],
);
/**
 * Ana is assigned to the first record and Ben to the second, and Long is the notes field an
 * assignee may write.
 */
const policy: WorkPolicy = { assignee: 'Who', status: '', start: '', finish: '', notes: 'Long', photos: '' };

test('one value goes into all selected cells or into none', () => {
  // A cell is written as one row digit and a column, so 2Long means column Long of r2. The result
  // is the list of new values, or the message of the refusal.
  const edit = (cells: string, value: unknown, extra = {}) =>
    outcome(() => {
      // Splitting an empty text still gives one empty piece. It is dropped here, so that case
      // really passes no targets.
      const targets = cells
        .split(' ')
        .flatMap((cell) => (cell ? { rowId: `r${cell[0]}`, columnId: cell.slice(1) } : []));
      const edited = editCellBatch(tasks, targets, value, { access: 'editor', ...extra });
      return targets.map(({ rowId, columnId }) => edited.rows.find(({ id }) => id === rowId)!.values[columnId]);
    });
  // Text and longtext take one value together, but number and duration don't. Clearing isn't bound
  // to one type and also works on photos, which refuse a bulk value. Repeated tags are stored
  // once. When Ana selects Long on both records, Ben's record makes the whole edit fail, her own
  // cell included; without a known member even r1 is refused.
  const cases = [
    ['1Name 2Long', 'x', {}, ['x', 'x']],
    ['1Tags', ['Open', 'Open'], {}, [['Open']]],
    ['1Tags', ['Gone'], {}, 'Tags: Choose supported tags.'],
    ['1Photos 1Name', '', { clear: true }, [undefined, undefined]],
    ['1Photos', 'x', {}, 'Photos cannot be changed with a bulk value. Use its own editor.'],
    ['1Cost 1Time', 5, {}, 'Select cells of the same field type, or clear the selection instead.'],
    ['1State 2State', 'Gone', {}, 'State: Unknown option for State: Gone'],
    ['3Name', 'x', {}, 'A selected record or field no longer exists. Select the cells again.'],
    ['', 'x', {}, 'Select editable cells first.'],
    ['1Name', 'x', { access: 'viewer' }, 'You do not have permission to edit these cells.'],
    ['1Long', 'x', { access: 'assigned', policy, me: 'ana' }, ['x']],
    [
      '1Long 2Long',
      'x',
      { access: 'assigned', policy, me: 'ana' },
      'You cannot edit Long on this record. No selected cells were changed.',
    ],
    [
      '1Long',
      'x',
      { access: 'assigned', policy },
      'You cannot edit Long on this record. No selected cells were changed.',
    ],
  ] as const;
  for (const [cells, value, extra, expected] of cases) expect(edit(cells, value, extra), cells).toEqual(expected);
  // Name is the first column, so a value written there also has to mark the record's primary cell
  // as text.
  const named = editCellBatch(tasks, [{ rowId: 'r1', columnId: 'Name' }], 'x', { access: 'owner' });
  expect(named.rows[0]!.primaryCell).toEqual({ mode: 'text' });
});

test('a new record of a section starts with the defaults of the fields', () => {
  const table = { ...tasks, sections: [{ id: 's', name: 'S' }] };
  // Only fields with a default get a value, and the one for Tags is wrapped into a list because
  // the field holds several.
  expect(sectionRecord(table, 's', () => 'new')).toEqual({
    id: 'new',
    sectionId: 's',
    values: { State: 'Open', Tags: ['Urgent'] },
  });
  expect(outcome(() => sectionRecord(table, 'gone'))).toBe('This section no longer exists.');
  // The limit counts rows, so one row repeated 1,000 times is enough to fill the table, and the
  // next record is refused.
  const full = { ...table, rows: Array(1000).fill(table.rows[0]) };
  expect(outcome(() => sectionRecord(full))).toBe('This table already has 1,000 records.');
});

test('records move beside another one or to the end of a section', () => {
  const table = tableOf('T', { Name: 'text' }, ...'ABCD'.split('').map((name) => [name]));
  // Ids become the names, so the cases can name records by one letter and the order can be read
  // from the ids.
  for (const row of table.rows) row.id = String(row.values['Name']);
  table.sections = [
    { id: 's', name: 'S' },
    { id: 'empty', name: 'E' },
  ];
  table.rows[0]!.sectionId = table.rows[2]!.sectionId = 's';
  // A record in a section reads as A/s, one outside as B. The table starts as A/s B C/s D.
  const order = ({ rows }: Table) => rows.map(({ id, sectionId }) => id + (sectionId ? `/${sectionId}` : '')).join(' ');
  // Beside another record, the moved ones take over its section: A and C lose theirs after D, and
  // D gains s before C. With a section alone, B lands behind its last record, C, while an empty
  // section puts A at the end of the table. A record placed before itself changes nothing. Unknown
  // and repeated ids are refused.
  const cases = [
    ['AC', { afterId: 'D' }, 'B D A C'],
    ['D', { beforeId: 'C' }, 'A/s B D/s C/s'],
    ['B', { sectionId: 's' }, 'A/s C/s B/s D'],
    ['A', { sectionId: 'empty' }, 'B C/s D A/empty'],
    ['A', {}, 'B C/s D A'],
    ['A', { beforeId: 'A' }, 'A/s B C/s D'],
    ['X', {}, 'Select current records before moving them.'],
    ['AA', {}, 'Select current records before moving them.'],
    ['A', { beforeId: 'B', afterId: 'C' }, 'Choose one insertion position.'],
    ['A', { beforeId: 'X' }, 'The destination record no longer exists.'],
    ['A', { sectionId: 'X' }, 'The destination section no longer exists.'],
  ] as const;
  // The cases share one table, so moveTableRows has to return a new order without touching the
  // rows it was given.
  for (const [ids, destination, expected] of cases)
    expect(outcome(() => order(moveTableRows(table, ids.split(''), destination)))).toBe(expected);
});

test('sections move within their tree and never into themselves', () => {
  const table = tableOf('T', { Name: 'text' });
  // a holds b, which holds c; d stands beside a.
  const tree = () => [
    { id: 'a', name: 'A' },
    { id: 'b', name: 'B', parentId: 'a' },
    { id: 'c', name: 'C', parentId: 'b' },
    { id: 'd', name: 'D' },
  ];
  const own = 'A section cannot contain itself or its children.';
  // Inside an empty target means the top level. Before or after takes the target's parent, so b
  // placed after a becomes a top section and brings c along. That is also why a can't go before b:
  // its parent would be a itself.
  const cases = [
    ['c', '', 'inside', 'a a/b c d'],
    ['d', 'b', 'inside', 'a a/b b/c b/d'],
    ['d', 'b', 'before', 'a a/d a/b b/c'],
    ['b', 'a', 'after', 'a b b/c d'],
    ['a', 'c', 'inside', own],
    ['a', 'b', 'before', own],
    ['a', 'a', 'inside', 'Choose another section.'],
    ['x', 'a', 'inside', 'Choose a current section.'],
  ] as const;
  // The move is made on the table passed in, so each case gets its own tree, and the result is
  // read from there afterwards.
  for (const [id, target, mode, expected] of cases) {
    const moved = { ...table, sections: tree() };
    const result = outcome(() => moveSection(moved, id, target, mode)) ?? '';
    const text = moved.sections.map(({ id, parentId }) => (parentId ? `${parentId}/${id}` : id)).join(' ');
    // A refusal is a text and is compared first; a successful move leaves it empty, and the new
    // tree is compared instead.
    expect(result || text, `${id} ${mode} ${target}`).toBe(expected);
  }
});

test('only records that had a mode of their own are given one', () => {
  const before = tableOf('T', { Name: '={A}', A: 'text' }, ['x'], ['y']);
  before.rows[0]!.primaryCell = { mode: 'text' };
  const after = copyTable(before);
  delete after.rows[0]!.primaryCell;
  // Compared with the earlier table, only the first record is given a mode, because it had one and
  // lost it. With no earlier table, both records get formula written out.
  const modes = (previous?: Table) => explicitPrimaryCells(after, previous).rows.map((row) => row.primaryCell?.mode);
  expect([modes(before), modes()]).toEqual([
    ['formula', undefined],
    ['formula', 'formula'],
  ]);
});

test('assigned members move their own records on, step by step', () => {
  const states = ['Scheduled', 'In progress', 'Completed'];
  const table = tableOf(
    'Work',
    {
      Name: 'text',
      Who: 'person',
      State: { type: 'choice', options: states },
      Start: 'datetime',
      End: 'datetime',
      Notes: 'text',
    },
    ['A', 'ana', 'Scheduled'],
    ['B', 'ben', 'Scheduled'],
    ['C', 'ana', 'Completed'],
  );
  const work = { assignee: 'Who', status: 'State', start: 'Start', finish: 'End', notes: 'Notes', photos: '' };
  // Each edit works on its own copy, and the original stays as the state before. The change is
  // judged as made by Ana, who has the first and third records.
  const change = (edit: (table: Table) => void) => {
    const after = copyTable(table);
    edit(after);
    return outcome(() => assertAssignedChange(table, after, work, 'ana'));
  };
  const write = (row: number, values: object) => (table: Table) => Object.assign(table.rows[row]!.values, values);
  const step =
    'Move status one step at a time: Scheduled → In progress → Completed. An editor can correct earlier states.';
  const structure = 'Assigned-work access cannot change table structure, settings, record membership or ordering.';
  const finish = 'Actual finish must be on or after actual start.';
  const [early, late] = ['2024-05-01T08:00:00.000Z', '2024-05-01T09:00:00.000Z'];
  // Scheduled to In progress passes; skipping to Completed, going back from it or deleting the
  // state doesn't. A finish needs a start that isn't later, so an end alone fails too. Audit data
  // and saved views may differ, even on Ben's record, whereas row order, column names and a
  // record's colour may not.
  const cases: [(table: Table) => void, unknown][] = [
    [write(0, { State: 'In progress', Notes: 'Started' }), true],
    [write(0, { State: 'Completed' }), step],
    [write(2, { State: 'In progress' }), step],
    [(table) => delete table.rows[2]!.values['State'], step],
    [write(0, { Name: 'Z' }), 'Assigned-work access cannot change Name. Ask an editor.'],
    [
      write(1, { Notes: 'Mine' }),
      'You can update only records directly assigned to your workspace account. Crew membership does not grant edit access.',
    ],
    [write(0, { End: late }), finish],
    [write(0, { Start: late, End: early }), finish],
    [write(0, { Start: early, End: late }), true],
    [(table) => Object.assign(table.rows[1]!, { audit: { modified: 5 } }), true],
    [(table) => Object.assign(table, { savedViews: [] }), true],
    [(table) => table.rows.reverse(), structure],
    [(table) => Object.assign(table.columns[0]!, { name: 'Title' }), structure],
    [
      (table) => Object.assign(table.rows[0]!, { color: '#ffffff' }),
      'Assigned-work access cannot change record identity, Sections, linked assets or management settings.',
    ],
  ];
  for (const [edit, expected] of cases) expect(change(edit), String(edit)).toBe(expected);
  // Before and after are the same table here, so the refusal comes from the absent policy and not
  // from a change.
  expect(outcome(() => assertAssignedChange(table, table, undefined, 'ana'))).toBe(
    'Assigned-work access needs an owner-configured work policy for this table.',
  );
});
