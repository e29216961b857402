// What the assistant may do to tables, and what it is told.

import { expect, test } from 'vitest';
import { tableOf } from '../../../../tests/example-table.ts';
import { openTables } from '../../../../tests/tables.ts';
import type { Action } from '../../../assistant/plan/plan.ts';

/**
 * These names exist only inside the page, where functions given to `page.evaluate` run. The
 * declarations merely tell the type checker of them, so using one directly in the test's own
 * process would fail.
 */
declare const context: typeof import('./context.ts');
declare const edits: typeof import('./edits.ts');
declare const tableState: typeof import('../state/tables.ts');
/** The table as a model has seen it. */
declare let seen: ReturnType<typeof tableState.table>;
declare const tableView: typeof import('../state/view.ts');

/**
 * The keys have to match the names declared above, by which the evaluated functions reach these
 * modules.
 */
const tables = await openTables({
  context: '../src/tables/page/assistant/context.ts',
  edits: '../src/tables/page/assistant/edits.ts',
  tableState: '../src/tables/page/state/tables.ts',
  tableView: '../src/tables/page/state/view.ts',
});
const { page } = tables;
/**
 * One record, `r1`, with 8 takes, so its calculated column shows 16. The tests below count on both
 * numbers.
 */
const shots = () => tableOf('Shots', { Name: 'text', Takes: 'number', Twice: '={Takes} * 2' }, ['Stair', 8]);

/** Carries the actions out as the assistant does that has just looked. */
const apply = (...actions: Action[]): Promise<unknown> =>
  page.evaluate(
    (actions) => edits.applyTableAssistant(actions, context.tableIdentity()).catch((error: Error) => error.message),
    actions,
  );

// Stored and calculated values come apart: `Takes` stays the number 8 under `values`, while
// `Twice` is the displayed text '16' under `computed`.
test('it sees what the cells show', async () => {
  await tables.show(shots());
  const { data } = await page.evaluate(() => context.assistantTableContext());
  expect(data.table?.rows).toMatchObject([{ values: { Takes: 8 }, computed: { Twice: '16' } }]);
});

// Follows one change all the way: the answer, the stored rows, the recalculated cell, and then the
// same way back through undo.
test('it reports what storage has afterwards, and the user can take it back', async () => {
  await tables.show(shots());
  // The value is given as text, as a model may write it, and the next check finds the number 9 in
  // storage.
  expect(await apply({ kind: 'table-update-row', id: 'r1', values: { Takes: '9' } })).toMatchObject({
    verified: true,
    tables: [{ id: 'Shots', recordCount: 1 }],
  });
  expect(await tables.rows()).toEqual([{ Name: 'Stair', Takes: 9 }]);
  // Polled, because the cell may be drawn after the action has answered. 9 doubled is 18.
  await expect.poll(() => tables.cell('r1', 'Twice').textContent()).toBe('18');
  expect(await apply({ kind: 'table-undo' })).toEqual({ verified: true, undo: true });
  expect(await tables.rows()).toEqual([{ Name: 'Stair', Takes: 8 }]);
});

// The identity is taken while Shots is open and used after Days has been opened. The ids differ,
// so the renaming is refused before anything is changed.
test('it changes nothing but what it saw', async () => {
  await tables.show(shots(), tableOf('Days', { Name: 'text' }, ['Monday']));
  // Both steps run in one evaluation, so that the identity surely dates from before the switch.
  // `apply` would take a new one and prove nothing.
  const answer = await page.evaluate(async () => {
    const seen = context.tableIdentity();
    await tableState.selectTable('Days');
    const rename = { kind: 'table-settings', name: 'Weeks' };
    return edits.applyTableAssistant([rename], seen).catch((error: Error) => error.message);
  });
  expect(answer).toBe('The intended table changed. Inspect current tables and select the intended table again.');
});

// The comparison is by content: what the action would overwrite or delete is held against the copy
// that the model saw.
test('it neither writes over nor deletes what somebody has changed since its model saw it', async () => {
  await tables.show(shots());
  const change = (action: object) =>
    page.evaluate((action) => {
      // `seen` answers the same copy for any id, and `learn` replaces it after each of the
      // assistant's own changes.
      const known = { open: 'Shots', seen: () => seen, learn: (_: unknown, after: typeof seen) => (seen = after) };
      const identity = { ...context.tableIdentity(), known };
      return edits.applyTableAssistant([action as Action], identity).catch((error: Error) => error.message);
    }, action);
  // Makes `seen` a global of the page, where the functions in `change` read and replace it. It has
  // to come before the write below, so that the copy still has 8 takes.
  await page.evaluate(() => Object.assign(globalThis, { seen: tableState.table() }));
  await tables.write('r1', 'Takes', '9');
  const stale = 'This table changed. Inspect its current records before editing.';
  // Writing 12 would go over the 9 that the model never saw, as its copy says 8.
  expect(await change({ kind: 'table-update-row', id: 'r1', values: { Takes: '12' } })).toBe(stale);
  // Deleting the record or the column would take the unseen 9 along, so both count as overwriting
  // it.
  expect(await change({ kind: 'table-delete-row', ids: ['r1'] })).toBe(stale);
  expect(await change({ kind: 'table-delete-column', ids: ['Takes'] })).toBe(stale);
  // Renaming passes although `Takes` has changed, because only the values that the action writes
  // are compared.
  const rename = (Name: string) => ({ kind: 'table-update-row', id: 'r1', values: { Name } });
  expect(await change(rename('Stairs'))).toMatchObject({ verified: true });
  // Depends on `learn`: storage now says Stairs, and without the updated copy the model's Stair
  // would make this look like somebody else's change.
  expect(await change(rename('The stairs'))).toMatchObject({ verified: true });
  // A new record writes over nothing, so it has nothing to be out of date with.
  expect(await change({ kind: 'table-row', values: { Name: 'Lamp' } })).toMatchObject({ verified: true });
  expect(await tables.rows()).toEqual([{ Name: 'The stairs', Takes: 9 }, { Name: 'Lamp' }]);
});

