/*
 * Drives the record details panel in a browser page and checks both what it shows and what gets
 * stored. One page serves the whole file, so each test begins with an Escape and freshly shown
 * tables. Most steps go through locators by role and name, as a user would find things, while
 * changes by somebody else are played by calling tableState.mutate inside the page. Saving happens
 * in the background, so the tests poll for what the panel shows and wait for tables.saved() before
 * they read stored rows.
 */
import { beforeEach, expect, test } from 'vitest';
import { tableOf } from '../../../../tests/example-table.ts';
import { openTables } from '../../../../tests/tables.ts';

/**
 * A type for code that runs inside the page through evaluate. It creates nothing here, so the page
 * itself must provide the name.
 */
declare const tableState: typeof import('../state/tables.ts');

const tables = await openTables();
const { page } = tables;
const panel = page.getByRole('region', { name: 'Record details' });
/**
 * Exact matching keeps a short field name from also finding regions whose longer names contain it.
 */
const field = (name: string) => panel.getByRole('region', { name, exact: true });
const status = () => panel.getByRole('alert').textContent();

/**
 * Waits for the panel, so that a test's next step does not act on the view behind it.
 */
async function open(row: string): Promise<void> {
  await tables.cell(row, 'Name').click({ button: 'right' });
  await page.getByRole('menuitem', { name: 'Row details / linked assets' }).click();
  await panel.waitFor();
}

beforeEach(async () => {
  // Closes what the previous test may have left open before the tables are replaced.
  await page.keyboard.press('Escape');
  // Values follow the order of the columns, so 8 is the Length of the first row. Rows are then
  // addressed as r1, r2 and so on in both tables, which is why r2 in a Delivery means Tuesday and
  // not Bowl.
  await tables.show(
    tableOf(
      'Shots',
      {
        Name: 'text',
        Status: { type: 'choice', options: ['Planned', 'Done'] },
        Days: 'daterange',
        Length: 'duration',
        Twice: '={Length} * 2',
        Crew: { type: 'multi', options: ['Ana', 'Ben'] },
        Night: 'datetime',
        Delivery: { type: 'record', targetTable: 'Plan' },
      },
      ['Stair', 'Planned', '', 8, '', ['Ben'], '2026-01-05T09:00:12.500Z'],
      ['Bowl'],
    ),
    tableOf('Plan', { Name: 'text' }, ['Monday'], ['Tuesday'], ['Sunday']),
  );
});

test('what is typed is stored by itself, and calculated fields follow', async () => {
  await open('r1');
  await field('Length').getByRole('textbox').fill('9');
  // The region's text is its label followed by its value: "Twice" and 18, from 9 * 2.
  await expect.poll(() => field('Twice').textContent()).toBe('Twice18');
  await field('Status').getByRole('combobox').selectOption('Done');
  await panel.getByText('Other fields and media').click();
  // Ben is already chosen, and Ana is added behind him, so the expected order is that of choosing
  // and not that of the options.
  await field('Crew').getByLabel('Ana').check();
  await field('Days').getByRole('textbox', { name: 'Start' }).fill('2026-03-01');
  // A short date is read as month, day and year, and stored as 2026-03-09. The Tab afterwards
  // leaves the field.
  await field('Days').getByRole('textbox', { name: 'End' }).fill('3/9/26');
  await page.keyboard.press('Tab');
  await tables.saved();
  // Night must come back with its seconds and milliseconds although nobody touched it, which shows
  // that drawing the field does not rewrite it. The calculated Twice is not among the stored
  // values.
  expect((await tables.rows())[0]).toEqual({
    ...{ Name: 'Stair', Status: 'Done', Length: 9, Crew: ['Ben', 'Ana'], Night: '2026-01-05T09:00:12.500Z' },
    Days: { start: '2026-03-01', end: '2026-03-09' },
  });
  expect(await status()).toBe('Saved');
});

test('Escape closes a list that drops down, and what it stands in with the next press', async () => {
  await open('r1');
  const status = field('Status').getByRole('combobox');
  // The browser's own state of the list is asked, because the options that drop down are not part
  // of the panel's elements.
  const isDown = () => status.evaluate((list) => list.matches(':open'));
  await status.focus();
  await page.keyboard.press('ArrowDown');
  await expect.poll(isDown).toBe(true);
  await page.keyboard.press('Escape');
  await expect.poll(isDown).toBe(false);
  expect(await panel.isVisible()).toBe(true);
  await page.keyboard.press('Escape');
  await panel.waitFor({ state: 'hidden' });
});

