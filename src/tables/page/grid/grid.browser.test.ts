/*
 * Drives the grid in a browser page by keys, mouse and clipboard events, then compares what the
 * records hold and what is selected. One page is opened for all tests, so each begins by showing
 * its own table, and the steps within a test build on one another. Modules of the page, such as
 * `tableView`, are declared here for their types alone and can be used just inside
 * `page.evaluate`. Storing and drawing take time, so checks wait for `tables.saved()` or poll.
 */
import { expect, test } from 'vitest';
import { pressAtOnce } from '../../../../tests/at-once.ts';
import { tableOf } from '../../../../tests/example-table.ts';
import { item } from '../../../../tests/small-scene.ts';
import { openTables } from '../../../../tests/tables.ts';
import type { Table } from '../../table.ts';

declare const tableView: typeof import('../state/view.ts');
declare const tableState: typeof import('../state/tables.ts');
declare const tableSelection: typeof import('../state/selection.ts');
declare const tableCsv: typeof import('./csv.ts');

const tables = await openTables({
  tableView: '../src/tables/page/state/view.ts',
  tableSelection: '../src/tables/page/state/selection.ts',
  tableCsv: '../src/tables/page/grid/csv.ts',
});
const { page } = tables;
/**
 * Each key is awaited before the next. `pressAtOnce` is there for keys that must not wait for one
 * another.
 */
const keys = async (...all: string[]) => {
  for (const key of all) await page.keyboard.press(key);
};

/**
 * Records get the ids r1, r2 and r3 in this order, and fields are found by their names. Code is
 * calculated, 9 for Stair, so tests use it as a cell that takes no typing. Each call makes a new
 * table, as some tests change theirs.
 */
const shots = (): Table =>
  tableOf(
    'Shots',
    { Name: 'text', Note: 'text', Takes: 'number', Code: '={Takes} + 1' },
    ['Stair', 'ab', 8],
    ['Bowl', 'cd', 17],
    ['Arch', '', 2],
  );
const column = async (name: string) => (await tables.rows()).map((row) => row[name]);

/**
 * The event goes to whatever has the focus, so a cell must be selected first. The clipboard of the
 * system is not involved.
 */
const paste = (text: string) =>
  page.evaluate((text) => {
    const clipboardData = new DataTransfer();
    clipboardData.setData('text/plain', text);
    document.activeElement!.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true }));
  }, text);

test('a record that a change would move or hide stays where it is until the user leaves it', async () => {
  const all = ['Arch', 'Bowl', 'Cup', 'Dome', 'Elm'];
  // Showing the table again undoes what earlier steps wrote; the view is changed afterwards, on
  // the table that is then open.
  const show = async (view: object) => {
    const state = { type: 'choice', options: ['Open', 'Done'] } as const;
    await tables.show(tableOf('Shots', { Name: 'text', State: state }, ...all.map((name) => [name, 'Open'])));
    await page.evaluate((view) => tableView.updateView(view), view);
    await tables.board.frame();
  };

  await show({ sortColumn: 'Name' });
  // Bowl becomes Z and belongs behind Elm by then. Enter still leads to r3, which stood below it,
  // and not to the end of the table.
  await tables.cell('r2', 'Name').click();
  // It goes behind all others, and the keys go on from where it stood.
  await keys('F2', 'Control+a', 'Z', 'Enter');
  expect(await selected()).toBe('r3 Name : r3 Name');
  await keys('!', 'Tab');
  expect(await selected()).toBe('r3 State : r3 State');

  // A list that is closed without a choice leads on, too, at the first Escape.
  await tables.cell('r3', 'State').locator('button').click();
  await keys('D', 'Escape', 'ArrowDown');
  expect(await selected()).toBe('r4 State : r4 State');

  // What is typed next is for the record whose value has just been picked, though the view has no such ones.
  await show({ filters: [{ column: 'State', operator: 'any-of', values: ['Open'] }] });
  // D finds Done, and Shift+Tab takes it and goes left to the name of the same record. The filter
  // for Open no longer matches r2 there, yet "!" must still reach it and make "Bowl!".
  await tables.cell('r2', 'State').locator('button').click();
  await keys('D', 'Shift+Tab', '!', 'Enter');
  await tables.saved();
  expect([await column('Name'), await column('State'), await selected()]).toEqual([
    ['Arch', 'Bowl!', 'Cup', 'Dome', 'Elm'],
    ['Open', 'Done', 'Open', 'Open', 'Open'],
    'r3 Name : r3 Name',
  ]);
  // Enter has moved the selection to r3, so nothing holds r2 in the filtered view any longer.
  await expect.poll(() => tables.cell('r2', 'State').count()).toBe(0);

  // Nor do three presses empty three records.
  await page.evaluate(() => tableView.updateView({ query: 'e', filters: [] }));
  await tables.cell('r4', 'Name').click();
  // After Escape the keys act on the cell and not on a text in it, so the first Backspace empties
  // the whole name. The other two must find the same record and not Elm, which would move up if r4
  // went.
  await keys('Escape', 'Backspace', 'Backspace', 'Backspace');
  await tables.saved();
  expect(await column('Name')).toEqual(['Arch', 'Bowl!', 'Cup', undefined, 'Elm']);
});

