/*
 * Drives the field editor in a browser page by keyboard, labels and clicks, and compares what is
 * stored afterwards. Before each test the same two tables are shown anew, so that no test builds
 * on the fields of another. A test opens the editor through add or edit, fills in the dialog, and
 * then reads either the refusal shown in it or the saved column. Reading a column waits for the
 * dialog to close and for the save, so it has to come after a submit that is accepted.
 */
import { beforeEach, expect, test } from 'vitest';
import { tableOf } from '../../../../tests/example-table.ts';
import { openTables } from '../../../../tests/tables.ts';
import type { Column } from '../../table.ts';

/**
 * These names exist in the page, not in the test process. They can be used only inside functions
 * handed to page.evaluate; the declarations give them types and produce no code.
 */
declare const fieldEditor: typeof import('./field-editor.ts');
declare const tableState: typeof import('../state/tables.ts');

const tables = await openTables({ fieldEditor: '../src/tables/page/fields/field-editor.ts' });
const { page } = tables;
/**
 * A locator is looked up anew at each use, so this one constant serves whichever dialog is open
 * last at that moment.
 */
const dialog = page.locator('dialog[open]').last();
const refusal = () => dialog.locator('.field-error').textContent();

/** Chooses a type for a new field, as its search finds it. */
async function add(type: string): Promise<void> {
  await page.evaluate(() => fieldEditor.addField(document.querySelector('.project-view')!));
  await page.keyboard.type(type);
  await page.keyboard.press('Enter');
}
/**
 * The function is sent to the page as text and can't see variables from here, so the id travels as
 * an argument. Tests pass names such as 'Status', which works because the example columns have
 * their names as ids.
 */
const edit = (id: string) =>
  page.evaluate((id) => fieldEditor.editField(tableState.table().columns.find((column) => column.id === id)!), id);

async function field(name: string): Promise<Partial<Column>> {
  // The dialog closes once the field was checked.
  await expect.poll(() => page.locator('dialog[open]').count()).toBe(0);
  // A closed dialog shows that the field was accepted, not that it was stored, hence the second
  // wait before reading.
  await tables.saved();
  const { id: _, ...rest } = (await tables.stored())[0]!.columns.find((column) => column.name === name)!;
  return rest;
}

// The values matter to the tests: Stair holds 'Planned', so that option is in use, Twice reads
// Takes, and Delivery is the one field that links to Plan.
beforeEach(() =>
  tables.show(
    tableOf(
      'Shots',
      {
        Name: 'text',
        Takes: 'number',
        Twice: '={Takes} * 2',
        Status: { type: 'choice', options: ['Planned', 'Done'] },
        Delivery: { type: 'record', targetTable: 'Plan' },
      },
      ['Stair', 8, '', 'Planned'],
      ['Bowl', 17],
    ),
    tableOf('Plan', { Name: 'text', Due: 'date' }, ['Monday', '2026-09-01']),
  ),
);

test('a new field of options gives its default to every record', async () => {
  await add('tags');
  await page.keyboard.type('Used in');
  await dialog.getByText('Add option').click();
  await page.keyboard.type('Film');
  await page.keyboard.press('Enter');
  await page.keyboard.type('Site');
  await dialog.getByText('Default: None').click();
  await page.getByRole('menuitemradio', { name: 'Site' }).click();
  // Enter on 'Site' appends 'Option 3'. The Enter after it finds that name untouched, drops the
  // option and submits the dialog, so two options are stored and not three.
  await dialog.getByLabel('Option 2').press('Enter');
  await page.keyboard.press('Enter');
  expect(await field('Used in')).toMatchObject({ type: 'multi', options: ['Film', 'Site'], default: 'Site' });
  expect((await tables.rows()).map((row) => row['Used in'])).toEqual([['Site'], ['Site']]);
});

test('what a type needs is asked for before the field is made', async () => {
  await add('formula');
  await page.keyboard.type('Slate');
  await page.keyboard.press('Enter');
  expect(await refusal()).toBe('Enter a formula first.');
  await dialog.getByLabel('Formula: {Column name').fill('{Tries} * 2');
  await page.keyboard.press('Enter');
  // The earlier refusal may still be on show at this moment, so the text is polled until the new
  // one replaces it.
  await expect.poll(refusal).toContain('Unknown or ambiguous field {Tries}.');
  await dialog.getByLabel('Column type').click();
  await page.keyboard.type('progress');
  await page.keyboard.press('Enter');
  await dialog.getByLabel('Decimal places').fill('11');
  await dialog.getByText('Add column').last().click();
  expect(await refusal()).toBe('Use 0-10 decimal places and a three-letter currency code.');
  await dialog.getByLabel('Decimal places').fill('1');
  // Somebody who is impatient gets one field, too.
  await dialog.evaluate((open) => {
    // Both clicks happen in one call inside the page, with no wait between them in which the
    // dialog could close.
    const submit = open.querySelector<HTMLElement>('.primary')!;
    submit.click();
    submit.click();
  });
  expect(await field('Slate')).toMatchObject({ type: 'number', format: 'percent', decimals: 1, separator: true });
  expect((await tables.stored())[0]!.columns.filter(({ name }) => name === 'Slate')).toHaveLength(1);
});

test('no field takes the name of one that formulas read', async () => {
  await add('text');
  await page.keyboard.type('Takes');
  await page.keyboard.press('Enter');
  expect(await refusal()).toBe('Another field is called Takes, and formulas read it. Use a name of its own.');
  // The refused name stays in the input with the caret at its end, so typing makes 'Takes 2' of
  // it.
  await page.keyboard.type(' 2');
  await page.keyboard.press('Enter');
  expect(await field('Takes 2')).toMatchObject({ type: 'text' });
});

test('a field reads through links what the linked table has', async () => {
  await add('lookup');
  await page.keyboard.type('Due');
  // The list of value fields is filled after an asynchronous read. selectOption waits until 'Due'
  // is among the options.
  await dialog.getByLabel('Value field').selectOption('Due');
  await dialog.getByText('Add column').last().click();
  expect(await field('Due')).toMatchObject({ type: 'lookup', linkColumn: 'Delivery', lookupColumn: 'Due' });
});

test('a field keeps its type, the options that records hold, and the formulas that read it', async () => {
  await edit('Status');
  expect(await dialog.getByLabel('Column type').isDisabled()).toBe(true);
  await dialog.getByLabel('Option 1').fill('Soon');
  // 'Planned' was an option before editing began, so Enter goes to the dialog at once instead of
  // adding another option.
  await page.keyboard.press('Enter');
  expect(await refusal()).toContain('Keep options currently used by rows.');
  await page.keyboard.press('Escape');
  await edit('Takes');
  await dialog.getByLabel('Column name', { exact: true }).fill('Tries');
  await page.keyboard.press('Enter');
  expect(await field('Twice')).toMatchObject({ formula: '{Tries} * 2' });
});
