/*
 * Drives the views in a real browser page as a person would, with pointer, keys and labels, and
 * then compares either what the page shows or what was stored. One page serves all the tests, so
 * each begins by showing a table of its own. Tests that read stored rows after a change first wait
 * for `tables.saved()`, and changes in the page that take a moment are polled for.
 */
import { expect, test, vi } from 'vitest';
import { tableOf } from '../../../../tests/example-table.ts';
import { openTables } from '../../../../tests/tables.ts';

const tables = await openTables();
const { page } = tables;

/**
 * Made anew for each test. The rows are addressed as r1 to r3 in this order; only Stair has dates,
 * and only Bowl is Done.
 */
const plan = () =>
  tableOf(
    'Shots',
    { Name: 'text', Status: { type: 'choice', options: ['Open', 'Done'] }, When: 'daterange' },
    ['Stair', 'Open', { start: '2026-09-15', end: '2026-09-17' }],
    ['Bowl', 'Done'],
    ['Coast', 'Open'],
  );

const layout = (name: string) => page.getByRole('tab', { name }).click();

/**
 * Drags from the middle of one element to the middle of another. With `cancel`, Escape is pressed
 * while the button is still down, so the release that follows must have no effect.
 */
async function drag(from: string, to: string, cancel = false): Promise<void> {
  await page.locator(from).hover();
  await page.mouse.down();
  const target = page.locator(to);
  // A view that is drawn again has its days anew.
  const place = await vi.waitUntil(() => target.boundingBox());
  const { x, y, width, height } = place;
  // Several steps make several pointer moves, as a hand would, instead of one jump to the target.
  await page.mouse.move(x + width / 2, y + height / 2, { steps: 4 });
  if (cancel) await page.keyboard.press('Escape');
  await page.mouse.up();
}

test('a card takes its record into another lane, before the card that it is dropped on; Escape leaves it', async () => {
  await tables.show(plan());
  await layout('Kanban');
  const card = (id: string) => `.project-task-card[data-row="${id}"]`;
  // The cancelled drag comes first: had it counted, Stair would be listed as Done below.
  await drag(card('r1'), card('r2'), true);
  await drag(card('r3'), card('r2'));
  await tables.saved();
  // Coast takes on the status of Bowl's lane and also stands before Bowl in the table's order.
  expect((await tables.rows()).map(({ Name, Status }) => `${Name} ${Status}`)).toEqual([
    ...['Stair Open', 'Coast Done', 'Bowl Done'],
  ]);
  // No click opened it at the end of the drag.
  expect(await page.getByRole('complementary', { name: 'Record details' }).isVisible()).toBe(false);
});

test('a record without dates is put on a day, and one with dates keeps its length', async () => {
  await tables.show(plan());
  await layout('Calendar');
  await page.getByRole('button', { name: 'Open day' }).first().waitFor();
  const heading = page.locator('.calendar-controls h2');
  for (let shown = await heading.textContent(); shown !== 'September 2026'; shown = await heading.textContent()) {
    await page.getByLabel('Previous calendar period').click();
    // Waits for the heading to change before it is read again; otherwise the loop could see the
    // old month and click once too often.
    await expect.poll(() => heading.textContent()).not.toBe(shown);
  }
  // Bowl has no dates, so the day it is dropped on becomes both its start and its end.
  await drag('.calendar-unscheduled [data-record="r2"]', '[data-day="2026-09-22"]');
  // From the 15th to the 8th is minus seven days, so the end goes from the 17th to the 10th.
  await drag('.project-span[data-record="r1"]', '[data-day="2026-09-08"]');
  await tables.saved();
  expect((await tables.rows()).map(({ When }) => When)).toEqual([
    { start: '2026-09-08', end: '2026-09-10' },
    { start: '2026-09-22', end: '2026-09-22' },
    undefined,
  ]);
});

test('a range of days is written without the pointer', async () => {
  await tables.show(plan());
  await tables.cell('r2', 'Name').click();
  // Entries with a slash are typed as text and the others pressed as keys. Tab leads from the
  // first day to the last within the same cell.
  for (const key of ['Escape', 'End', '9/1/2026', 'Tab', '9/3/2026', 'Enter']) {
    if (key.includes('/')) await page.keyboard.type(key);
    else await page.keyboard.press(key);
  }
  await tables.saved();
  expect((await tables.rows())[1]).toMatchObject({ When: { start: '2026-09-01', end: '2026-09-03' } });
});

