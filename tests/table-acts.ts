// What members do to a project table, each act as the panel does it. `text` is one that nobody else writes.

import { withField, withNewField } from '../src/tables/changes/field-change.ts';
import type { StoredTable } from '../src/tables/changes/requests.ts';
import { deleteColumns } from '../src/tables/formulas/column-delete.ts';
import { copyTable, sectionLimit } from '../src/tables/table.ts';
import { tableOf } from './example-table.ts';

/** A table with something of everything, and one that it links to. */
export function planAndCrew(): [StoredTable, StoredTable] {
  // Some fields hang on others: Pay reads through the link Crew what the other table has under
  // Pay, and Twice is computed from Cost. The acts that delete Crew or Cost therefore take the
  // dependent field along.
  const plan = tableOf(
    'plan',
    {
      Name: 'text',
      Notes: 'longtext',
      Cost: 'number',
      State: { type: 'choice', options: ['Open', 'Done', 'Late'], colors: {}, colorize: true },
      Tags: { type: 'multi', options: ['Sky', 'Sea'], colors: {}, colorize: true },
      Who: 'person',
      At: { type: 'timecode', fps: 50 },
      Crew: { type: 'record', targetTable: 'crew' },
      Pay: { type: 'lookup', linkColumn: 'Crew', lookupColumn: 'Pay' },
      Twice: '={Cost} * 2',
      Pictures: { type: 'photos', imageAttachments: true },
      Empty: 'text',
    },
    ['A', 'Long', 1, 'Open', ['Sky'], 'ana', '00:00:01:10', ['r1'], null, null, ['p1']],
    ['B', 'Short', 2, '', [], 'ben', '00:00:01:10', []],
    ['C', '', 3, 'Done', [], '', '', ['r2']],
  ) as StoredTable;
  // Both fields are derived, so no record keeps a value of its own under their ids. Deleting a key
  // that a shorter row doesn't have does no harm.
  for (const row of plan.rows) for (const id of ['Pay', 'Twice']) delete row.values[id];
  // Two sections, so that one can be nested in the other. The first has two images, which leaves
  // `c2` to be chosen as a cover in place of `c1`, and one image to remain when the other is taken
  // away.
  plan.sections = [
    { id: 's', name: 'S', images: ['c1', 'c2'], coverImage: 'c1' },
    { id: 't', name: 'T' },
  ];
  plan.rows[0]!.sectionId = 's';
  // It belongs to `ana`: 'lock a view' locks it when she is the one who acts, and leaves it
  // unlocked for somebody else.
  plan.savedViews = [{ id: 'v', name: 'V', description: '', scope: 'team', ownerId: 'ana', locked: false, config: {} }];
  return [plan, tableOf('crew', { Name: 'text', Pay: 'number' }, ['Ana', 5], ['Ben', 6]) as StoredTable];
}

/** Changes the table given, or answers another one. */
type Act = (table: StoredTable, text: string, who: string) => unknown;

/**
 * The field has to be there. The assertion checks nothing when the code runs, so an unknown id
 * gives undefined.
 */
const field = (table: StoredTable, id: string) => table.columns.find((column) => column.id === id)!;
/**
 * Makes an act that writes straight into the table and returns nothing. The record is found by its
 * position, not by its id, so after a record was moved or deleted the same act hits another one,
 * and it throws if no record is left there.
 */
const cell = (row: number, id: string, value: (text: string) => never) => (table: StoredTable, text: string) => {
  table.rows[row]!.values[id] = value(text);
};
/**
 * Makes an act that hands `withField` a whole column: the present one, with the keys from `change`
 * laid over it. Adding the option X to Open, Done and Late thus passes all four, and keeps the
 * colours and the name.
 */
const setting =
  (id: string, change: (column: StoredTable['columns'][number], text: string) => object) =>
  (table: StoredTable, text: string) =>
    withField(table, { ...field(table, id), ...change(field(table, id), text) });
/**
 * Moves the last entry to the front: r1, r2, r3 becomes r3, r1, r2. The list mustn't be empty, or
 * an undefined entry would be put into it.
 */
const first = <E>(list: E[]): void => void list.unshift(list.pop()!);

/**
 * What an act returns decides what `acted` hands on, so those that change the table in place have
 * to return undefined. That is what `void` is for: `push` returns the new length, which would
 * otherwise be taken for the table.
 */
