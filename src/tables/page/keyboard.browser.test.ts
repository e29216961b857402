/*
 * Presses real keys in a browser and checks that they change the cell, field or list in use, and
 * nothing on the board behind. One page serves the tests in turn, and each begins with show, so it
 * starts from its own records. Keys go in through one helper; the outcome is read from the rows
 * once they are saved, or polled for. A click followed by Escape leaves a cell selected without
 * being written in, the state from which many of these tests start.
 */
import { expect, test } from 'vitest';
import { tableOf } from '../../../tests/example-table.ts';
import { item } from '../../../tests/small-scene.ts';
import { openTables } from '../../../tests/tables.ts';
import { walk } from '../../../tests/walk.ts';

/**
 * These names exist only inside the page. Here they have types but no values, so they can be used
 * only in functions handed to evaluate.
 */
declare const tableState: typeof import('./state/tables.ts');
declare const selection: typeof import('../../canvas/page/board/selection.ts');
declare const boardEdits: typeof import('../../canvas/page/board/edits.ts');
declare const boardScene: typeof import('../../canvas/page/board/scene.ts');

const view = await openTables({ selection: '../src/canvas/page/board/selection.ts' });
const { page, board } = view;

const shots = tableOf(
  'Shots',
  {
    Name: 'text',
    Takes: 'number',
    State: { type: 'choice', options: ['Open', 'Done'] },
    Due: 'date',
    Done: 'checkbox',
  },
  ['Stair', 8],
  ['Bowl', 17],
);

/**
 * Each press is awaited before the next, so the page gets them in order. A spread string such as
 * ...'Hall' arrives as single letters.
 */
const keys = async (...all: string[]) => {
  for (const key of all) await page.keyboard.press(key);
};
const names = async () => (await view.rows()).map(({ Name }) => Name);

test('keys are for what has the focus: the details of a record, an edge, or a cell', async () => {
  await view.show(shots);
  await view.cell('r1', 'Name').click();
  await keys('Escape', 'Shift+F10');
  await page.getByRole('menuitem', { name: 'Row details / linked assets' }).click();
  const details = page.getByRole('region', { name: 'Record details' });
  await details.waitFor();
  // Nothing has been chosen there yet.
  await keys('Backspace', 'Delete', 'x', 'Control+a', 'Backspace');
  // A collapsed selection shows that Ctrl+A marked nothing of the page while no field had the
  // focus.
  expect(await page.evaluate(() => getSelection()!.isCollapsed)).toBe(true);
  await details.getByText('Name', { exact: true }).click();
  // Replaces the whole name. Tab takes the focus to the next field, and the last Ctrl+A must mark
  // that one without changing it.
  await keys('Control+a', 'Backspace', ...'Hall', 'Tab', 'Control+a');
  await view.saved();
  expect(await view.rows()).toMatchObject([
    { Name: 'Hall', Takes: 8 },
    { Name: 'Bowl', Takes: 17 },
  ]);
  // Marked words are copied, not the cell behind them.
  await details.locator('summary').evaluate((words) => getSelection()!.selectAllChildren(words));
  const isCopied = await page.evaluate(() => {
    // An event made by hand shows who handles it: if the tables had taken the copy for their cell,
    // they would have prevented the default.
    const event = new ClipboardEvent('copy', { clipboardData: new DataTransfer(), bubbles: true, cancelable: true });
    getSelection()!.anchorNode!.parentElement!.dispatchEvent(event);
    return event.defaultPrevented;
  });
  expect(isCopied).toBe(false);
  await keys('Escape');
  await details.waitFor({ state: 'hidden' });

  // The way back leads to the cell.
  await keys('ArrowDown', '!', 'Enter');
  await page.click('.table-sidebar-toggle');
  await page.locator('.project-sidebar-divider').focus();
  // Neither Delete may empty the active cell: the first is pressed on the divider, the second on
  // whatever Tab reached in the main part.
  await keys('Delete', 'Tab', 'Delete');
  expect(await page.locator('.project-main :focus').count()).toBe(1);
  await page.click('.table-sidebar-toggle');
  await view.saved();
  // The arrow went from r1 to r2, where the typed mark was added to Bowl, and both deletions left
  // it there.
  expect(await names()).toEqual(['Hall', 'Bowl!']);
});

test('no key reaches the board behind the tables', async () => {
  await view.show(shots);
  await view.cell('r1', 'Name').click();
  await keys('Escape');
  await page.evaluate(
    (picture) => {
      // A selected picture gives Delete and Ctrl+D something to spoil on the board; without it the
      // comparison would prove little.
      boardEdits.edit(() => boardScene.scene.items.push(picture));
      selection.setSelection([picture.id]);
    },
    item('a', { x: 300, y: 300 }),
  );
  const before = await board.text();
  await page.locator('#titlebar').click({ position: { x: 400, y: 4 } });
  await keys('ArrowDown', 'Delete');
  await view.saved();
  // The bar has nothing to do with them, the active cell has.
  expect([await board.text(), await names()]).toEqual([before, ['Stair', undefined]]);
  // A focused button keeps the keys to itself, so this time even the active cell must stay as it
  // is.
  await page.locator('#titlebar button:visible').first().focus();
  await keys('Delete', 'v', 'Control+d');
  expect([await board.text(), await names()]).toEqual([before, ['Stair', undefined]]);
});

