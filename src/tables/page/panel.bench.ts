// What the panel costs with the largest table: 1000 records of 40 fields with formulas and links.

import { setTimeout as wait } from 'node:timers/promises';
import { exampleTable } from '../../../tests/example-table.ts';
import { middle, report } from '../../../tests/measure.ts';
import { openUncheckedTables } from '../../../tests/tables.ts';
import { copyTable, type Table } from '../table.ts';

/**
 * Known only in the page. The timed lines are passed as text and reach them there by name.
 */
declare const tableState: typeof import('./state/tables.ts');
declare const tableView: typeof import('./state/view.ts');

const tables = await openUncheckedTables({ tableView: '../src/tables/page/state/view.ts' });
const { page } = tables;
page.on('pageerror', (error) => console.error(error));

/** The people of the example belong to a team. */
function largest(): Table {
  const table = copyTable(exampleTable(1000, 41));
  // Both the columns and their values go, so that no row keeps a value for a field that is no
  // longer there.
  const people = new Set(table.columns.filter(({ type }) => type === 'person').map(({ id }) => id));
  table.columns = table.columns.filter(({ id }) => !people.has(id));
  for (const row of table.rows) for (const id of people) delete row.values[id];
  return table;
}
await tables.show(largest());
const rounds = 9;

/** From the start of these lines until what they changed has been painted, in milliseconds. */
const untilPainted = (lines: string): Promise<number> =>
  page.evaluate(`(async () => {
    const start = performance.now();
    // Asked for first, so that it isn't told only after the checks that wait for the same frame.
    const painted = new Promise((done) => requestAnimationFrame(() => setTimeout(done)));
    ${lines};
    await painted;
    return performance.now() - start;
  })()`);

/** How long it takes when there is nothing to do: other work on this computer counts too. */
const idle: number[] = [];
// Empty lines measure the bare wait for a frame, which is later taken off the other results.
for (let round = 0; round < rounds; round++) idle.push(await untilPainted(''));
const frame = middle(idle);

/**
 * The round is handed to act so that each pass can write something new; a repeated value might
 * cost nothing. If the middle time were 40 and a bare frame 16, 24 would be reported against the
 * limit.
 */
async function painted(what: string, act: (round: number) => string, most: number): Promise<void> {
  const times: number[] = [];
  for (let round = 0; round < rounds; round++) {
    times.push(await untilPainted(act(round)));
    // Outside the measured time, and awaited so that storing one change doesn't slow the next
    // round.
    await tables.saved();
  }
  report(`${what}, beside a frame`, middle(times) - frame, most, ' ms');
}

const opened: number[] = [];
for (let round = 0; round < rounds; round++) {
  // Each round needs a closed panel, and the pause lets what closing sets off settle before the
  // clock starts.
  await page.evaluate(() => tableState.close());
  await wait(200);
  opened.push(
    await page.evaluate(async () => {
      const start = performance.now();
      document.getElementById('organize-tab')!.click();
      const isShown = (): boolean => !!document.querySelector('.project-table-panel td[data-row]');
      // Looks only after a frame has had time to be painted, and at least once, so the result
      // includes showing the first cells.
      do await new Promise((next) => requestAnimationFrame(() => setTimeout(next)));
      while (!isShown());
      return performance.now() - start;
    }),
  );
  await tables.saved();
}
report('Opening the panel', middle(opened), 300, ' ms');
await painted(
  'A finished edit, until it is seen',
  (round) => `void tableState.mutate((table) => { table.rows[3].values.text = 'Take ${round}'; })`,
  34,
);
await painted('Reading the table again, with nothing new', () => 'void tableState.refresh()', 34);
await painted('A search through all records', (round) => `tableView.updateView({ query: 'shot ${round}' })`, 50);

// The last search would leave few records or none; the moves and the scrolling need the full
// table.
await page.evaluate(() => tableView.updateView({ query: '' }));
await page.locator('td[data-type="filename"]').first().click();
/**
 * Dispatched inside the page, so the time of a key press sent from the test process isn't counted.
 */
const press = (key: string): string =>
  `document.activeElement.dispatchEvent(new KeyboardEvent('keydown', { key: '${key}', bubbles: true, cancelable: true }))`;
await painted('A moved cell', () => press('ArrowDown'), 17);
for (const [way, step] of [
  ['down', 'scrollTop += 100'],
  ['sideways', 'scrollLeft += 100'],
] as const) {
  // Sixty steps of 100 pixels go 6000 pixels in all, so that new rows or columns have to come into
  // view.
  const frames: number[] = [];
  for (let round = 0; round < 60; round++)
    frames.push(await untilPainted(`document.querySelector('.project-grid-wrap').${step}`));
  report(`A frame of scrolling ${way}, beside one without`, middle(frames) - frame, 16, ' ms');
}

await page.context().browser()!.close();
// Ends the process even if something still keeps it waiting.
process.exit();