test('a field that goes while a cell of it is active leaves the keys in the one beside it', async () => {
  await tables.show(shots());
  await tables.cell('r2', 'Takes').click();
  await keys('Escape');
  // Takes stands between Note and Code; the selection goes on to Code, at its right.
  await page.evaluate(() => tableView.updateView({ hidden: ['Takes'] }));
  await expect.poll(selected).toBe('r2 Code : r2 Code');
  await page.evaluate(async () => {
    // The field is added by a change of the table and not of the view, so that Control+z can take
    // it away again while its cell is active.
    await tableState.mutate((copy) => void copy.columns.push({ id: 'Last', name: 'Last', type: 'text' }));
    tableSelection.selectCell({ row: 'r2', column: 'Last' });
  });
  // Pressed any earlier, the undo would not meet an active cell in the field that goes.
  await expect.poll(() => tables.cell('r2', 'Last').getAttribute('class')).toContain('active');
  await keys('Control+z');
  await expect.poll(selected).toBe('r2 Code : r2 Code');
  await expect.poll(() => tables.cell('r2', 'Last').count()).toBe(0);
  // With Takes still hidden, one step left of Code is Note, so "cd" becomes "cd!".
  await keys('ArrowLeft', '!', 'Enter');
  await tables.saved();
  expect(await column('Note')).toEqual(['ab', 'cd!', '']);
});

test('values that are picked one right after the other are all kept', async () => {
  const tags = { type: 'multi', options: ['Red', 'Blue', 'Green'] } as const;
  await tables.show(tableOf('Shots', { Name: 'text', Tags: tags }, ['Stair', ['Green']]));
  await tables.cell('r1', 'Tags').locator('button').click();
  // Red and Blue are picked without a pause. If the second choice started from the values before
  // the first, Red would be lost and only Green and Blue would remain.
  await pressAtOnce(page, 'r', 'Enter', 'b', 'Enter', 'Escape');
  await expect.poll(() => tables.rows()).toEqual([{ Name: 'Stair', Tags: ['Green', 'Red', 'Blue'] }]);
  await tables.saved();
});

