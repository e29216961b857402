// What a team's tables take from files: images of records, sent to the service and shown by others, and rows.

import { copyFileSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, afterEach, beforeEach, expect, test } from 'vitest';
import { ask } from '../src/cloud/core/ask.ts';
import { boardRoutes } from '../src/cloud/routes.ts';
import type { StoredTable } from '../src/tables/changes/requests.ts';
import { tableRoutes } from '../src/tables/routes.ts';
import { type App, startApp } from './app.ts';
import { tableOf } from './example-table.ts';
import { startTestService, type TestService } from './service.ts';

const folder = mkdtempSync(join(tmpdir(), 'quillfen-'));
/**
 * The assertion gives the three paths their types, since `map` only promises a list of some
 * length.
 */
const [notes, a, b] = ['notes.txt', 'a.gif', 'b.gif'].map((name) => join(folder, name)) as [string, string, string];
// All three hold the same GIF, so the text file, which is refused below, differs from the two
// accepted ones by its name alone.
for (const path of [notes, a, b]) copyFileSync(join(import.meta.dirname, 'media', 'three-colors.gif'), path);
// Both tests use the folder, so it goes after the last of them and not after each.
afterAll(() => rmSync(folder, { recursive: true, force: true, maxRetries: 5 }));

let service: TestService;
let app: App;

// The table has to be with the service before the application opens the board, so the application
// starts last.
beforeEach(async () => {
  service = await startTestService();
  const mara = service.member('Mara');
  const { board: made } = await ask(mara, boardRoutes.createBoard, { body: { name: 'River', visibility: 'private' } });
  const table = tableOf('plan', { Name: 'text', Images: { type: 'photos', imageAttachments: true } }, [
    'Bridge',
  ]) as StoredTable;
  // The service doesn't know this table yet, which is what revision -1 says.
  const operations = [{ tableId: 'plan', revision: -1, table }];
  await ask(mara, tableRoutes.transaction, {
    board: made.id,
    body: { operationId: 'first', catalogRevision: 0, operations },
  });
  app = await startApp({ member: mara });
  // The function runs in the page, where this test's variables don't exist. That is why the id is
  // passed along as an argument.
  expect(await app.page.evaluate((id) => board.openLinkedBoard(id), made.id)).toEqual({ ok: true, value: true });
  // The tab comes with the title bar, which shows once the pointer is at the upper edge.
  await app.page.mouse.move(600, 1);
  await app.page.click('#organize-tab');
});
// The application goes first, so that it doesn't lose its service while it still runs.
afterEach(async () => {
  await app.stop();
  await service.stop();
});

test('images are added to a cell, shown small and large, and taken out again', async () => {
  const { page } = app;
  const cell = page.locator('td[data-row="r1"][data-col="Images"]');
  const add = async (...files: string[]): Promise<void> => {
    // The answer has to lie ready before the button opens the dialog.
    app.answerDialog(files);
    await cell.click({ position: { x: 150, y: 8 } });
    await cell.getByLabel('Add images').click();
  };
  await add(notes);
  await expect.poll(() => page.textContent('#toast')).toBe('Choose PNG, JPEG, WebP or GIF images up to 10 MiB.');

  await add(a, b);
  // Counts images that are marked as ready, so an image that is still on its way doesn't pass.
  const shown = cell.locator('img[data-image-ready="yes"]');
  await expect.poll(() => shown.count()).toBe(2);
  await shown.first().click();
  const large = page.locator('dialog[open] img[data-image-ready="yes"]');
  await large.waitFor();
  await page.keyboard.press('Escape');

  await cell.locator('figure').first().hover();
  await cell.getByLabel('Remove image').first().click();
  await expect.poll(() => shown.count()).toBe(1);
});

test('rows come from a file, however it was chosen in the system’s dialog', async () => {
  const { page } = app;
  const rows = join(folder, 'rows.csv');
  // The heading is the name of the table's text field, and two rows follow.
  writeFileSync(rows, 'Name\nPier\nFerry\n');
  // First thought better of.
  for (const chosen of [null, [rows]]) {
    // The first round answers with null, a dialog closed without a choice, and the second with the
    // file. The import must still work after the refusal.
    await page.getByLabel('Table actions').first().click();
    await page.getByRole('menuitem', { name: 'Import rows' }).click();
    app.answerDialog(chosen);
  }
  // Bridge, Pier and Ferry. A row taken in twice would make the number wrong.
  await expect.poll(() => page.locator('.project-record').count()).toBe(3);
});
