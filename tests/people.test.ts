// What people ask of each other on a team board reaches them, wherever they are, and leads them to it.

import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { ask } from '../src/cloud/core/ask.ts';
import { boardRoutes, liveRoutes } from '../src/cloud/routes.ts';
import type { StoredTable } from '../src/tables/changes/requests.ts';
import { tableRoutes } from '../src/tables/routes.ts';
import { type App, startApp, until } from './app.ts';
import { tableOf } from './example-table.ts';
import { startTestService, type TestMember, type TestService } from './service.ts';

// Follows a request from one team member to another through running applications and a test
// service. Each test gets a fresh service with two members; open starts an application for one of
// them and notes it in a shared list, so that all are stopped before the service they talk to.
// Boards and tables are set up directly through the service's routes, and the pages are then used
// as a person would use them.
vi.setConfig({ testTimeout: 180_000 });

let service: TestService;
let mara: TestMember;
let ilse: TestMember;
const apps: App[] = [];
beforeEach(async () => {
  service = await startTestService();
  [mara, ilse] = [service.member('Mara Lind'), service.member('Ilse Verhoeven')];
});
afterEach(async () => {
  // Taking the entries out while reading them leaves the list empty, so the next test doesn't stop
  // these again.
  for (const app of apps.splice(0)) await app.stop();
  await service.stop();
});

async function open(member: TestMember, boardId?: string): Promise<App> {
  const app = await startApp({ member });
  apps.push(app);
  // The function runs in the page: board is a global there, and the id has to be handed over
  // because variables of this file can't be reached.
  if (boardId) await app.page.evaluate((id) => board.openLinkedBoard(id), boardId);
  return app;
}

test('a task on a note reaches a colleague elsewhere, and leads her to the note', async () => {
  const body = { name: 'Chairs', visibility: 'team' } as const;
  const { board } = await ask(mara, boardRoutes.createBoard, { body });
  const there = await open(mara, board.id);
  // Ilse has no board open, so the task has to find her outside it.
  const elsewhere = await open(ilse);
  const bell = elsewhere.page.getByRole('button', { name: /^Notifications/ });
  await bell.click();
  await elsewhere.page.getByLabel('Desktop notifications').check();
  await elsewhere.page.keyboard.press('Escape');

  await there.setClipboard({ formats: { 'text/plain': 'Oak' } });
  await there.page.keyboard.press('Control+v');
  await there.page.locator('.reference').click({ button: 'right', position: { x: 8, y: 8 } });
  await there.page.click('#context-mention');
  const form = there.page.locator('dialog form');
  await form.getByLabel('@ Person').selectOption('Ilse Verhoeven');
  await form.getByLabel('Action').selectOption('Assign a task');
  await form.getByLabel('Title').fill('Find a darker oak');
  await form.getByRole('button', { name: 'Send' }).click();
  await there.page.waitForSelector('.is-focus');

  // The first key is undefined until a notice has come.
  const notice = await until(() => [...elsewhere.notices.keys()][0]);
  expect(notice).toBe('Find a darker oak · Mara Lind assigned you this task · Chairs');
  await expect.poll(() => bell.getAttribute('aria-label')).toBe('Notifications (1 unread)');
  elsewhere.clickNotice(notice);
  await elsewhere.page.locator('.is-focus', { hasText: 'Find a darker oak' }).getByText('Show on board').click();
  // Only the followed link can have brought the note into this window.
  await expect.poll(() => elsewhere.page.textContent('.reference')).toContain('Oak');
  await expect.poll(() => bell.getAttribute('aria-label')).toBe('Notifications');
});

test('a record opens from its notification, though its board has to be opened first', async () => {
  const body = { name: 'Shoots', visibility: 'team' } as const;
  const { id } = (await ask(mara, boardRoutes.createBoard, { body })).board;
  const scene = { version: 1, items: [], groups: [], annotations: [], layers: [] };
  await ask(mara, liveRoutes.goLive, { board: id, body: { scene, archiveRevision: 0 } });
  const { page } = await open(ilse);
  // Ilse's id in the person column is what concerns her; no message is sent separately.
  const table = tableOf('shots', { Name: 'text', Who: 'person' }, ['Lid on the shelf', ilse.id]) as StoredTable;
  const { revision: catalogRevision } = await ask(mara, tableRoutes.catalog, { board: id, query: {} });
  // The table is new to the board, hence -1 where an existing one would give its revision.
  const operations = [{ tableId: 'shots', revision: -1, table }];
  await ask(mara, tableRoutes.transaction, { board: id, body: { operationId: 'make', catalogRevision, operations } });

  // The opening bracket is only in the label while something is unread, so this click waits for
  // the notification to arrive.
  await page.getByRole('button', { name: /^Notifications \(/ }).click();
  await page.click('text=Open record');
  await expect
    .poll(() => page.getByLabel('Record details', { exact: true }).textContent())
    .toContain('Lid on the shelf');
});
