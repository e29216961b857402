// What hands type into a table, at any speed, is what a spreadsheet would make of it.

import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, afterEach, expect, test, vi } from 'vitest';
import { saveArchive } from '../src/boards/core/save-archive.ts';
import { ask } from '../src/cloud/core/ask.ts';
import { boardRoutes } from '../src/cloud/routes.ts';
import type { StoredTable } from '../src/tables/changes/requests.ts';
import { tableRoutes } from '../src/tables/routes.ts';
import { type App, startApp } from './app.ts';
import { startTestService, type TestService } from './service.ts';
import { board as boardOf } from './small-scene.ts';
import { Spreadsheet } from './spreadsheet.ts';

// A computer with ten times the work takes ten times as long.
vi.setConfig({ testTimeout: 600_000 });

const folder = mkdtempSync(join(tmpdir(), 'quillfen-'));
afterAll(() => rmSync(folder, { recursive: true }));
/**
 * The first test starts no service, and a start may fail, so what is cleaned up may be missing.
 */
let app: App | undefined;
let service: TestService | undefined;
afterEach(async () => {
  await app?.stop();
  await service?.stop();
});

/**
 * Five cells to a row in both tables. Gaps are left on purpose in the data, so that keys also meet
 * empty cells.
 */
const shots = [
  ['Stair', 'low sun', '8', '2026-09-11', 'Open'],
  ['Bowl', '', '17', '', 'Open'],
  ['Arch', '', '', '2026-10-02', ''],
  ['Cup', 'blue', '2', '', 'Done'],
  ['Dome', '', '', '', 'Open'],
  ['Elm', '', '31', '2026-12-24', 'Cut'],
];
const crew = [
  ['Noor', 'bench', '4', '', ''],
  ['Edda', '', '', '2026-10-02', 'Open'],
  ['Tomas', 'b', '2', '', 'Done'],
];

/** The same numbers for the same seed. */
const randomFrom = (seed: number) => () => {
  // The seed must not be 0, or it would stay 0 for good. The product stays below 2 to the power of
  // 53 and is therefore exact. Seed 46 becomes 2220466, which gives about 0.00103; results lie
  // between 0 and 1 and reach neither.
  seed = (seed * 48_271) % 2_147_483_647;
  return seed / 2_147_483_647;
};

/** At the speed of somebody who holds a key, who types fast, and who doesn't. */
async function typeAll({ page }: App, sheet: Spreadsheet): Promise<void> {
  await page.mouse.move(600, 1);
  await page.click('#organize-tab');
  await page.click('.table-sidebar-toggle');
  await page.click('td[data-row="r1"][data-col="Name"]');
  // The click opens the field over the cell; Escape closes it, so that the keys start from a cell
  // that is merely selected.
  await page.keyboard.press('Escape');
  // That makes 120 acts. The comparison after every forty tells at which speed page and sheet came
  // apart.
  for (const gap of [12, 60, 150]) {
    for (let act = 0; act < 40; act++) await sheet.press(page, gap);
    await sheet.check(page);
  }
}

test('random keys leave on a board of this computer what a spreadsheet would hold', async () => {
  // With a fixed seed the sheet draws the same numbers in each run, so a failure can be met again.
  const sheet = new Spreadsheet(randomFrom(46), { shots, crew });
  const file = join(folder, 'keys.pelliton');
  // The empty list of sections comes first, so that a table which has its own keeps them.
  const tables = sheet.tables().map((table) => ({ table: { sections: [], ...table }, revision: 0 }));
  const localTables = { version: 1, id: 'keys', revision: 0, tables, receipts: [], trash: {} };
  await saveArchive(file, boardOf({ localTables }), () => undefined);
  app = await startApp();
  app.answerDialog([file]);
  await app.page.evaluate(() => document.getElementById('open')!.click());
  // Typing must not begin before the board from the file has taken the place of the one shown at
  // the start.
  await expect.poll(() => app!.page.textContent('#scene-name')).toContain('keys');
  await typeAll(app, sheet);
});

test('and on a board of a team whose service is far away', async () => {
  const sheet = new Spreadsheet(randomFrom(7), { shots, crew });
  service = await startTestService();
  const mara = service.member('Mara');
  const { id } = (await ask(mara, boardRoutes.createBoard, { body: { name: 'River', visibility: 'private' } })).board;
  const tables = sheet.tables() as StoredTable[];
  await ask(mara, tableRoutes.transaction, {
    board: id,
    body: {
      operationId: 'first',
      catalogRevision: 0,
      operations: tables.map((table) => ({ tableId: table.id, revision: -1, table })),
    },
  });
  app = await startApp({ member: mara });
  await app.page.evaluate((id) => board.openLinkedBoard(id), id);
  // The delay begins after the board is open, so it slows the typing and not the preparation. The
  // high count keeps it in force to the end.
  for (const method of ['GET', 'POST'])
    await service.diagnose('rules', { method, path: '/api/*', count: 100_000, effect: { delay: 150 } });
  await typeAll(app, sheet);
});
