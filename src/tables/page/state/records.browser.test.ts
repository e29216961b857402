/*
 * Runs the tables in a browser page and checks how values read in formulas, built names, lookups,
 * filters, search, group headings and exported files. The list `fields` feeds the first and the
 * last test, where a field's place gives its ID, so that the link at place 7 is `f7`. A test shows
 * its own tables, with the items they refer to set in `tables.around` beforehand, and then reaches
 * the page's modules through `page.evaluate`.
 */
import { expect, test } from 'vitest';
import { tableOf } from '../../../../tests/example-table.ts';
import { item } from '../../../../tests/small-scene.ts';
import { openTables } from '../../../../tests/tables.ts';
import type { Column, Value } from '../../table.ts';

/**
 * Types for modules that are globals in the browser page. They can be used only inside callbacks
 * of `page.evaluate`, which run there and get values of this test just as arguments.
 */
declare const records: typeof import('./records.ts');
declare const tableState: typeof import('./tables.ts');
declare const tableView: typeof import('./view.ts');
declare const cells: typeof import('../cells/display.ts');
declare const csv: typeof import('../grid/csv.ts');

const tables = await openTables({
  records: '../src/tables/page/state/records.ts',
  tableView: '../src/tables/page/state/view.ts',
  cells: '../src/tables/page/cells/display.ts',
  csv: '../src/tables/page/grid/csv.ts',
});
const { page } = tables;

/**
 * This is 12:00 in Berlin, where winter time is one hour ahead of UTC. The expected texts say
 * 12:00, so the tables that use it must set that time zone.
 */
const noon = '2026-03-02T11:00:00.000Z';
const oneDay = { start: '2026-03-02', end: '2026-03-04' };

/** A field of each sort: how it is set, what it holds, what others read of it, and what else a search finds it by. */
const fields: readonly [string | Partial<Column>, Value, string, string?][] = [
  ['text', 'Low light', 'Low light'],
  [{ type: 'number', format: 'currency', currency: 'EUR', decimals: 2 }, 1234.5, '1234.5', '1,234.50'],
  [{ type: 'number', format: 'percent' }, 20, '20', '20%'],
  [{ type: 'choice', options: ['Open'] }, 'Open', 'Open'],
  ['date', '2026-03-02', '2026-03-02', '03/02/2026'],
  ['person', 'local-user', 'You (local)'],
  ['checkbox', true, 'true'],
  ['link', { url: 'https://example.com/a', label: 'Reference' }, 'https://example.com/a', 'reference'],
  ['longtext', 'Wait for the boat', 'Wait for the boat'],
  [{ type: 'multi', options: ['Sound', 'Cut'] }, ['Sound', 'Cut'], 'Sound, Cut'],
  ['duration', 90, '90'],
  ['daterange', oneDay, '2026-03-02 → 2026-03-04', '03/04/2026'],
  [{ type: 'timecode', fps: 25 }, '01:02:03:04', '01:02:03:04'],
  ['datetime', noon, '2026-03-02 12:00'],
  ['datetimerange', { start: noon, end: noon }, '2026-03-02 12:00 → 2026-03-02 12:00'],
  ['asset', 'coast', 'Coast.png'],
  ['record', ['bowl'], 'Bowl'],
  ['linked', '', 'Coast.png'],
  ['group', '', 'River'],
  ['=0.1 + 0.2', '', '0.3'],
];

test('a field of each type reads alike in formulas, lookups, built names, filters and the search', async () => {
  tables.around = { items: [item('coast', { name: 'Coast.png' })] };
  const own = Object.fromEntries(fields.map(([field], at) => [`f${at}`, field]));
  const values = fields.map(([, value]) => value);
  // Two records for each field, with the same values in all of them. Their names are left empty
  // because the loop below has them computed.
  const shots = tableOf(
    'Shots',
    { Name: 'text', ...own },
    ...fields.flatMap(() => [
      ['', ...values],
      ['', ...values],
    ]),
  );
  shots.sections = [{ id: 's', name: 'River' }];
  shots.timeZone = 'Europe/Berlin';
  for (const [at, row] of shots.rows.entries()) {
    // Records 6 and 7 both belong to `f3`: the even one reads it by a formula, the odd one by a
    // name builder.
    const id = `f${at >> 1}`;
    row.primaryCell = at % 2 ? { mode: 'builder', columns: [id] } : { mode: 'formula', formula: `{${id}} & ""` };
    // Fields of the types `linked` and `group` are given no value of their own; they read this
    // link and this section.
    Object.assign(row, { sectionId: 's', links: [{ id: 'coast', kind: 'item' }] });
  }
  shots.rows.push({ id: 'bowl', values: { Name: 'Bowl' } });
  const looked = Object.fromEntries(
    fields.map((_, at) => [`l${at}`, { type: 'lookup', linkColumn: 'To', lookupColumn: `f${at}` } as const]),
  );
  const to = { type: 'record', targetTable: 'Shots' } as const;
  // B links to nothing, so its lookups are empty, and a filter that wrongly lets it pass shows up
  // as `r1,r2`.
  const looks = { ...tableOf('Looks', { Name: 'text', To: to, ...looked }, ['A', ['r1']], ['B', []]) };
  looks.timeZone = 'Europe/Berlin';

  await tables.show(shots, looks);
  const names = await page.evaluate(() => {
    const [name] = tableState.table().columns;
    return tableState.table().rows.map((row) => cells.display(row, name!));
  });
  const expected = fields.map(([, , text]) => text);
  // The record Bowl is at the even place 40 and is cut off here. A formula joins several options
  // without a space, as in `Sound,Cut`.
  expect(names.filter((_, at) => at % 2 === 0).slice(0, -1)).toEqual(expected.map((text) => text.replace(', ', ',')));
  // Built names lose colons and slashes: `01:02:03:04` becomes `01020304`.
  expect(names.filter((_, at) => at % 2)).toEqual(expected.map((text) => text.replace(/[:/]/g, '')));

  // Forty of the 41 records hold the value searched for, so each query has to find at least 40.
  const found = await page.evaluate(
    (queries) =>
      queries.map((query) => {
        tableView.updateView({ query });
        return records.shown().rows.length;
      }),
    fields.map(([, , text, drawn = text]) => drawn),
  );
  // Some find the other record, too.
  expect(found.filter((count) => count < shots.rows.length - 1)).toEqual([]);

  await page.evaluate(() => tableState.selectTable('Looks'));
  const passed = await page.evaluate(
    (texts) =>
      texts.map((value, at) => {
        tableView.updateView({ filters: [{ column: `l${at}`, operator: 'equals', value }] });
        return records
          .shown()
          .rows.map(({ id }) => id)
          .join();
      }),
    expected,
  );
  expect(passed).toEqual(fields.map(() => 'r1'));
});

