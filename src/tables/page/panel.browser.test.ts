/*
 * Tries the tables panel as a user would, from typing and undoing to failed saves, deletions, and
 * moving between tables and boards. The tests share one page, so each shows its own tables first,
 * and whatever a test changes in the page itself it must put back. Most steps go through clicks
 * and keys; evaluate is used for states a user can't easily bring about, such as a full disk or
 * somebody else's change. Results are read from the stored rows as well as the screen, by polling
 * wherever saving or painting takes time.
 */
import { expect, test } from 'vitest';
import { tableOf } from '../../../tests/example-table.ts';
import { openTables } from '../../../tests/tables.ts';
import type { LocalTables } from '../changes/local-tables.ts';
import type { Table } from '../table.ts';

/**
 * The modules live in the page; here only their types are known, so they are used inside evaluate
 * alone.
 */
declare const tableState: typeof import('./state/tables.ts');
declare const boardScene: typeof import('../../canvas/page/board/scene.ts');
declare const notation: typeof import('../../../tests/notation.ts');
declare const boardSelection: typeof import('../../canvas/page/board/selection.ts');

const tables = await openTables({ boardSelection: '../src/canvas/page/board/selection.ts' });
const { page, board } = tables;
const status = () => page.textContent('.project-save-status');
const dialog = page.locator('dialog[open]');

/**
 * A function, so that every call builds a new table and no test gets one that another has altered.
 */
const shots = (): Table => tableOf('Shots', { Name: 'text', Takes: 'number' }, ['Stair', 8], ['Bowl', 17]);
const takes = async () => (await tables.rows()).map((row) => row['Takes']);

test('what is typed into a cell is stored with the board, and can be taken back', async () => {
  await tables.show(shots());
  // Makes three steps of history, 8 to 9, 9 to 10 and 10 to 11. Three undos therefore lead back to
  // 8, and one redo to 9.
  for (const text of ['9', '10', '11']) await tables.write('r1', 'Takes', text);
  expect(await takes()).toEqual([11, 17]);
  // Faster than each step is stored.
  for (let step = 0; step < 3; step++) await page.keyboard.press('Control+z');
  await expect.poll(takes).toEqual([8, 17]);
  await page.keyboard.press('Control+Shift+z');
  await expect.poll(takes).toEqual([9, 17]);
  await tables.saved();
  expect(await tables.cell('r1', 'Takes').textContent()).toBe('9');
  // The keys go on from where they were.
  await page.keyboard.type('5');
  await page.keyboard.press('Enter');
  // The last write left r2 active, so the 5 was added to its 17.
  await expect.poll(takes).toEqual([9, 175]);
  expect(board.faults).toEqual([]);
});

test('what an undo changes comes into view, in whatever table it lies', async () => {
  // Record ids count from 1 and the numbers from 0: r200 holds 199. The table is long enough that
  // its end is not drawn while the beginning is in view.
  const rows = Array.from({ length: 200 }, (_, at) => [`Shot ${at}`, at]);
  await tables.show(tableOf('Shots', { Name: 'text', Takes: 'number' }, ...rows), tableOf('Crew', { Name: 'text' }));
  await tables.cell('r1', 'Takes').click();
  await page.keyboard.press('Escape');
  await page.keyboard.press('Control+End');
  // Empties the last cell of the last record, the change that is to be undone from far away.
  await page.keyboard.press('Delete');
  await tables.saved();
  await page.keyboard.press('Control+Home');
  const last = tables.cell('r200', 'Takes');
  // Only once the cell has left the page does its return prove that the undo scrolled to it.
  await last.waitFor({ state: 'detached' });
  await page.keyboard.press('Control+z');
  await expect.poll(() => last.textContent()).toBe('199');
  await page.evaluate(() => tableState.selectTable('Crew'));
  await board.frame();
  // Pressed in Crew, so the redo has to bring back Shots before the emptied cell can be seen.
  await page.keyboard.press('Control+Shift+z');
  await expect.poll(() => last.textContent()).toBe('');
});

test('a press on a cell is no reason to stop undoing', async () => {
  await tables.show(shots());
  await tables.write('r1', 'Takes', '9');
  await tables.cell('r2', 'Name').click();
  await page.keyboard.press('Control+z');
  await expect.poll(takes).toEqual([8, 17]);
  // What was typed is the field's to take back.
  await tables.cell('r2', 'Name').click();
  await page.keyboard.type('s');
  // Inside a cell being written in, the keys belong to the text. A redo of the table would have
  // turned the 8 into 9 again.
  await page.keyboard.press('Control+Shift+z');
  expect(await takes()).toEqual([8, 17]);
  await page.keyboard.press('Escape');
});

