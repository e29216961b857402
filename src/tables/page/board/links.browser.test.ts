// Records and the objects of the board that they are linked to.

import { expect, test } from 'vitest';
import { tableOf } from '../../../../tests/example-table.ts';
import { openTables } from '../../../../tests/tables.ts';
import type { BoardLink, Table } from '../../table.ts';

/**
 * These names are used inside page.evaluate, whose callbacks run in the browser. The declarations
 * only give them types; the test process itself has no such values.
 */
declare const boardSelection: typeof import('../../../canvas/page/board/selection.ts');
declare const boardCamera: typeof import('../../../canvas/page/board/camera.ts');
declare const boardEdits: typeof import('../../../canvas/page/board/edits.ts');
declare const boardScene: typeof import('../../../canvas/page/board/scene.ts');
declare const notation: typeof import('../../../../tests/notation.ts');
declare const show: typeof import('./show.ts');
declare const panel: typeof import('../panel.ts');
declare const allTables: typeof import('../state/all-tables.ts');
declare const tableView: typeof import('../state/view.ts');

const tables = await openTables({
  boardSelection: '../src/canvas/page/board/selection.ts',
  show: '../src/tables/page/board/show.ts',
  panel: '../src/tables/page/panel.ts',
  allTables: '../src/tables/page/state/all-tables.ts',
  tableView: '../src/tables/page/state/view.ts',
});
const { page, board } = tables;
const link = (id: string, kind: BoardLink['kind'] = 'item'): BoardLink => ({ id, kind });

/** A table whose first record is linked to `a`, beside a board in notation. */
async function open(objects: string, more: Partial<Table> = {}): Promise<void> {
  // The spread lets a test replace single properties, such as sections, or hand over a whole table
  // with other columns.
  const table = { ...tableOf('Shots', { Name: 'text' }, ['Stair'], ['Bowl']), ...more };
  // Set after the spread, so the first record is linked to a whatever the test has passed.
  table.rows[0]!.links = [link('a')];
  await tables.show(table);
  await page.evaluate((objects) => {
    // The scene in notation replaces the objects, while localTables comes last and keeps the table
    // that was just shown.
    Object.assign(boardScene.scene, { ...notation.scene(objects), localTables: boardScene.scene.localTables });
    boardScene.replaceScene(boardScene.scene, 'Board');
  }, objects);
  await board.frame();
}
/**
 * One list of ids for each record of the first stored table. With only Stair linked, that is
 * [['a'], []]; a record without links gives an empty list.
 */
const links = async () => (await tables.stored())[0]!.rows.map((row) => row.links?.map(({ id }) => id) ?? []);
const panelShows = () => page.isVisible('.project-table-panel');

test('a linked object is deleted only when the user agrees, and its links go with it', async () => {
  await open('a300,300 b600,300');
  // Cancel comes first and must leave the object in place, or the second round would have nothing
  // to click.
  for (const answer of ['Cancel', 'Delete']) {
    // While somebody is asked about it, it isn't there.
    await page.locator('[data-id=a]').waitFor();
    await board.click('a');
    await page.keyboard.press('Delete');
    await page.getByRole('dialog').getByRole('button', { name: answer }).click();
  }
  await expect.poll(() => board.text()).toBe('b600,300');
  // Read once, without polling: unlink clears the links before it lets the object go, so they are
  // gone by the time the board has changed.
  expect(await links()).toEqual([[], []]);
  // As long as it is gone.
  await page.keyboard.press('Control+z');
  // Polled, because the links are restored only after the board has announced the undo.
  await expect.poll(links).toEqual([['a'], []]);
  await page.keyboard.press('Control+Shift+z');
  await expect.poll(links).toEqual([[], []]);
  await expect.poll(() => board.text()).toBe('b600,300');
  // Nobody is asked about anything else.
  await board.click('b');
  // No record is linked to b, so no dialog is answered here. If one opened, the object would stay
  // and the poll below would fail.
  await page.keyboard.press('Delete');
  await expect.poll(() => board.text()).toBe('');
});

test('who wants no more questions gets none, and the links go all the same', async () => {
  await open('a300,300');
  await board.click('a');
  await page.keyboard.press('Delete');
  // The tick alone keeps nothing; it is stored when Delete is pressed.
  await page.getByLabel("Don't show this again").check();
  await page.getByRole('button', { name: 'Delete', exact: true }).click();
  await expect.poll(() => board.text()).toBe('');
  await open('a300,300');
  await board.click('a');
  await page.keyboard.press('Delete');
  // The same link as before, but no dialog is answered this time, so the deletion has to go
  // through by itself.
  await expect.poll(() => board.text()).toBe('');
  expect(await links()).toEqual([[], []]);
});