test('numbers are found as numbers, and headings read as the cells do', async () => {
  const cost = { type: 'number', format: 'currency', currency: 'EUR', decimals: 2 } as const;
  const table = tableOf('T', { Name: 'text', Cost: cost, Day: 'date', Done: 'checkbox', Sum: '={Cost} * 3' }, [
    ...['A', 1234.5, '2026-03-02', true],
  ]);
  await tables.show({ ...table, rows: [...table.rows, { id: 'r2', values: { Name: 'B', Cost: 0.1 } }] });
  const view = (patch: object) =>
    page.evaluate((patch) => {
      // The empty list comes first, so filters of an earlier call are gone unless the patch brings
      // its own.
      tableView.updateView({ filters: [], ...patch });
      return records.shown().groups.map(({ name, rows }) => `${name}: ${rows.map(({ id }) => id)}`);
    }, patch);
  const only = (column: string, operator: string, value: string) => view({ filters: [{ column, operator, value }] });
  expect(await only('Cost', 'equals', '1234.50')).toEqual(['All rows: r1']);
  // In floating point 0.1 * 3 is 0.30000000000000004. It must still equal 0.3 here, and must not
  // count as greater in the next check.
  expect(await only('Sum', 'equals', '0.3')).toEqual(['All rows: r2']);
  expect(await only('Sum', 'greater', '0.3')).toEqual(['All rows: r1']);
  expect(await view({ groupBy: 'Cost' })).toEqual(['€1,234.50: r1', '€0.10: r2']);
  expect(await view({ groupBy: 'Day' })).toEqual(['03/02/2026: r1', 'Unassigned: r2']);
  // An unset checkbox is grouped under No, whereas the unset day above is Unassigned.
  expect(await view({ groupBy: 'Done' })).toEqual(['Yes: r1', 'No: r2']);
});

test('an exported file reads back as the same values', async () => {
  tables.around = { items: [item('coast', { name: 'Coast.png', assetId: 'asset' })] };
  const own = Object.fromEntries(fields.map(([field], at) => [`f${at}`, field]));
  const table = tableOf('Shots', { Name: 'text', ...own }, ['Stair', ...fields.map(([, value]) => value)]);
  table.rows.push({ id: 'bowl', values: { Name: 'Bowl' } });
  await tables.show({ ...table, timeZone: 'Europe/Berlin' });
  const file = await page.evaluate(async () => {
    let text = '';
    const exportTable = async (given: { text: string }) => {
      ({ text } = given);
      return { ok: true };
    };
    const core = board;
    // Replaces the global `board` just during the export, to catch the text. The real one has to
    // be back before the import.
    Object.assign(globalThis, { board: { exportTable } });
    await csv.exportRows();
    Object.assign(globalThis, { board: core });
    return text;
  });
  const chooser = page.waitForEvent('filechooser');
  await page.evaluate(() => {
    // Not awaited, as the import needs a file, which is chosen only after this call has returned.
    const { run } = csv.csvEntries[1]!()!;
    void run!();
  });
  await (await chooser).setFiles({ name: 'Shots.csv', mimeType: 'text/csv', buffer: Buffer.from(file) });
  // Two records were there and the import adds both again, so the copy of the first is the third.
  await expect.poll(async () => (await tables.rows()).length).toBe(4);
  const [first, , again] = await tables.rows();
  const filled = (row: object) => Object.fromEntries(Object.entries(row).filter(([, value]) => value !== ''));
  // Files have no labels of links.
  const link = { f7: { url: 'https://example.com/a', label: '' } };
  expect(filled(again!)).toEqual({ ...filled(first!), ...link });
});