test('a value typed while an undo is under way comes after it', async () => {
  await tables.show(shots());
  await tables.write('r1', 'Takes', '9');
  // Both calls run within one evaluate, because a round trip between them could let the undo
  // finish first. The timeout gives it just enough time to begin.
  await page.evaluate(async () => {
    const undone = tableState.tableHistory('undo');
    await new Promise((passed) => setTimeout(passed));
    await tableState.mutate((table) => (table.rows[1]!.values['Takes'] = 18));
    await undone;
  });
  // Neither change swallowed the other: the undo restored 8 and the new value 18 stayed.
  expect(await takes()).toEqual([8, 18]);
});

test('keys in the panel never change the board behind it', async () => {
  await tables.show(shots());
  await page.evaluate(() => {
    // The board needs a selected picture, or the keys would have nothing to delete or duplicate.
    boardScene.scene.items.push(notation.scene('a300,300').items[0]!);
    boardSelection.setSelection(['a']);
  });
  await page.focus('.table-board-toggle');
  for (const key of ['Delete', 'Backspace', 'Control+d']) await page.keyboard.press(key);
  // With the focus on no control, Delete goes to the body, where a shortcut of the board could
  // most easily catch it.
  await page.evaluate(() => (document.activeElement as HTMLElement).blur());
  await page.keyboard.press('Delete');
  expect(await board.text()).toBe('a300,300');
});

test('tables that open by themselves leave the keyboard to whoever is writing', async () => {
  await tables.show(shots());
  await page.evaluate(() => tableState.close());
  await page.evaluate(() => document.body.append(Object.assign(document.createElement('textarea'), { id: 'letter' })));
  await page.focus('#letter');
  await page.keyboard.type('The b');
  // If resuming took the focus, the letters that follow would miss the text field and it would
  // still say The b.
  await page.evaluate(() => tableState.resume());
  await page.keyboard.type('owl');
  expect(await page.inputValue('#letter')).toBe('The bowl');
  // The page is shared, so the field must not stay for the next test.
  await page.evaluate(() => document.getElementById('letter')!.remove());
});

test('what can not be saved is kept, and sent again when the user asks for it', async () => {
  await tables.show(shots());
  await page.evaluate(() => {
    const page = globalThis as unknown as { board: Record<string, unknown> };
    const working = page.board;
    const autosave = async () => ({ ok: false, error: 'The disk is full.' });
    // Replaces autosave alone and passes everything else on to the working object, so only saving
    // fails. The room event, sent later by this test, puts the original back.
    page.board = new Proxy(working, { get: (_, name) => (name === 'autosave' ? autosave : working[name as string]) });
    addEventListener('room', () => (page.board = working), { once: true });
  });
  await tables.cell('r1', 'Takes').click();
  await page.keyboard.press('Control+a');
  await page.keyboard.type('9');
  await page.keyboard.press('Enter');
  const alert = page.getByRole('alert').filter({ hasText: 'retained' });
  await expect.poll(() => alert.textContent()).toContain('The disk is full. Your unsaved changes are retained.');
  // The typed value stays in the cell although it could not be stored.
  expect(await tables.cell('r1', 'Takes').textContent()).toBe('9');

  // Whoever tries to make a section twice gets one.
  await page.locator('.table-sidebar-toggle').click();
  await page.getByRole('button', { name: 'New section' }).click();
  await page.getByLabel('Section name').fill('Day');
  const create = page.getByRole('button', { name: 'Create section' });
  // Each try fails and leaves the form open. The trial click presses nothing; it only waits until
  // the button can be pressed again, so the next try isn't lost.
  for (let tries = 0; tries < 2; tries++) {
    await create.click();
    await page.getByText('Could not save. Your entries are still here; try again.').waitFor();
    await create.click({ trial: true });
  }
  await page.getByRole('button', { name: 'Cancel' }).click();
  await page.locator('.table-sidebar-toggle').click();
  await page.evaluate(() => dispatchEvent(new Event('room')));
  // Storing works again by now, but the alert stays until the user asks for another attempt.
  await page.getByRole('button', { name: 'Retry save' }).click();
  await alert.waitFor({ state: 'hidden' });
  await tables.saved();
  expect([await takes(), await alert.isVisible(), await status()]).toEqual([[9, 17], false, 'Saved']);
  // The list must match in length too, so two failed tries have left one section and not two.
  expect((await tables.stored())[0]!.sections).toMatchObject([{ name: 'Day' }]);
});