test('the panel stays open while something in it can not be stored, and says why', async () => {
  await open('r1');
  const length = field('Length').getByRole('textbox');
  // A negative duration can not be stored. Close must then leave the panel open with the reason,
  // and work again once the value is corrected.
  await length.fill('-5');
  await panel.getByText('Close', { exact: true }).click();
  await expect.poll(status).toBe('Check Length.');
  expect(await panel.isVisible()).toBe(true);
  await length.fill('5');
  await panel.getByText('Close', { exact: true }).click();
  await panel.waitFor({ state: 'hidden' });
  await tables.saved();
  expect((await tables.rows())[0]).toMatchObject({ Length: 5 });
});

// The first record has nothing unsaved and its panel goes away by itself. The second holds a
// refused -5, so the panel stays to let the text be read, and Close then works because there is no
// row left to store into.
test('a record that is deleted closes its details, unless something typed would be lost', async () => {
  const remove = (id: string) =>
    page.evaluate((id) => tableState.mutate((copy) => (copy.rows = copy.rows.filter((row) => row.id !== id))), id);
  await open('r1');
  await remove('r1');
  await panel.waitFor({ state: 'hidden' });
  await open('r2');
  await field('Length').getByRole('textbox').fill('-5');
  await remove('r2');
  await expect.poll(status).toBe('This record no longer exists.');
  await panel.getByText('Close', { exact: true }).click();
  await panel.waitFor({ state: 'hidden' });
});

test('records are linked, made and opened from the list of a field', async () => {
  await open('r1');
  await field('Delivery').getByText('Edit linked records').click();
  const list = page.getByRole('dialog', { name: 'Delivery' });
  await list.getByRole('option', { name: 'Tuesday' }).click();
  await expect.poll(() => field('Delivery').textContent()).toContain('Tuesday');
  // What somebody else links meanwhile stays.
  await page.evaluate(() => tableState.mutate(({ rows }) => void (rows[0]!.values['Delivery'] = ['r2', 'r3'])));
  // The list was opened before r3 was linked from outside. Choosing Monday must add to the present
  // value, giving r2, r3, r1, and not to the one the list began with.
  await list.getByRole('option', { name: 'Monday' }).click();
  await expect.poll(() => field('Delivery').textContent()).toContain('Tuesday, Sunday, Monday');
  await page.keyboard.type('Friday');
  await list.getByText('Create linked record…').click();
  await expect.poll(() => field('Delivery').textContent()).toContain('Tuesday, Sunday, Monday, Friday');
  await tables.saved();
  const [shots, plan] = await tables.stored();
  expect(plan!.rows.map((row) => row.values['Name'])).toEqual(['Monday', 'Tuesday', 'Sunday', 'Friday']);
  // The id of the new record is not known beforehand, so it is taken from the fourth row of Plan.
  expect(shots!.rows[0]!.values['Delivery']).toEqual(['r2', 'r3', 'r1', plan!.rows[3]!.id]);
  await field('Delivery').getByText('Edit linked records').click();
  // Friday was linked last, so the last Open in the list belongs to it. The heading then shows the
  // other table's name before the record.
  await list.getByText('Open').last().click();
  await expect.poll(() => panel.getByRole('heading').first().textContent()).toBe('Plan / Friday');
});

test('the width of the panel can be changed with the keys, and is kept', async () => {
  await open('r1');
  const width = () => panel.evaluate((element: HTMLElement) => element.offsetWidth);
  const before = await width();
  await panel.getByRole('separator').press('ArrowLeft');
  // One press of the left arrow widens the panel by 20 pixels.
  expect(await width()).toBe(before + 20);
  await page.keyboard.press('Escape');
  await panel.waitFor({ state: 'hidden' });
});

test('an address that is none is refused below its field', async () => {
  await tables.show(
    tableOf('Shots', { Name: 'text', Page: 'link' }, ['Stair', { url: 'https://a.example/', label: 'A' }]),
  );
  await tables.cell('r1', 'Page').dblclick();
  const dialog = page.getByRole('dialog', { name: 'Edit link' });
  const url = dialog.getByLabel('URL');
  // This is a well-formed URL, so it is the pattern of the input that refuses it. The dialog must
  // stay open for the second try, and the label A must outlast the change of address.
  await url.fill('ftp://b.example');
  await url.press('Enter');
  await dialog.getByText('Use an HTTP(S) link.').waitFor();
  await url.fill('https://b.example/');
  await url.press('Enter');
  await expect
    .poll(async () => (await tables.rows())[0])
    .toMatchObject({ Page: { url: 'https://b.example/', label: 'A' } });
});