test('the timeline leads to records of other weeks, and begins today again without a date', async () => {
  await tables.show(plan());
  await layout('Timeline');
  const first = page.locator('.timeline-days > span').first();
  // Read from the page while no start has been chosen, so the test doesn't depend on the day it
  // runs.
  const today = await first.getAttribute('title');
  const start = page.getByRole('textbox', { name: 'Timeline starts' });
  // In December 2020 Stair's dates lie far ahead, so its line shows a button with an arrow to the
  // right instead of a bar.
  await start.fill('12/1/20');
  await start.press('Enter');
  await page.getByRole('button', { name: '2026 →' }).click();
  // The button sets the start to the record's own first day, and the bar can then be found by its
  // title.
  await expect.poll(() => first.getAttribute('title')).toBe('2026-09-15');
  await page.getByTitle('2026-09-15 → 2026-09-17').waitFor();
  await start.fill('');
  await start.press('Enter');
  await expect.poll(() => first.getAttribute('title')).toBe(today);
  // A draw leaves the field alone while it has the focus; only leaving it writes today's date into
  // it.
  await start.blur();
  // A date without a time is parsed as midnight UTC. Formatted in a zone west of it, the day
  // before would come out.
  const written = new Date(today!).toLocaleDateString('en-US', {
    ...({ year: 'numeric', month: '2-digit', day: '2-digit', timeZone: 'UTC' } as const),
  });
  expect(await start.inputValue()).toBe(written);
});

test('groups of people have their names, and a card added to the lane without a value gets none', async () => {
  // The default matters: a card added to the lane without a value must store an empty status, not
  // "Open".
  const status = { type: 'choice', options: ['Open', 'Done'], default: 'Open' } as const;
  await tables.show(tableOf('Shots', { Name: 'text', Who: 'person', Status: status }, ['Stair', 'local-user']));
  await page.getByRole('button', { name: 'Group', exact: true }).click();
  await page.getByLabel('Group by').selectOption({ label: 'Who' });
  await page.getByRole('button', { name: 'Apply grouping' }).click();
  await expect.poll(() => page.locator('.project-group-toggle > b').textContent()).toBe('You (local)');
  await layout('Kanban');
  await page.locator('.without-value').getByRole('button', { name: 'Add card' }).click();
  await page.keyboard.type('Bowl');
  await page.keyboard.press('Enter');
  await tables.saved();
  expect((await tables.rows())[1]).toEqual({ Name: 'Bowl', Status: '' });
});

test('conditions hide records once they are applied, and a chip takes one away', async () => {
  await tables.show(plan());
  const count = () => page.locator('.project-table-footer').textContent();
  await page.getByRole('button', { name: 'Filter', exact: true }).click();
  await page.getByText('Add condition').click();
  await page.getByLabel('Field', { exact: true }).selectOption({ label: 'Status' });
  await page.getByRole('checkbox', { name: 'Done' }).check();
  // Ticking an option alone hides nothing yet; the count changes only with Apply.
  expect(await count()).toBe('3 records');
  await page.getByRole('button', { name: 'Apply' }).click();
  await expect.poll(count).toBe('1 of 3 records');
  await page.getByTitle('Remove filter Status').click();
  await expect.poll(count).toBe('3 records');
});

test('conditions on ticks and dates read as their cells do', async () => {
  await tables.show(
    tableOf('Shots', { Name: 'text', Final: 'checkbox', Due: 'date' }, ['A', true, '2026-09-02'], ['B'], ['C', true]),
  );
  // Final is applied with the value it starts with, Due with a typed one. A and C are ticked but
  // only A is due that day, so both conditions together leave one record.
  for (const [field, value] of [['Final'], ['Due', '9/2/26']] as const) {
    await page.getByRole('button', { name: 'Filter' }).click();
    await page.getByText('Add condition').click();
    // In the second round the condition on Final may be listed as well, so the newest field is the
    // last one.
    await page.getByLabel('Field', { exact: true }).last().selectOption({ label: field });
    if (value) {
      await page.getByRole('textbox', { name: 'Value' }).fill(value);
      await page.keyboard.press('Enter');
    } else await page.getByRole('button', { name: 'Apply' }).click();
  }
  await expect.poll(() => page.locator('.project-table-footer').textContent()).toBe('1 of 3 records');
  expect(await page.locator('.project-filter-chips > button').allTextContents()).toEqual([
    'Final Is Yes',
    'Due Is 09/02/2026',
  ]);
});