test('Ctrl+A marks nothing in a cell that is only selected', async () => {
  await view.show(shots);
  await view.cell('r1', 'Name').click();
  await keys('Escape', 'Control+a', 'x', 'Enter');
  await view.saved();
  // Had Ctrl+A marked the text, the x would have replaced it; it was added at the end instead.
  expect(await names()).toEqual(['Stairx', 'Bowl']);
});

test('Tab takes what was typed into a list, and goes on with the next field', async () => {
  const fields = {
    Name: 'text',
    Client: { type: 'record', targetTable: 'Clients' },
    Takes: 'number',
    Tags: { type: 'multi', options: ['Red', 'Blue'] },
    Note: 'text',
  } as const;
  await view.show(tableOf('Shots', fields, ['Stair']), tableOf('Clients', { Name: 'text' }, ['Paper Moon'], ['Tide']));
  await view.cell('r1', 'Name').click();
  // Pap picks Paper Moon, whose id is r1, then 9 goes into Takes and Red into Tags. Shift+Tab and
  // Tab leave the list and come back to it.
  await keys('Escape', 'Tab', ...'Pap', 'Enter', 'Tab', '9', 'Tab', ...'red', 'Enter', 'Shift+Tab', 'Tab');
  // Typing red again must not take Red out. Tab goes on to Note for the a, Shift+Tab returns for
  // Blue, and the b joins the a to make ab.
  await keys(...'red', 'Tab', 'a', 'Shift+Tab', ...'blue', 'Tab', 'b', 'Enter');
  await view.saved();
  expect(await view.rows()).toEqual([{ Name: 'Stair', Client: ['r1'], Takes: 9, Tags: ['Red', 'Blue'], Note: 'ab' }]);
  // Still two clients: the typed letters chose a record and made no new one.
  expect(await view.rows(1)).toHaveLength(2);
});

test('the keys lead into a table, and to what a search has found', async () => {
  await view.show(shots, tableOf('Crew', { Who: 'text' }, ['Ana'], ['Ben'], ['Kim']));
  // The first arrow enters the table at Stair, the second goes to Bowl.
  await keys('ArrowDown', 'ArrowDown', '!', 'Enter');
  // From the search field the arrow leads to the only record found, so the question mark lands on
  // Stair.
  await keys('Control+f', ...'Stair', 'ArrowDown', '?', 'Enter');
  await expect.poll(names).toEqual(['Stair?', 'Bowl!']);
  await page.getByLabel('Find in table').fill('');
  await keys('ArrowDown', 'ArrowDown');
  // Switches tables without a click, so no cell of Crew has been touched when the arrow comes; it
  // has to enter at Ana.
  await page.evaluate(() => tableState.selectTable(tableState.state!.catalog.tables[1]!.id!));
  await keys('ArrowDown', '!', 'Enter');
  // They may wait for the table.
  await expect.poll(async () => (await view.rows(1)).map(({ Who }) => Who)).toEqual(['Ana!', 'Ben', 'Kim']);
});

test('records that a search hides are not deleted without a question', async () => {
  await view.show(shots);
  await page.getByLabel('Select all rows').check();
  await page.getByLabel('Find in table').fill('Bowl');
  await page.getByText('2 selected, 1 not shown').waitFor();
  await page.getByText('Delete selected').click();
  await page.getByText("1 of the 2 selected records can't be seen now.").waitFor();
  // Enter alone must not confirm the deletion, so both records are still there.
  await keys('Enter');
  expect(await names()).toEqual(['Stair', 'Bowl']);
});

test('whatever was pressed in the tables, the next word is written there or nowhere', {
  timeout: 900_000,
}, async () => {
  const faults = await walk({
    ...{ page, within: '.project-table-panel, dialog, [popover]', leaveOut: /^(Export|Import|Open day|Add row on)/ },
    without: '.field-types :nth-child(n + 3)',
    // Open dialogs and popovers are closed first, as they would cover the fresh table. The picture
    // is put back and selected each time, so that a stray key has something to change.
    async reset() {
      await page.evaluate(() => {
        for (const dialog of document.querySelectorAll('dialog')) dialog.close('cancel');
        for (const open of document.querySelectorAll<HTMLElement>(':popover-open')) open.hidePopover();
      });
      await view.show(shots);
      await page.evaluate(
        (picture) => {
          boardEdits.edit(() => boardScene.scene.items.push(picture));
          selection.setSelection([picture.id]);
        },
        item('a', { x: 300, y: 300 }),
      );
    },
    // Board and tool are joined into one string, so a key that merely switches the tool is noticed
    // too.
    watched: async () => `${await board.text()} ${await page.getAttribute('body', 'data-tool')}`,
  });
  expect(faults).toEqual([]);
});
