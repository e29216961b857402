// Images that the records and sections of a team's tables hold: sent to the service, and shown by others.

import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { ask } from '../src/cloud/core/ask.ts';
import { boardRoutes } from '../src/cloud/routes.ts';
import type { StoredTable } from '../src/tables/changes/requests.ts';
import { tableRoutes } from '../src/tables/routes.ts';
import { type App, startApp } from './app.ts';
import { tableOf } from './example-table.ts';
import { startTestService, type TestService } from './service.ts';

let service: TestService;
let app: App;

beforeEach(async () => {
  service = await startTestService();
  const mara = service.member('Mara');
  const { board: made } = await ask(mara, boardRoutes.createBoard, { body: { name: 'River', visibility: 'private' } });
  const table = tableOf('plan', { Name: 'text', Images: { type: 'photos', imageAttachments: true } }, [
    'Bridge',
  ]) as StoredTable;
  const operations = [{ tableId: 'plan', revision: -1, table }];
  await ask(mara, tableRoutes.transaction, {
    board: made.id,
    body: { operationId: 'first', catalogRevision: 0, operations },
  });
  app = await startApp({ member: mara });
  expect(await app.page.evaluate((id) => board.openLinkedBoard(id), made.id)).toEqual({ ok: true, value: true });
  await app.page.mouse.move(600, 1);
  await app.page.click('#organize-tab');
});
afterEach(async () => {
  await app.stop();
  await service.stop();
});

test('images are added to a cell, shown small and large, and taken out again', async () => {
  const { page } = app;
  const cell = page.locator('td[data-row="r1"][data-col="Images"]');
  const add = async (...files: { name: string; mimeType: string; buffer: Buffer }[]): Promise<void> => {
    await cell.click({ position: { x: 150, y: 8 } });
    const [chooser] = await Promise.all([page.waitForEvent('filechooser'), cell.getByLabel('Add images').click()]);
    await chooser.setFiles(files);
  };
  const buffer = readFileSync(join(import.meta.dirname, 'media', 'three-colors.gif'));
  await add({ name: 'notes.txt', mimeType: 'text/plain', buffer });
  await expect.poll(() => page.textContent('#toast')).toBe('Choose PNG, JPEG, WebP or GIF images up to 10 MiB.');

  await add({ name: 'a.gif', mimeType: 'image/gif', buffer }, { name: 'b.gif', mimeType: 'image/gif', buffer });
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