test('Shift ticks all records between two presses, and the table stays under the pointer', async () => {
  await tables.show(
    tableOf('Shots', { Name: 'text' }, ...['Arch', 'Bowl', 'Cup', 'Dome', 'Elm'].map((name) => [name])),
  );
  const tick = (row: string) => page.locator(`.project-record[data-row="${row}"] input[type="checkbox"]`);
  const ticked = () => page.evaluate(() => [...tableSelection.selectedRows].sort().join(' '));
  // The bar that says "1 selected" appears after the first tick. If it pushed the table down, the
  // next press would hit another record.
  const place = await tick('r2').boundingBox();
  await tick('r2').click();
  await page.getByText('1 selected').waitFor();
  expect(await tick('r2').boundingBox()).toEqual(place);
  await tick('r4').click({ modifiers: ['Shift'] });
  expect(await ticked()).toBe('r2 r3 r4');
  await expect.poll(() => tick('r3').isChecked()).toBe(true);
  // The last press was on r4, and r3 is ticked, so this one clears r3 and r4 and leaves r2.
  // Browsers also extend the text selection on a press with Shift; the collapsed selection shows
  // that no text got marked.
  await tick('r3').click({ modifiers: ['Shift'] });
  expect([await ticked(), await page.evaluate(() => getSelection()!.isCollapsed)]).toEqual(['r2', true]);
});

/** What the user has selected, as "r1 Note : r3 Takes". */
const selected = () =>
  page.evaluate(() => {
    const { range } = tableSelection;
    return range && [range.start, range.end].map(({ row, column }) => `${row} ${column}`).join(' : ');
  });

test('what is typed comes behind the text, and Enter, Tab and Escape lead on as in any spreadsheet', async () => {
  await tables.show(shots());
  // A press on a calculated cell selects it without opening a field. Two steps left of Code is
  // Note, which is thus selected but not yet being edited.
  await tables.cell('r1', 'Code').click();
  // "ab" gets its x, Enter leads down to "cd", which gets its y, and Tab leads right to Takes.
  // Escape drops the 5 there, so 17 stays.
  await keys('ArrowLeft', 'ArrowLeft', 'x', 'Enter', 'y', 'Tab', '5', 'Escape');
  await tables.saved();
  expect([await column('Note'), await column('Takes')]).toEqual([
    ['abx', 'cdy', ''],
    [8, 17, 2],
  ]);
  expect(await selected()).toBe('r2 Takes : r2 Takes');
  // The first Tab goes to Code, the last field, and the second one on to the first field of the
  // next record.
  await keys('Tab', 'Tab');
  expect(await selected()).toBe('r3 Name : r3 Name');
  // Two changes were stored, so two steps back restore both notes. The dropped 5 must not count as
  // a step. One step forward then brings back the older change alone.
  await keys('Control+z', 'Control+z');
  await expect.poll(() => column('Note')).toEqual(['ab', 'cd', '']);
  await keys('Control+y');
  await expect.poll(() => column('Note')).toEqual(['abx', 'cd', '']);
});

test('what an input method composes in a selected cell comes behind its text, too', async () => {
  await tables.show(shots());
  await tables.cell('r1', 'Code').click();
  await keys('ArrowLeft', 'ArrowLeft');
  // Pressing keys does not compose anything, so the input method is played through the protocol of
  // the browser's developer tools.
  const devtools = await page.context().newCDPSession(page);
  await devtools.send('Input.imeSetComposition', { text: 'にほ', selectionStart: 2, selectionEnd: 2 });
  await devtools.send('Input.insertText', { text: '日本' });
  // Enter comes right after the word is accepted, within the pause for which composed text is held
  // back, so it has to write the word before it moves on. It ends in r2, whose "cd" is then copied
  // into r3.
  await keys('Enter', 'Control+c', 'ArrowDown', 'Control+v');
  await tables.saved();
  expect(await column('Note')).toEqual(['ab日本', 'cd', 'cd']);
});

