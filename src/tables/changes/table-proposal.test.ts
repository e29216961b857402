/*
 * Runs lists of actions through `proposeTable` and checks either the table that comes out or the
 * sentence that refuses them. `propose` supplies the members and predictable ids, so the
 * handwritten tests can name what a plan has just created. Those tests share one small table that
 * is never rebuilt, so they count on `proposeTable` working on a copy. The property test then
 * feeds in random plans and passes each result on to `validateTable`, and the last test compares
 * the field types offered to models with those the program has.
 */
import fc from 'fast-check';
import { expect, test } from 'vitest';
import { exampleMembers, exampleTable, outcome, tableOf } from '../../../tests/example-table.ts';
import { attempt, mostly } from '../../../tests/hostile.ts';
import type { Action } from '../../assistant/plan/plan.ts';
import { offeredFieldTypes, tableBatchSchema } from '../../assistant/plan/table-batch-schema.ts';
import { types } from '../field-types.ts';
import type { Table } from '../table.ts';
import { validateTable } from '../validation/table-validation.ts';
import { proposeTable } from './table-proposal.ts';

const members = [{ id: 'ana', name: 'Ana' }];
/**
 * The tests rely on each field's ID being its name and on the first record being r1. Twice reads
 * Cost, so deleting Cost must be refused and renaming it must rewrite a formula. Noon lies in Day,
 * so putting Day into Noon would close a loop.
 */
const table: Table = {
  ...tableOf(
    'Shots',
    { Name: 'text', Cost: 'number', Twice: '={Cost} * 2', State: { type: 'choice', options: ['Open'] }, Who: 'person' },
    ['Boat', 1],
    ['Pier', 2],
  ),
  sections: [
    { id: 'day', name: 'Day' },
    { id: 'noon', name: 'Noon', parentId: 'day' },
    { id: 'night', name: 'Night' },
  ],
};
// Gives the deletion of Day a record to let go of.
table.rows[0]!.sectionId = 'day';

/** What the actions make of the table, or the sentence that refuses them. */
function propose(given: Table, ...actions: (Partial<Action> & { kind: string })[]) {
  // Counting starts again with each call and is shared by all kinds: the first field, record or
  // section made in a plan is new1, the next new2.
  let ids = 0;
  // The cast lets a test take the result apart as a table or compare it with a sentence, without
  // narrowing it first.
  return outcome(() => proposeTable(given, actions as Action[], members, () => `new${++ids}`)) as Table & string;
}