test('a deletion says what it takes along, and doesn’t happen when the user declines', async () => {
  const plan = tableOf('Plan', { Name: 'text', Shot: { type: 'record', targetTable: 'Shots' } }, ['Monday', ['r2']]);
  await tables.show(shots(), plan);
  const removeBowl = () => {
    // Not awaited: evaluate would wait for a returned promise, while the change itself waits for
    // an answer in the dialog that only this test can give.
    void tableState.mutate((table) => void table.rows.pop());
  };
  await page.evaluate(removeBowl);
  await dialog.waitFor();
  expect(await dialog.textContent()).toContain('Delete 1 record(s). 1 incoming record link(s) will be cleared.');
  await page.getByRole('button', { name: 'Cancel' }).click();
  // After declining, the record is still there with its 17, and the link from Plan has not been
  // touched.
  await expect.poll(status).toBe('Change cancelled.');
  expect(await tables.cell('r2', 'Takes').textContent()).toBe('17');

  await page.evaluate(removeBowl);
  await page.getByRole('button', { name: 'Delete and update links' }).click();
  await tables.saved();
  // Accepting removes Bowl and empties the link in Monday, while Monday itself stays.
  expect([await takes(), await tables.rows(1)]).toEqual([[8], [{ Name: 'Monday', Shot: [] }]]);
});

test('tables are made, renamed, put in order and deleted from their list', async () => {
  await tables.show();
  await page.getByRole('button', { name: 'New table' }).first().click();
  // Enter without a name leaves the form open, since the name typed next still gets into it.
  await page.keyboard.press('Enter');
  await page.keyboard.type('Shots');
  await page.keyboard.press('Enter');
  await expect.poll(() => page.inputValue('[aria-label="Active table name"]')).toBe('Shots');
  await page.getByRole('button', { name: 'Add first record' }).click();
  // The new record is ready for writing at once, without a click on its cell.
  await page.keyboard.type('Stair');
  await page.keyboard.press('Enter');
  await tables.saved();
  expect(await tables.rows()).toEqual([{ Name: 'Stair' }]);

  await page.click('.table-sidebar-toggle');
  const names = () => page.locator('.side-name').allTextContents();
  await page.getByRole('button', { name: 'New table' }).first().click();
  await page.keyboard.type('Days');
  await page.keyboard.press('Enter');
  await expect.poll(names).toEqual(['Shots', 'Days']);
  // Opens the menu of one table and chooses from it. The exact name keeps similar labels from
  // matching.
  const options = async (table: string, button: string) => {
    await page.getByLabel(`Table options: ${table}`).click();
    await page.getByRole('button', { name: button, exact: true }).click();
  };
  await options('Days', 'Move up');
  await expect.poll(names).toEqual(['Days', 'Shots']);
  await options('Shots', 'Delete table…');
  await page.getByRole('button', { name: 'Delete table', exact: true }).click();
  await expect.poll(names).toEqual(['Days']);
  await page.keyboard.press('Control+z');
  // The undo brings back the table and also its place after Days, not just its records.
  await expect.poll(names).toEqual(['Days', 'Shots']);
});

test('a board whose last table was deleted asks for the next', async () => {
  await tables.show(tableOf('Days', { Name: 'text' }));
  await page.click('.table-sidebar-toggle');
  await page.getByLabel('Table options: Days').click();
  await page.getByRole('button', { name: 'Delete table…' }).click();
  await page.getByRole('button', { name: 'Delete table', exact: true }).click();
  // The form comes by itself after the deletion. Escape dismisses it, and the empty board must
  // then say so and offer no view to switch to.
  await page.getByLabel('Name your table').waitFor();
  await page.keyboard.press('Escape');
  await expect.poll(() => page.getByRole('tab', { name: 'Kanban' }).isDisabled()).toBe(true);
  await page.getByText('This board has no tables yet.').waitFor();
});

test('on a board of this computer, what needs a team opens, and says so', async () => {
  await tables.show(tableOf('Days', { Name: 'text', Day: 'date' }));
  await page.click('.table-sidebar-toggle');
  // Each dialog is closed before the next round, as it would otherwise cover the buttons.
  for (const name of ['Calendar sync…', 'Assigned-work settings…', 'Share reference records…']) {
    await page.getByRole('button', { name }).click();
    await dialog.getByText('This operation needs a cloud board.').waitFor();
    await page.keyboard.press('Escape');
  }
});

