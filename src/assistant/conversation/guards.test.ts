/*
 * Exercises three guards: which moves are refused for want of coordinates, which edits are too
 * much for the small model, and what the main model is told when it takes over. The first two run
 * lists of cases, each with the refusal expected or undefined where the plan has to pass. The
 * third compares the checkpoint that comes back. The tests share only constant data, so they can
 * run in any order.
 */
import { expect, test } from 'vitest';
import type { Table } from '../../tables/table.ts';
import type { Conversation, Job } from './conversation.ts';
import { assertDestination, assertNarrowPlan, fallbackCheckpoint } from './guards.ts';

test('a plain move needs the coordinates of this very request', () => {
  const move = { kind: 'move', ids: ['a'], x: 120, y: -40.5 };
  const patch = (fields: object) => ({ kind: 'update', id: 'a', patch: fields });
  // The third value is the coordinate reported missing; x is looked for before y. “x=120.5” and
  // “x=1200” fail because the number goes on after 120, and “box: 120” because x has to begin a
  // word. The point after “-40.5” only ends the sentence. A patch of sizes has no coordinates to
  // check, and `align` isn't a plain move, so its x is ignored.
  const cases: [object, string, 'x' | 'y' | undefined][] = [
    [move, 'Move it to x: 120 and y=-40.5.', undefined],
    [move, 'X = 120, Y = -40.5', undefined],
    [move, 'x=120.5 y=-40.5', 'x'],
    [move, 'x=1200 y=-40.5', 'x'],
    [move, 'box: 120 y=-40.5', 'x'],
    [move, 'x=120, and somewhat higher', 'y'],
    [patch({ w: 10, h: 10 }), 'Make it smaller.', undefined],
    [patch({ x: 7 }), 'Make it smaller.', 'x'],
    [{ kind: 'align', x: 7 }, 'Align them.', undefined],
  ];
  for (const [action, text, missing] of cases) {
    const check = () => assertDestination({ actions: [{ ...action }] }, text);
    if (!missing) expect(check, text).not.toThrow();
    else expect(check, text).toThrow(expect.objectContaining({ code: 'NEEDS_DESTINATION' }));
    if (missing) expect(check).toThrow(`with ${missing} coordinates`);
  }
});

/**
 * The first column can be found as “name” or “Name” and has a simple type. The second has a type
 * that isn't among the simple ones.
 */
const table: Table = {
  id: 'shots',
  name: 'Shots',
  columns: [
    { id: 'name', name: 'Name', type: 'text' },
    { id: 'c2', name: 'Crew', type: 'person' },
  ],
  rows: [{ id: 'r1', values: {} }],
};
const edit = (values: object, id = 'r1') => ({ kind: 'table-update-row', tableId: 'shots', id, values });

test('the small model changes simple values of existing records', () => {
  const tooMuch = 'This request exceeds the narrow existing-record edit scope.';
  // Plans refused with `tooMuch` fail by their shape, before the table is read: none or six
  // actions where one to five may stand, another kind, three values where two may, or a list as a
  // value. The last three have the right shape and fail against the table. Empty values are
  // allowed, so “r2” is refused for its record alone.
  const cases: [object[], string | undefined][] = [
    [[edit({ Name: 'River' }), edit({ name: null })], undefined],
    [[], tooMuch],
    [Array(6).fill(edit({})), tooMuch],
    [[{ ...edit({}), kind: 'table-row' }], tooMuch],
    [[edit({ a: 1, b: 2, c: 3 })], tooMuch],
    [[edit({ name: ['River'] })], tooMuch],
    [[edit({}, 'r2')], 'Shots.record: Choose current active-table record IDs.'],
    [[edit({ Title: 'River' })], 'Shots / Title.values: Choose Name or Crew.'],
    [[edit({ Crew: 'ana' })], 'Shots / Crew: Complex field needs Orvik.'],
  ];
  for (const [actions, refusal] of cases) {
    const check = () => assertNarrowPlan({ actions }, { data: { table: { table } } });
    if (refusal) expect(check).toThrow(refusal);
    else expect(check).not.toThrow();
  }
  // An empty board is not the same as none: without the second argument the check would end after
  // the shape.
  expect(() => assertNarrowPlan({ actions: [edit({})] }, {})).toThrow('Choose an active table before a narrow edit.');
});

test('the main model learns which jobs of its request are done', () => {
  const job = (id: string, changes: Partial<Job> = {}): [string, Job] => [
    id,
    { id, name: 'edit_board', status: 'completed', boardKey: 'b', requestId: 'first', ...changes },
  ];
  // 23 jobs count: 22 of the request being continued and one of its own. The last 20 are kept, so
  // call0 to call2 drop out, leaving call3 to call21 and “last”. The three others differ in board,
  // status or request.
  const conversation: Conversation = {
    boardKey: 'b',
    messages: [],
    jobs: Object.fromEntries([
      ...Array.from({ length: 22 }, (_, index) => job(`call${index}`)),
      job('other board', { boardKey: 'c' }),
      job('failed', { status: 'failed' }),
      job('other request', { requestId: 'older' }),
      job('last', { requestId: 'second' }),
    ]),
  };
  const run = {
    id: 'second',
    started: 0,
    boardKey: 'b',
    continuationOf: 'first',
    nativeFailure: { message: 'No.', status: 400 },
  };
  const { reason, completedJobs } = fallbackCheckpoint(conversation, run);
  expect(reason).toMatchObject({ message: 'No.', status: 400 });
  expect(completedJobs.map(({ id }) => id)).toEqual([
    ...Array.from({ length: 19 }, (_, index) => `call${index + 3}`),
    'last',
  ]);
});