test('what is pressed and typed before another table has come is done in that one', async () => {
  await tables.show(shots(), { ...shots(), id: 'takes', name: 'Takes' });
  await page.evaluate(() => {
    const its = tableState.workspace!;
    // Opening a table is held up until the event "come", so the test decides how long the wait
    // lasts.
    const select = its.select.bind(its);
    its.select = async (id) => {
      await new Promise((come) => addEventListener('come', come, { once: true }));
      return select(id);
    };
    // Not awaited: it can not finish before the event that is sent further down, and the test
    // would hang.
    void tableState.selectTable('takes');
  });
  await tables.cell('r2', 'Note').click();
  // All of this is pressed while the first table is still on screen: y for r2, then z for r3.
  await keys('y', 'Enter', 'z');
  await page.evaluate(() => dispatchEvent(new Event('come')));
  // The field in r3 shows that the keys were carried out in the second table, up to the z. The
  // Enter below then accepts it.
  await tables.cell('r3', 'Note').locator('input').waitFor();
  await keys('Enter');
  await tables.saved();
  // The table that was visible during the typing keeps its notes; only the one asked for is
  // changed.
  expect((await tables.rows(0)).map(({ Note }) => Note)).toEqual(['ab', 'cd', '']);
  expect((await tables.rows(1)).map(({ Note }) => Note)).toEqual(['ab', 'cdy', 'z']);
});

test('a drag selects a range; a value written into it goes into each of its cells', async () => {
  await tables.show(shots());
  const [from, to] = [await tables.cell('r1', 'Note').boundingBox(), await tables.cell('r3', 'Note').boundingBox()];
  await page.mouse.move(from!.x + 80, from!.y + 10);
  await page.mouse.down();
  // Moving in steps gives the drag pointer events on its way, as a hand would, instead of a single
  // jump.
  await page.mouse.move(to!.x + 80, to!.y + 10, { steps: 4 });
  await page.mouse.up();
  expect(await selected()).toBe('r1 Note : r3 Note');
  // The press lies inside the range and must leave it selected, or the value would go into r2
  // alone.
  await tables.cell('r2', 'Note').click();
  // Control+a marks the text of the open field, so z replaces "cd" instead of coming behind it.
  await keys('Control+a', 'z', 'Enter');
  await tables.saved();
  expect(await column('Note')).toEqual(['z', 'z', 'z']);
});

test('a range is filled, emptied, copied and pasted, calculated cells left alone', async () => {
  await tables.show(shots());
  await tables.cell('r1', 'Code').click();
  // The range covers Takes from r1 to r3, and Control+d repeats its topmost value, 8, in the two
  // cells below.
  await keys('ArrowLeft', 'Shift+ArrowDown', 'Shift+ArrowDown', 'Control+d');
  await tables.saved();
  expect(await column('Takes')).toEqual([8, 8, 8]);
  await tables.cell('r2', 'Code').click();
  // The range holds Code and Takes of r2. Only Takes is emptied, and the calculated cell beside it
  // does not stop that.
  await keys('Shift+ArrowLeft', 'Delete');
  await tables.saved();
  expect(await column('Takes')).toEqual([8, undefined, 8]);
  await tables.cell('r2', 'Code').click();
  await keys('7');
  expect(await page.textContent('#toast')).toBe('Code is filled in by itself.');
  await tables.cell('r3', 'Code').click();
  await keys('ArrowLeft', 'ArrowLeft');
  // The quotes keep "two" and "lines" in one cell, so this is two lines of two cells. The first
  // goes into r3 and the second needs a new record, which has no name as the paste starts at Note.
  await paste('"two\nlines"\t5\nnew\t6');
  await tables.saved();
  expect((await tables.rows()).slice(2)).toEqual([
    { Name: 'Arch', Note: 'two\nlines', Takes: 5 },
    { Note: 'new', Takes: 6 },
  ]);
  await tables.cell('r1', 'Note').click();
  // The selection is two by two, but one value is pasted. It goes into the first cell alone, and
  // the line break at its end must not count as an empty second line, which would clear "cd".
  await keys('Escape', 'Shift+ArrowDown', 'Shift+ArrowRight');
  await paste('12\r\n');
  await tables.saved();
  expect(await column('Note')).toEqual(['12', 'cd', 'two\nlines', 'new']);
  expect(await column('Takes')).toEqual([8, undefined, 5, 6]);
});