test('an action that does not fit the table is refused in one sentence', () => {
  const exists =
    'already exists. Use table-update-column with its stable ID; the primary Name text field is automatic.';
  // Already at the limits for records, fields and sections, so one more of each is refused. The
  // field added to it has a free name and a valid type, because those are checked before the
  // limit.
  const full = exampleTable(1000, 40);
  full.sections = Array.from({ length: 100 }, (_, at) => ({ id: `s${at}`, name: 'S' }));
  // Each case holds the kind, its other fields, the sentence expected and, if needed, another
  // table. Upper and lower case matter in one place and not in another: a new field called "name"
  // collides with Name, yet a record's value under "name" finds no field.
  const cases: [string, object, string, Table?][] = [
    ['table-column', { name: ' name ', fieldType: 'text' }, `Shots / name: A column named name ${exists}`],
    ['table-column', { name: 'X', fieldType: 'text' }, 'Up to 40 columns are supported.', full],
    ['table-row', { values: { name: 'x' } }, 'No column named name'],
    ['table-row', { values: { Twice: 4 } }, 'Twice is read only.'],
    ['table-row', { values: {}, sectionId: 'dusk' }, 'Choose a current section ID.'],
    ['table-row', { values: {} }, 'Up to 1,000 rows are supported.', full],
    ['table-update-row', { id: 'r1' }, 'Choose a current row and values or sectionId.'],
    ['table-update-row', { id: 'r9', values: {} }, 'Choose a current row and values or sectionId.'],
    ['table-update-row', { id: 'r1', values: { Twice: 4 } }, 'Choose an editable column: Twice'],
    ['table-update-row', { id: 'r1', values: { State: 'Gone' } }, 'Unknown option for State: Gone'],
    ['table-move-rows', { ids: ['r1', 'r9'], sectionId: '' }, 'Choose current row IDs.'],
    ['table-move-rows', { ids: ['r1'], sectionId: 'dusk' }, 'Choose a current section ID.'],
    ['table-delete-row', { ids: [] }, 'Choose current row IDs.'],
    ['table-reorder-sections', { ids: ['day', 'night'] }, 'Include every current section ID exactly once.'],
    ['table-reorder-sections', { ids: ['day', 'night', 'day'] }, 'Include every current section ID exactly once.'],
    [
      'table-update-column',
      { id: 'Cost', column: { type: 'text' } },
      'Choose a current column and editable column settings.',
    ],
    ['table-update-column', { id: 'Cost', column: { name: 'WHO' } }, 'Column name already exists.'],
    ['table-update-column', { id: 'Cost', column: { name: null } }, 'Column name cannot be cleared.'],
    [
      'table-update-column',
      { id: 'Cost', column: { prefix: '€' } },
      'Shots / Cost.prefix: Unsupported setting for number. Accepted: description, format, decimals, separator, currency.',
    ],
    [
      'table-delete-column',
      { id: 'Cost' },
      'Cannot delete Shots / Cost [Cost]. Remove or reconfigure dependent fields first: Shots / Twice [Twice] (formula; uses Shots / Cost [Cost]).',
    ],
    ['table-section', { name: ' ' }, 'Name the group.'],
    ['table-section', { name: 'S' }, 'Up to 100 named groups.', full],
    ['table-update-section', { id: 'day', patch: { id: 'x' } }, 'Choose a current named group and its details.'],
    [
      'table-update-section',
      { id: 'day', patch: { parentId: 'noon' } },
      'A section cannot contain itself or its children.',
    ],
    ['table-delete-section', { ids: ['dusk'] }, 'Choose current named groups.'],
    ['table-settings', {}, 'Name the table.'],
    ['table-settings', { name: ' ', timeZone: 'UTC' }, 'Name the table.'],
    ['table-select', { tableId: 'Shots' }, 'Apply table changes separately from canvas changes.'],
  ];
  // Several cases share a kind, so the message also prints the action to show which one failed.
  for (const [kind, action, sentence, given = table] of cases)
    expect(propose(given, { kind, ...action }), `${kind} ${JSON.stringify(action)}`).toBe(sentence);
});

test('fields come with their settings and are renamed together with their formulas', () => {
  // The second action reaches the field made by the first through new1. Its null takes away the
  // `colorize` set a step earlier, which is why the expected Mood has none.
  const { columns } = propose(
    table,
    { kind: 'table-column', name: ' Mood ', fieldType: 'choice', column: { colorize: false } },
    {
      kind: 'table-update-column',
      id: 'new1',
      column: { options: ['Calm'], colorize: null, description: 'How it feels' },
    },
    { kind: 'table-update-column', id: 'Cost', column: { name: 'Price', format: 'currency' } },
    { kind: 'table-delete-column', ids: ['Who'] },
  );
  // The primary field is skipped. Cost keeps its ID under the name Price, while the formula of
  // Twice, which refers to fields by name, changes from {Cost} to {Price}.
  expect(columns.slice(1)).toEqual([
    { id: 'Cost', name: 'Price', type: 'number', format: 'currency' },
    { id: 'Twice', name: 'Twice', type: 'formula', formula: '{Price} * 2' },
    { id: 'State', name: 'State', type: 'choice', options: ['Open'] },
    { id: 'new1', name: 'Mood', type: 'choice', options: ['Calm'], description: 'How it feels' },
  ]);
});

test('records are added, filled, moved and removed', () => {
  const named = {
    ...table,
    rows: [{ ...table.rows[0]!, primaryCell: { mode: 'builder', columns: ['Cost'] } as const }],
  };
  // Quay starts in Night and ends in Noon, and the empty record new2 is gone again by the end of
  // the plan. The text '3' has to come out as the number 3, and the name Ana as the member ID ana.
  const { rows } = propose(
    named,
    { kind: 'table-row', values: { Name: 'Quay', Cost: '3', Who: 'Ana' }, sectionId: 'night' },
    { kind: 'table-row', values: {} },
    { kind: 'table-update-row', id: 'r1', values: { Name: 'Ferry' }, sectionId: '' },
    { kind: 'table-move-rows', ids: ['new1'], sectionId: 'noon' },
    { kind: 'table-delete-row', ids: ['new2'] },
  );
  expect(rows).toEqual([
    // Its name was built from other fields, which would have hidden the new one.
    { id: 'r1', values: { Name: 'Ferry', Cost: 1 }, sectionId: '', primaryCell: { mode: 'text' } },
    { id: 'new1', values: { Name: 'Quay', Cost: 3, Who: 'ana' }, sectionId: 'noon' },
  ]);
});