test('the first table, made by somebody else since the panel was closed, shows as it opens', async () => {
  await tables.show();
  await page.getByText('This board has no tables yet.').waitFor();
  await page.click('#board-tab');
  await page.evaluate(
    (text) => {
      // Writes into the scene directly, past the panel, as a change from elsewhere would arrive.
      // The higher revision goes with the new table, so the panel has to read again instead of
      // showing the empty state it had before.
      const store = boardScene.scene.localTables as LocalTables;
      boardScene.scene.localTables = { ...store, revision: 1, tables: [{ table: JSON.parse(text), revision: 0 }] };
    },
    JSON.stringify({ sections: [], savedViews: [], ...shots() }),
  );
  await page.click('#organize-tab');
  await expect.poll(() => page.locator('.project-table-panel td[data-row]').count()).toBeGreaterThan(0);
  expect(await page.getByText('This board has no tables yet.').isVisible()).toBe(false);
});

test('another board takes its own tables along', async () => {
  await tables.show(shots());
  // Only the board is replaced. The panel must close with it, and opening it again must not show
  // Shots.
  await board.show('a300,300');
  expect(await page.isVisible('.project-table-panel')).toBe(false);
  await page.mouse.move(600, 1);
  await page.click('#organize-tab');
  await page.getByText('This board has no tables yet.').waitFor();
});

test('tables that can not be read leave the board in view, with the reason', async () => {
  await tables.show(shots());
  await board.show('a300,300');
  await page.evaluate(() => {
    // Makes the next opening fail with a known message, which then has to appear word for word
    // while the panel stays closed.
    tableState.getWorkspace().open = () => Promise.reject(new Error('The service is busy.'));
    document.getElementById('organize-tab')!.click();
  });
  await expect.poll(() => page.textContent('#toast')).toBe('The service is busy.');
  expect(await page.isVisible('.project-table-panel')).toBe(false);
});

test('over the board, nothing is pasted onto it, and Ctrl+S saves it', async () => {
  await tables.show(shots());
  const before = await board.text();
  await page.evaluate(() => {
    document.getElementById('viewport')!.focus();
    // A paste made by hand needs no access to the real clipboard. The tab between the two values
    // makes it look like cells copied from a sheet.
    const clipboardData = new DataTransfer();
    clipboardData.setData('text/plain', 'Stair\t8');
    const paste = new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true });
    document.getElementById('titlebar')!.dispatchEvent(paste);
    // The changed title is the trace that the board's own save button was pressed; the listener
    // goes after one click.
    document.getElementById('save')!.addEventListener('click', () => (document.title = 'saved'), { once: true });
  });
  // A letter is pressed after the paste, so the comparison covers shortcuts of the board as well.
  await page.keyboard.press('n');
  expect(await board.text()).toBe(before);
  await tables.cell('r1', 'Takes').click();
  await page.keyboard.press('Control+s');
  expect(await page.title()).toBe('saved');
});

test('names from right to left stay whole in the sentences around them', async () => {
  // Mixes Hebrew letters with digits and brackets, which take their direction from the text around
  // them and would be displaced in an English sentence without isolation.
  const name = 'לוח 12 (חדש)';
  const table = tableOf('Shots', { Name: { name }, Kind: { name: 'Kind', type: 'choice', options: [name] } }, [
    name,
    name,
  ]);
  const savedViews = [{ id: 'v', name, description: '', scope: 'team', locked: false, config: {} }];
  // The same name serves as table, field, option, value, section and view, so it turns up in many
  // kinds of sentences.
  await tables.show({ ...table, name, sections: [{ id: 's', name }], savedViews } as Table);
  // Requires more than twelve whole occurrences first; an empty list of broken ones would mean
  // nothing if the name hardly appeared.
  await expect.poll(async () => (await board.among(name)).whole).toBeGreaterThan(12);
  expect((await board.among(name)).broken).toEqual([]);
  await page.click('[data-column="Name"] .project-column-title');
  await dialog.waitFor();
  expect((await board.among(name)).broken).toEqual([]);
  await page.keyboard.press('Escape');
});

test('a form that lacks something waits for it, and says no more than that', async () => {
  await tables.show(shots());
  await page.getByLabel('Select row Stair').check();
  await page.getByText('Move to section').click();
  const apply = dialog.getByText('Apply');
  // Applied with the name still missing. The focus must go to that field, and the alert must stay
  // empty.
  await apply.click();
  const focused = () => page.evaluate(() => (document.activeElement as HTMLInputElement).labels?.[0]?.textContent);
  // The alert is looked for even when hidden, since an empty one may not be shown.
  expect([await focused(), await dialog.getByRole('alert', { includeHidden: true }).textContent()]).toEqual([
    'New section name',
    '',
  ]);
  // Typed without a click, which works only because the failed attempt put the focus in the field.
  await page.keyboard.type('Day one');
  await apply.click();
  await expect.poll(() => dialog.count()).toBe(0);
  expect((await tables.stored())[0]!.sections).toMatchObject([{ name: 'Day one' }]);
});