test('copied cells keep more than their texts: links, instants and linked records', async () => {
  const fields = {
    Name: 'text',
    Link: 'link',
    At: 'datetime',
    After: { type: 'record', targetTable: 'Shots' },
  } as const;
  const link = { url: 'https://example.com/a', label: 'Mood' };
  await tables.show(tableOf('Shots', fields, ['Stair', link, '2026-01-05T09:00:00.000Z', ['r2']], ['Bowl']));
  // Beside its text, which opens the time.
  await tables.cell('r1', 'At').click({ position: { x: 215, y: 8 } });
  await keys('Home', 'Shift+End');
  await page.evaluate(() => {
    // Both events share one set of data: the paste must find exactly the text the copy put there,
    // or the cells would not count as copied here and would be read back from their texts.
    const clipboardData = new DataTransfer();
    const act = (type: string) =>
      document.activeElement!.dispatchEvent(new ClipboardEvent(type, { clipboardData, bubbles: true }));
    act('copy');
    const { row, column } = tableSelection.range!.start;
    tableSelection.selectCell({ row: row === 'r1' ? 'r2' : row, column });
    act('paste');
  });
  await tables.saved();
  const [first, second] = await tables.rows();
  expect(second).toEqual(first);
});

test('what a field can not take stays in its cell, and the keys go on below', async () => {
  await tables.show(shots());
  await tables.cell('r1', 'Takes').click();
  // The x is no number and is refused, yet Enter leads down, where 5 comes behind 17 and gives
  // 175. The stored 8 stays until something valid is written.
  await keys('Control+a', 'x', 'Enter', '5', 'Enter');
  await tables.saved();
  expect(await column('Takes')).toEqual([8, 175, 2]);
  const refused = tables.cell('r1', 'Takes').locator('input');
  // Going to the board and back must not lose the refused text.
  for (const tab of ['board', 'organize'])
    await page.evaluate((tab) => document.getElementById(`${tab}-tab`)!.click(), tab);
  expect(await refused.inputValue()).toBe('x');
  await refused.hover();
  expect(await tables.cell('r1', 'Takes').getByRole('alert').textContent()).toBe('Invalid Takes');
  // It can be mended, and whatever else is written there takes its place.
  await refused.click();
  // The press may lie on either side of the letter.
  await keys('End', 'Backspace', '4', 'Enter');
  await expect.poll(() => column('Takes')).toEqual([4, 175, 2]);
  await tables.cell('r1', 'Takes').click();
  // A second refused text is given up by Delete on its cell, which takes away the input that
  // showed it.
  await keys('x', 'Enter', 'ArrowUp', 'Delete');
  await refused.waitFor({ state: 'detached' });
});

test('dates are typed and pasted as their country writes them, and the keys go on until then', async () => {
  await tables.show(
    tableOf('Shots', { Name: 'text', Due: 'date' }, ['Stair', '2026-09-11'], ['Bowl'], ['Cup'], ['Dome']),
  );
  await tables.cell('r1', 'Due').click();
  // The dates are spread into single keys. There is no 30 February, so the last one is refused and
  // r4 stays without a date.
  await keys('ArrowDown', ...'9/14/26', 'Enter', ...'2026-09-15', 'Enter', ...'2/30/2026', 'Enter');
  await tables.saved();
  expect(await column('Due')).toEqual(['2026-09-11', '2026-09-14', '2026-09-15', undefined]);
  await tables.cell('r1', 'Due').click();
  await keys('Delete');
  await tables.cell('r3', 'Due').click();
  // Taken alone, 1/2/2026 could be either order. It is read as 2 January, month first, as 12/24/26
  // has to be.
  await paste('1/2/2026\n12/24/26');
  await tables.saved();
  expect(await column('Due')).toEqual([undefined, '2026-09-14', '2026-01-02', '2026-12-24']);
});

/** What `Export visible rows` writes. */
const exported = () =>
  page.evaluate(async () => {
    const page = globalThis as unknown as { board: Record<string, unknown> };
    const working = page.board;
    let written = '';
    const exportTable = async ({ text }: { text: string }) => ({ ok: true, value: !!(written = text) });
    page.board = new Proxy(working, {
      get: (_, name) => (name === 'exportTable' ? exportTable : working[name as string]),
    });
    await tableCsv.exportRows();
    page.board = working;
    return written;
  });