const acts: Readonly<Record<string, Act>> = {
  'type a name': cell(0, 'Name', (text) => text as never),
  'type into an empty cell': cell(1, 'Empty', (text) => text as never),
  'type a report': cell(0, 'Notes', (text) => text as never),
  'type a number': cell(0, 'Cost', () => 77 as never),
  'type a timecode': cell(0, 'At', () => '00:00:01:49' as never),
  'pick an option': cell(1, 'State', () => 'Late' as never),
  'pick a tag': cell(1, 'Tags', () => ['Sea'] as never),
  'assign somebody': cell(2, 'Who', () => 'cem' as never),
  'link a record': cell(1, 'Crew', () => ['r2'] as never),
  'add a picture': (table, text) => {
    // Needs a first record that already has a list of pictures, as spreading undefined into an
    // array throws.
    const { values } = table.rows[0]!;
    values['Pictures'] = [...(values['Pictures'] as string[]), text];
  },
  'add a record': (table, text) => void table.rows.push({ id: text, values: { Name: text, State: 'Late' } }),
  'delete a record': (table) => void table.rows.shift(),
  'move a record': (table) => first(table.rows),
  'add an option': setting('State', ({ options }, text) => ({ options: [...options!, text] })),
  'rename an option': setting('State', ({ options }, text) => ({ options: options!.with(2, text) })),
  'remove an option': setting('State', ({ options }) => ({ options: options!.slice(0, 2) })),
  'colour an option': setting('State', () => ({ colors: { Late: '#ff0000' } })),
  'make an option the usual one': setting('State', () => ({ default: 'Late' })),
  'add a choice with a default': (table, text) =>
    withNewField(table, { id: text, name: text, type: 'choice', options: ['x'], default: 'x' }),
  'add a field': (table, text) => withNewField(table, { id: text, name: text, type: 'text' }),
  'add a formula': (table, text) =>
    withNewField(table, { id: text, name: text, type: 'formula', formula: '{Cost} + 1' }),
  'add a lookup': (table, text) =>
    withNewField(table, { id: text, name: text, type: 'lookup', linkColumn: 'Crew', lookupColumn: 'Name' }),
  'rename a field': setting('Cost', (_, text) => ({ name: text })),
  'make a name a formula': setting('Name', () => ({ type: 'formula', formula: '{Notes} & "!"' })),
  'make an empty field one of numbers': setting('Empty', () => ({ type: 'number' })),
  'make an empty field a formula': setting('Empty', () => ({ type: 'formula', formula: '{Cost}' })),
  'change the frame rate': setting('At', () => ({ fps: 25 })),
  'change a formula': setting('Twice', () => ({ formula: '{Cost} * 3' })),
  'delete an empty field': (table) => deleteColumns(table, { id: 'Empty' }) as StoredTable,
  'delete a link and what reads it': (table) => deleteColumns(table, { ids: ['Crew', 'Pay'] }) as StoredTable,
  'delete a formula and its field': (table) => deleteColumns(table, { ids: ['Cost', 'Twice'] }) as StoredTable,
  'move a field': (table) => void table.columns.splice(2, 0, table.columns.pop()!),
  'add a section': (table, text) => void table.sections!.push({ id: text, name: text }),
  'delete a section': (table) => {
    // In a table from `planAndCrew` the first section is `s`. Its records must let go of it as
    // well, or they would name a section that is gone.
    table.sections!.shift();
    for (const row of table.rows) if (row.sectionId === 's') delete row.sectionId;
  },
  'put a record into a section': (table) => void (table.rows[1]!.sectionId = 's'),
  'nest a section': (table) => void (table.sections![0]!.parentId = 't'),
  'nest the other section': (table) => void (table.sections![1]!.parentId = 's'),
  'choose a cover': (table) => void (table.sections![0]!.coverImage = 'c2'),
  'remove a cover': (table) => void (table.sections![0]!.images = ['c1']),
  'add sections up to the limit': (table, text) => {
    // Counting starts at 2 for the two sections already there. Were the limit 5, this would add
    // those numbered 2, 3 and 4 and end at exactly five. On a table that has more sections to
    // begin with it would go past the limit.
    for (let at = 2; at < sectionLimit; at++) table.sections!.push({ id: `${text}-${at}`, name: text });
  },
  'save a view': (table, text, ownerId) =>
    void (table.savedViews = [
      ...table.savedViews!,
      { id: text, name: text, description: '', scope: 'team', ownerId, locked: false, config: {} },
    ]),
  'change a view': (table) =>
    void (table.savedViews = table.savedViews!.map((view) => ({ ...view, config: { query: 'sea' } }))),
  'lock a view': (table, _, who) =>
    void (table.savedViews = table.savedViews!.map((view) => ({ ...view, locked: view.ownerId === who }))),
  'name the table': (table, text) => void (table.name = text),
};

/**
 * In the order in which they are written above.
 */
export const actNames = Object.keys(acts);

/** The table after one of them; fails if it can't be done with the table as it is. */
export function acted(name: string, table: StoredTable, text: string, who: string): StoredTable {
  // Many acts write into what they are given, so they get a copy. An unknown name throws on the
  // next line.
  const copy = copyTable(table) as StoredTable;
  return (acts[name]!(copy, text, who) ?? copy) as StoredTable;
}