test('a copy belongs to the same records', async () => {
  await open('a300,300');
  await board.click('a');
  await page.keyboard.press('Control+d');
  // The copy gets an id that the test doesn't know, so links are counted: a alone is 1, a and its
  // copy are 2.
  const count = async () => (await links())[0]?.length;
  await expect.poll(count).toBe(2);
  // As long as it is there.
  await page.keyboard.press('Control+z');
  await expect.poll(count).toBe(1);
  await page.keyboard.press('Control+Shift+z');
  await expect.poll(count).toBe(2);
});

test('what is changed in tables when another board has come stays out of that board', async () => {
  await open('a300,300');
  const tablesThere = await page.evaluate(async () => {
    // The tables are read while the first board is open and handed to the change after the switch,
    // which is the late arrival this test is about.
    const read = await allTables.allTables();
    boardScene.replaceScene(notation.scene('b300,300'), 'Next');
    await allTables.collectionChange((copy) => ({ ...copy, name: 'Changed' }), read);
    return boardScene.scene.localTables;
  });
  // The second board came without tables, so anything found here would have been written by the
  // change meant for the first.
  expect(tablesThere).toBeUndefined();
});

test('records are linked from the menu of an object', async () => {
  await open('a300,300 b600,300');
  await board.click('b');
  // A point 50 to the right of b's position and 50 below it, turned into page coordinates for the
  // right click.
  const at = await board.at(650, 350);
  await page.mouse.click(at.x, at.y, { button: 'right' });
  await page.getByText('Link to table row…').click();
  await page.getByLabel('Bowl').check();
  await page.getByRole('button', { name: 'Apply links' }).click();
  // Stair keeps its link to a: the form changes only links to the selected object and leaves those
  // to others alone.
  await expect.poll(links).toEqual([['a'], ['b']]);
  await expect.poll(() => page.locator('.row-tags').allTextContents()).toEqual(['Stair', 'Bowl']);
});

test('whoever leaves a picture that was opened from the table is back there', async () => {
  await open('a300,300');
  await page.evaluate(() => panel.openTableRecord('Shots', 'r1'));
  expect(await panelShows()).toBe(true);
  await page.evaluate(() => show.openAsset('a'));
  // Both are read together: opening the picture has to hide the panel as well as show the review.
  expect([await panelShows(), await page.isVisible('#review')]).toEqual([false, true]);
  await page.keyboard.press('Escape');
  await expect.poll(panelShows).toBe(true);
});

test('a linked group is shown close, wherever it lies on the board', async () => {
  // The two members lie 8700 apart, so a view of the middle between them would show neither at
  // this zoom.
  await open('#g a300,300@g b9000,300');
  await page.evaluate(() => show.showGroup('g'));
  const { x, z } = await page.evaluate(() => boardCamera.camera());
  expect(z).toBe(2);
  // Where the left edge of a falls on the screen. At zoom 2 it is 600 + x, so x must be above
  // -600. Centred on the group's middle at about 4650, x would be near -9300 plus half the window,
  // far too low.
  expect(300 * z + x).toBeGreaterThan(0);
});

test('records follow the names of what they are linked to', async () => {
  await open('a300,300', tableOf('Shots', { Name: 'text', On: 'linked' }, ['Stair']));
  await page.evaluate(() => panel.openTableRecord('Shots', 'r1'));
  // Only the board's item is renamed. The table isn't touched, so the cell has to pick up the new
  // name from the board.
  await page.evaluate(() => boardEdits.edit(() => (boardScene.scene.items[0]!.name = 'Quay')));
  await expect.poll(() => tables.cell('r1', 'On').textContent()).toContain('Quay');
});

test('a group leads to the section that is linked to it', async () => {
  await open('#g a300,300@g', { sections: [{ id: 'quay', name: 'Quay' }] });
  await page.evaluate(async () => {
    await panel.openTableRecord('Shots', 'r1');
    // The section starts collapsed, so that finding it expanded at the end can only come from
    // opening it through the group.
    tableView.updateView({ sectionLinks: { quay: 'g' }, collapsed: ['quay'] });
    boardSelection.setSelection(['a'], ['g']);
    // Back to the board first, because the button pressed next belongs to the selection there.
    document.getElementById('board-tab')!.click();
  });
  await page.evaluate(() => document.getElementById('open-in-table')!.click());
  await expect.poll(() => page.getByRole('button', { name: 'Quay 0' }).getAttribute('aria-expanded')).toBe('true');
});