async function importRows(text: string | Buffer): Promise<void> {
  await page.getByLabel('Table actions').first().click();
  // Waiting for the file chooser has to begin before the press that opens it, or its event could
  // be missed.
  const [chooser] = await Promise.all([
    page.waitForEvent('filechooser'),
    page.getByRole('menuitem', { name: 'Import rows' }).click(),
  ]);
  await chooser.setFiles({ name: 'rows.csv', mimeType: 'text/csv', buffer: Buffer.from(text) });
}

const cost = { type: 'number', format: 'currency', currency: 'EUR' } as const;

test('fields of every type come back from a CSV file, and from the clipboard on another board', async () => {
  const [start, end] = ['2026-01-05T09:00:00.000Z', '2026-01-05T17:30:00.000Z'];
  const fields = {
    ...{ Name: 'text', Note: 'longtext', Cost: cost },
    State: { type: 'choice', options: ['Open', 'Done'] },
    Code: { type: 'timecode', fps: 25 },
    Tags: { type: 'multi', options: ['Night', 'Night, rain', 'Sound'] },
    ...{ Due: 'date', Days: 'daterange', At: 'datetime', During: 'datetimerange', Who: 'person', Final: 'checkbox' },
    After: { type: 'record', targetTable: 'Shots' },
    ...{ Length: 'duration', Link: 'link', Picture: 'asset', Twice: '={Cost} * 2', Cloud: 'source' },
  } as const;
  // The values are those that separators could break: quotes and a comma in the name, a line break
  // in the note, and the option "Night, rain", which must not fall apart into Night and something
  // else.
  const first = [
    ...['Stair, "wide"', 'Low light.\nWait.', 1234.567, 'Open', '01:02:03:04', ['Night, rain', 'Sound']],
    ...['2026-02-03', { start: '2026-02-03', end: '2026-02-05' }, start, { start, end }, 'local-user', true],
    ...[['r2', 'r1'], 90, { url: 'https://example.com/a', label: '' }, 'a', ''],
    { provider: 'dropbox', url: 'https://www.dropbox.com/s/1/take.mov' },
  ] as const;
  const table = { ...tableOf('Shots', fields, [...first], ['Bowl']), timeZone: 'Europe/Berlin' };
  // Picture refers to an item of the board, so an item with the id "a" has to be there.
  tables.around = { items: [item('a', { name: 'Coast' })] };
  await tables.show(table);
  // Empty texts are left out, so a field that holds '' equals one that was never written. A record
  // that is not there yet gives an empty object, which lets the polls wait for it.
  const filled = async (at: number) =>
    Object.fromEntries(Object.entries((await tables.rows())[at] ?? {}).filter(([, value]) => value !== ''));
  const before = await filled(0);
  // Both records are exported and come in behind the two that are there, so the copy of the first
  // one is at index 2.
  await importRows(await exported());
  await expect.poll(() => filled(2)).toEqual(before);

  await tables.cell('r1', 'Name').click();
  await keys('Escape', 'Home', 'Shift+End');
  const text = await page.evaluate(() => {
    const clipboardData = new DataTransfer();
    document.activeElement!.dispatchEvent(new ClipboardEvent('copy', { clipboardData, bubbles: true }));
    return clipboardData.getData('text/plain');
  });
  // So that no country takes it for thousands.
  expect(text).toContain('\t1234.5670\t');
  // Showing the table again drops the imported records and gives r2 nothing but its name, so every
  // other value found there later came from the paste.
  await tables.show(table);
  await tables.cell('r2', 'Name').click();
  await keys('Escape');
  await paste(text);
  await expect.poll(() => filled(1)).toEqual(before);
  // This setting is shared by all tests here, so it is emptied for those that follow.
  tables.around = {};
});