test('deleting another table leaves the open one open, and what names no table means the one that it saw', async () => {
  await tables.show(tableOf('Days', { Name: 'text' }, ['Monday']), shots(), tableOf('Old', { Name: 'text' }));
  await page.evaluate(() => tableState.selectTable('Shots'));
  // Not awaited yet: the deletion waits for the button pressed on the next line, so awaiting it
  // here would never end.
  const deleted = apply({ kind: 'table-delete', tableId: 'Old' });
  await page.getByRole('button', { name: 'Delete table', exact: true }).click();
  expect(await deleted).toMatch(/^Verified tables: Days \[Days\], Shots/);
  expect(await page.evaluate(() => tableState.state!.tableId)).toBe('Shots');
  const rename = (more: object) =>
    page.evaluate((more) => {
      // Pretends that the model was last told of Days, while Shots is the table that is open.
      // `seen` knows nothing, so no contents are compared and only the choice of table is tested.
      const known = { open: 'Days', seen: () => undefined, learn() {} };
      const action = { kind: 'table-settings', name: 'Weeks', ...more };
      const identity = { ...context.tableIdentity(), known };
      return edits.applyTableAssistant([action], identity).catch((error: Error) => error.message);
    }, more);
  // Without a table id the action means the open table. The model takes that to be Days, the page
  // has Shots, and so it is refused.
  expect(await rename({})).toMatch('The intended table changed.');
  // Naming Days settles which table is meant, so it may be changed although it isn't open.
  expect(await rename({ tableId: 'Days' })).toMatchObject({ tables: [{ id: 'Days', name: 'Weeks' }] });
});

// The two cases are stopped at different points: the first as soon as the actions are sorted, the
// second once both deletions have been worked out but before either is stored.
for (const [name, actions, sentence] of [
  [
    'two tables at once',
    [
      { kind: 'table-create', name: 'A' },
      { kind: 'table-create', name: 'B' },
    ],
    'Create, select, reorder or delete one table, inspect its result, then edit its records.',
  ],
  [
    'deletions in two tables',
    [
      { kind: 'table-delete-row', ids: ['r1'] },
      { kind: 'table-delete-row', ids: ['r1'], tableId: 'Days' },
    ],
    'Delete referenced data one table at a time to review affected links.',
  ],
] as const)
  test(`it is refused ${name}`, async () => {
    await tables.show(shots(), tableOf('Days', { Name: 'text' }, ['Monday']));
    // `apply` turns the error into its message, so a refusal arrives as a plain string.
    expect(await apply(...actions)).toBe(sentence);
  });

test('it saves and applies views, and takes that back', async () => {
  await tables.show(shots());
  const config = { workflow: { sortColumn: 'Takes' } };
  // The answer's id is needed to apply the view, since saving and applying are separate actions.
  const saved = (await apply({ kind: 'table-view-save', name: 'By takes', view: { config } })) as { id: string };
  expect(await apply({ kind: 'table-view-apply', id: saved.id })).toMatchObject({ verified: true, viewId: saved.id });
  // Reads the view's id together with its sorting, to show that applying it had an effect and not
  // just a new id.
  const sorted = () => page.evaluate(() => [tableView.activeViewId, tableView.view.sortColumn]);
  expect(await sorted()).toEqual([saved.id, 'Takes']);
  await tables.board.frame();
  // Calls `undoAssistant` directly. It ends by choosing the view for the table again, which here
  // leaves no active view and no sorting.
  await page.evaluate(() => edits.undoAssistant());
  expect(await sorted()).toEqual(['', undefined]);
});

// The template comes from Shots with its three fields. Shots itself can't take it, as it has a
// record, but Next is empty and can.
test('it keeps the fields of a table as a template, and gives them to an empty one', async () => {
  await tables.show(tableOf('Next', { Title: 'text' }), shots());
  const { template } = (await apply({ kind: 'table-template-save', tableId: 'Shots', name: 'Plan' })) as {
    template: { id: string };
  };
  const { data } = await page.evaluate(() => context.assistantTableContext());
  expect(data.templates).toMatchObject([{ name: 'Plan' }]);
  const fill = (tableId: string) => apply({ kind: 'table-template-apply', tableId, id: template.id });
  expect(await fill('Shots')).toBe('Shots: Use templates only in a zero-record table.');
  // The existing column is reused: it keeps the id Title and takes the name Name, so that two more
  // columns make up the three.
  expect(await fill('Next')).toMatchObject({ verified: true, columns: [{ id: 'Title', name: 'Name' }, {}, {}] });
});