test('a saved view brings its layout back, and says when it was changed', async () => {
  await tables.show(plan());
  await layout('Kanban');
  await page.getByRole('button', { name: 'Save view', exact: true }).click();
  await page.keyboard.type('Lanes');
  await page.getByRole('button', { name: 'Save', exact: true }).click();
  const state = page.locator('.project-view-state b');
  await expect.poll(() => state.textContent()).toBe('Saved view settings');
  await layout('Table');
  // Choosing another layout leaves the saved view open, which is why it counts as modified and can
  // be discarded.
  await expect.poll(() => state.textContent()).toBe('View modified');
  await page.getByLabel('Discard view changes').click();
  await expect.poll(() => page.locator('.project-task-card').count()).toBe(3);
  // No visibility was chosen, so the view is stored as personal.
  expect((await tables.stored())[0]!.savedViews).toMatchObject([{ name: 'Lanes', scope: 'personal' }]);
  // The way back offers no change of it.
  await page.getByRole('button', { name: 'All records' }).click();
  await expect.poll(() => state.textContent()).toBe('Custom view');
  expect(await page.getByLabel('Save view changes').isVisible()).toBe(false);
});

// Harbour lies within Coast, and the first record belongs to Coast. Deleting Coast must take
// `parentId` from the one and `sectionId` from the other.
test('records and sections move together: a deleted section leaves its records and lifts its children', async () => {
  const sections = [
    { id: 'a', name: 'Coast' },
    { id: 'b', name: 'Harbour', parentId: 'a' },
  ];
  const table = plan();
  const [first, ...others] = table.rows;
  await tables.show({ ...table, sections, rows: [{ ...first!, sectionId: 'a' }, ...others] });
  // The sidebar may be open or closed at this point; the toggle is clicked only if the tree can't
  // be seen.
  if (!(await page.locator('.section-tree').isVisible())) await page.locator('.table-sidebar-toggle').click();
  await page.locator('.section-tree [data-section="a"]').hover();
  await page.getByLabel('Manage Coast').click();
  await page.getByRole('button', { name: 'Delete section' }).click();
  await tables.saved();
  const [stored] = await tables.stored();
  expect([stored!.sections, stored!.rows[0]!.sectionId]).toEqual([[{ id: 'b', name: 'Harbour' }], undefined]);
});

test('every view can be read in a narrow window, and nothing is pushed out of it', async () => {
  const table = plan();
  table.name = 'Everything that the river crew still has to deliver before the exhibition opens';
  await tables.show(table);
  /** Words that don't fit where they stand, and buttons beyond the edge. */
  const faults = (words: string) =>
    page.evaluate((words) => {
      // This function runs inside the page, so it can use only its argument and the document,
      // nothing from the test around it.
      const panel = document.querySelector('.project-main')!.getBoundingClientRect();
      const all = (selector: string) =>
        [...document.querySelectorAll<HTMLElement>(selector)].filter((element) =>
          element.checkVisibility({ visibilityProperty: true }),
        );
      // One pixel is allowed for rounding. Words in a calendar day or the timeline's head are also
      // measured against that container; for others `cell` is the element itself, and only the
      // first check can apply.
      const cut = all(words).filter((element) => {
        const cell = element.closest('.calendar-day, .timeline-days') ?? element;
        return (
          element.scrollWidth > element.clientWidth + 1 ||
          element.getBoundingClientRect().right > cell.getBoundingClientRect().right + 1
        );
      });
      const beyond = all('.project-collection-heading > button').filter(
        (button) => button.getBoundingClientRect().right > panel.right,
      );
      // Answers the labels rather than a count, so a failure names the elements that don't fit.
      return [...cut, ...beyond].map((element) => element.ariaLabel || element.textContent);
    }, words);
  // The keys are the names of the layout tabs, the values the words to measure in each.
  const words = {
    Table: '.project-collection-heading > button',
    Kanban: '.project-view-settings > button',
    Calendar: '.calendar-day-name',
    Timeline: '.timeline-days b',
  };
  const size = page.viewportSize()!;
  try {
    for (const [view, selector] of Object.entries(words)) {
      // Back to the full size first, so that each layout is chosen under the same conditions and
      // not in the last narrow window.
      await page.setViewportSize(size);
      await layout(view);
      await page.locator(selector).first().waitFor();
      for (const width of [420, 600, 900]) {
        await page.setViewportSize({ width, height: 700 });
        await expect.poll(() => faults(selector), { message: `${view} ${width}` }).toEqual([]);
      }
    }
  } finally {
    // The page is shared, so its size is restored even when a check fails.
    await page.setViewportSize(size);
  }
});