test('amounts, dates and letters are read as spreadsheets write them', async () => {
  await tables.show(tableOf('Shots', { Name: 'text', Cost: cost, Due: 'date', At: 'datetime', Final: 'checkbox' }));
  // None of the imported names contains "Pier". The import has to work even though the view would
  // hide what it adds.
  await page.evaluate(() => tableView.updateView({ query: 'Pier' }));
  const rows = [
    ...['Name;Due;Cost;Final', 'Brücke;2/3/2026;"€1,234.50";WAHR', 'Fähre;12/24/26;(5.00 €);FALSCH'],
    'Mole;; € -   ',
  ];
  // Written as latin1, \x80 becomes the single byte that means € in windows-1252, and ü and ä take
  // one byte each as well. Such bytes are no valid UTF-8, so the import has to fall back to the
  // older encoding.
  await importRows(Buffer.from(rows.join('\r\n').replaceAll('€', '\x80'), 'latin1'));
  await expect
    .poll(() => tables.rows())
    .toEqual([
      { Name: 'Brücke', Due: '2026-02-03', Cost: 1234.5, Final: true },
      { Name: 'Fähre', Due: '2026-12-24', Cost: -5, Final: false },
      { Name: 'Mole', Due: '', Cost: 0 },
    ]);
});

test('a large table has only what is in view in the page, wherever the active cell goes', async () => {
  const rows = Array.from({ length: 1000 }, (_, at) => [`Shot ${at}`, '', at]);
  await tables.show(tableOf('Many', { Name: 'text', Note: 'text', Takes: 'number' }, ...rows));
  await tables.cell('r1', 'Name').click();
  // Control+End leads to the last field of r1000, far outside what was drawn, and ArrowUp to r999.
  await keys('Escape', 'Control+End', 'ArrowUp');
  await tables.board.frame();
  expect(await tables.cell('r999', 'Takes').isVisible()).toBe(true);
  // Only an element that is in the page can have the focus, so the row of the active cell must
  // have been drawn.
  expect(await page.evaluate(() => (document.activeElement as HTMLElement).dataset['row'])).toBe('r999');
  expect(await page.locator('.project-record').count()).toBeLessThan(100);
  // The way to the board and back leads to the same place.
  const top = () => page.evaluate(() => document.querySelector('.project-grid-wrap')!.scrollTop);
  await page.evaluate(() => document.querySelector('.project-grid-wrap')!.scrollTo(0, 5000));
  await tables.board.frame();
  for (const tab of ['board', 'organize'])
    await page.evaluate((tab) => document.getElementById(`${tab}-tab`)!.click(), tab);
  await expect.poll(top).toBe(5000);
});

test('a record is dragged into another section', async () => {
  const table = shots();
  table.sections = [
    { id: 'a', name: 'A' },
    { id: 'b', name: 'B' },
  ];
  // Only r1, at index 0, starts in section A; the other two are in B.
  for (const [at, row] of table.rows.entries()) row.sectionId = at ? 'b' : 'a';
  await tables.show(table);
  await page.evaluate(() => tableView.updateView({ sections: true }));
  await tables.board.frame();
  await tables.cell('r1', 'Code').click();
  await keys('ArrowLeft', 'Shift+ArrowDown');
  const grip = page.locator('.project-record[data-row="r1"] .project-row-grab');
  const from = (await grip.boundingBox())!;
  const to = (await tables.cell('r3', 'Name').boundingBox())!;
  await page.mouse.move(from.x + 5, from.y + 5);
  await page.mouse.down();
  // Four pixels above the lower edge of r3 is the part of a row that means behind it, not before
  // it.
  await page.mouse.move(to.x + 5, to.y + to.height - 4, { steps: 5 });
  expect(await page.textContent('.table-row-drag-caption')).toBe('Insert after this row · B');
  await page.mouse.up();
  await tables.saved();
  // The range was r1 to r2. With r1 now last, the same two ends would enclose r3 as well, which
  // nobody selected, so only r2 is left of it.
  expect(await selected()).toBe('r2 Takes : r2 Takes');
  expect((await tables.stored())[0]!.rows.map(({ id, sectionId }) => `${sectionId} ${id}`)).toEqual([
    'b r2',
    'b r3',
    'b r1',
  ]);
});