test('sections are added, nested, ordered and removed, and a removed one lets go of what it held', () => {
  // The order of these actions matters: the new order names exactly the three sections that exist
  // at that point, so it would be refused before Dawn is added or while Day is still there.
  const { sections, rows, name, timeZone } = propose(
    table,
    { kind: 'table-section', name: 'Dawn', color: '#112233' },
    { kind: 'table-update-section', id: 'night', patch: { parentId: 'noon', description: 'Late' } },
    { kind: 'table-delete-section', ids: ['day'] },
    { kind: 'table-reorder-sections', ids: ['new1', 'noon', 'night'] },
    { kind: 'table-settings', timeZone: 'Europe/Berlin' },
  );
  expect(sections).toEqual([
    { id: 'new1', name: 'Dawn', color: '#112233' },
    { id: 'noon', name: 'Noon' },
    { id: 'night', name: 'Night', parentId: 'noon', description: 'Late' },
  ]);
  // The record was in Day and now has an empty section ID. A time zone given without a name leaves
  // the name alone.
  expect([rows[0]!.sectionId, name, timeZone]).toEqual(['', 'Shots', 'Europe/Berlin']);
});

const shot = 'c0ffee00-0000-4000-8000-000000000001';
/**
 * Serves both fields and sections, so a plan often carries keys that fit only the other:
 * `parentId` means nothing to a field, `formula` nothing to a section. Null is among the values
 * because it clears a field's setting.
 */
const settings = fc.dictionary(
  fc.constantFrom('name', 'options', 'formula', 'format', 'colors', 'parentId', 'description'),
  mostly(null, 'Dawn', ['Calm'], '{number} + 1'),
  { maxKeys: 2 },
);
/**
 * The same twelve kinds that `proposeTable` has a handler for, so the random plans get past the
 * check of the kind and into the handlers.
 */
const kinds =
  'column row update-row move-rows reorder-sections delete-row update-column delete-column section update-section delete-section settings';
/**
 * Only the kind is required. Anything else may be missing or belong to another kind, so the
 * handlers also meet absent fields.
 */
const hostile = fc.record(
  {
    kind: fc.constantFrom(...kinds.split(' ').map((kind) => `table-${kind}`)),
    name: mostly('Dawn'),
    id: mostly(shot, 'river', 'date', 'text', 'number'),
    ids: mostly([shot], ['river'], ['date']),
    fieldType: mostly(...types),
    options: mostly(undefined, ['Calm']),
    column: fc.oneof(settings, mostly({})),
    patch: fc.oneof(settings, mostly({})),
    values: fc.oneof(fc.dictionary(fc.constantFrom('Name', ...types), mostly('5', 'Open'), { maxKeys: 2 }), mostly({})),
    sectionId: mostly('river', '', undefined),
    timeZone: mostly(undefined, 'Europe/Berlin'),
  },
  { requiredKeys: ['kind'] },
);

test('whatever a plan holds, the table given stays, and the result can be saved or is refused in a sentence', () => {
  // One table serves all the runs, so a change that leaked into it would carry over to later
  // plans.
  const given = exampleTable(3);
  let passed = 0;
  fc.assert(
    fc.property(fc.array(hostile, { minLength: 1, maxLength: 3 }), (actions) => {
      // Ids start again for each plan, so a failing plan gives the same ids when fast-check
      // repeats or shrinks it.
      let ids = 0;
      const newId = () => `new${++ids}`;
      passed += attempt(given, [
        () => validateTable(proposeTable(given, actions as Action[], members, newId), exampleMembers),
      ]);
    }),
    { numRuns: 1000 },
  );
  // Without this floor the test would still succeed if every random plan were refused, and would
  // then say nothing about the tables that come out.
  expect(passed).toBeGreaterThan(50);
});

test('models are offered every field type', () => {
  // Sets ignore order and repetition, so the schema's own list is also held to the same length.
  expect(new Set(offeredFieldTypes)).toEqual(types);
  expect(tableBatchSchema.properties.tables.items.properties.columns.items.properties.type.enum).toHaveLength(
    types.size,
  );
});