test('a column follows the pointer as its edge is dragged', async () => {
  await tables.show(tableOf('Shots', { Name: 'text', Takes: 'number' }, ['Stair', 8]));
  const head = page.locator('.project-grid-head > [data-column="Takes"]');
  const { x, y, width } = (await head.boundingBox())!;
  await page.mouse.move(x + width - 3, y + 10);
  await page.mouse.down();
  for (const by of [20, 40, 60]) {
    await page.mouse.move(x + width - 3 + by, y + 10);
    // The width is checked at each step while the button is still down, so a column that changed
    // only on release would fail.
    await expect.poll(async () => (await head.boundingBox())!.width).toBe(width + by);
  }
  await page.mouse.up();
});

test('the edges of fields and panels follow the pointer that holds them', async () => {
  await tables.show(shots());
  await page.click('.table-sidebar-toggle');
  for (const [edge, grows] of [
    ['.project-column-resize', 'th:has(.project-column-resize)'],
    ['.project-sidebar-divider', '.project-sidebar'],
  ] as const) {
    const grip = (await page.locator(edge).first().boundingBox())!;
    const width = async () => (await page.locator(grows).first().boundingBox())!.width;
    const before = await width();
    const [x, y] = [grip.x + grip.width / 2, grip.y + 10];
    await page.mouse.move(x, y);
    await page.mouse.down();
    await page.mouse.move(x + 30, y, { steps: 3 });
    await page.mouse.up();
    // The button is up by now, so these further 60 pixels must not count: the width stays at 30
    // more than before.
    await page.mouse.move(x + 90, y);
    await expect.poll(width).toBeCloseTo(before + 30, 0);
  }
});

test('whoever writes on is asked before he overwrites what somebody else has written there meanwhile', async () => {
  await tables.show(tableOf('Shots', { Name: 'text', Note: 'longtext' }, ['Stair', 'low'], ['Bowl', 'dim']));
  // Writes to every record past the page's own copy, as another user would. The revision is asked
  // for just before, so the write itself is up to date and only the page falls behind. The text is
  // the operation's id as well, so each call needs a different one.
  const write = async (text: string) => {
    await page.evaluate(async (text) => {
      const { place, workspace, state, retryTables } = tableState;
      const { table, revision } = await place!.ask('tables-get', { tableId: 'Shots' });
      for (const { values } of table.rows) values['Note'] = text;
      const operations = [{ tableId: table.id, revision, table }];
      const payload = { operationId: text, catalogRevision: state!.catalog.revision, operations };
      await place!.ask('tables-transaction', { payload });
      await workspace!.refresh();
      // As the panel does by itself every few seconds.
      await retryTables();
    }, text);
  };
  const asks = page.getByText('Review 1 conflicting table value(s) before retrying. Your unsaved');
  const notes = async () => (await tables.rows()).map(({ Note }) => Note);

  await tables.cell('r1', 'Note').hover();
  await page.getByRole('button', { name: 'Expand Note' }).first().click();
  await write('noon');
  // The editor was opened on "low", so this change rests on a text that has been replaced by
  // "noon". It must lead to the question and leave "noon" as it is.
  await keys('!');
  await asks.waitFor();
  expect(await notes()).toEqual(['noon', 'noon']);
  await keys('Escape');
  await page.getByText('Review conflicts').click();
  await page.getByText('Keep the server').click();
  await asks.waitFor({ state: 'hidden' });

  // The same again in the cell's own field instead of the expanded one, with Control+Enter to
  // accept the text.
  await tables.cell('r2', 'Note').click();
  await write('dusk');
  await keys('!', 'Control+Enter');
  await asks.waitFor();
  expect(await notes()).toEqual(['dusk', 'dusk']);
});
