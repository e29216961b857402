// Several people on one board, each with an application of their own.

import { afterAll, afterEach, beforeAll, expect, test } from 'vitest';
import { ask } from '../src/cloud/core/ask.ts';
import { boardRoutes } from '../src/cloud/routes.ts';
import { setRole } from '../src/cloud/service/members.ts';
import { type App, startApp } from './app.ts';
import { startTestService, type TestMember, type TestService } from './service.ts';

let service: TestService;
let people: TestMember[];
const apps: App[] = [];
beforeAll(async () => {
  service = await startTestService();
  people = ['Mara', 'Ilse'].map((name) => service.member(name));
});
afterEach(async () => {
  for (const app of apps.splice(0)) await app.stop();
});
afterAll(() => service.stop());

async function teamBoard(name = 'Chairs'): Promise<string> {
  const [owner, ...others] = people;
  const { id } = (await ask(owner!, boardRoutes.createBoard, { body: { name, visibility: 'private' } })).board;
  for (const each of others) setRole(service.service, { id, owner: owner!.id } as never, each.id, 'editor');
  return id;
}

async function open(member: TestMember, id: string): Promise<App> {
  const app = await startApp({ member });
  apps.push(app);
  expect(await app.page.evaluate((id) => board.openLinkedBoard(id), id)).toEqual({ ok: true, value: true });
  return app;
}

const contents = (app: App) => app.page.locator('.reference').allTextContents();
async function writeNote(app: App, text: string): Promise<void> {
  app.setClipboard({ formats: { 'text/plain': text } });
  await app.page.keyboard.press('Control+v');
  await expect.poll(() => contents(app)).toContain(text);
}

test('what one adds, the other has at once', async () => {
  const id = await teamBoard();
  const [mara, ilse] = [await open(people[0]!, id), await open(people[1]!, id)];
  await writeNote(mara, 'Oak or ash?');
  await expect.poll(() => contents(ilse)).toEqual(['Oak or ash?']);
  await writeNote(ilse, 'Ash');
  await expect.poll(() => contents(mara)).toEqual(['Oak or ash?', 'Ash']);
  await expect.poll(() => mara.page.title()).toBe('Chairs - Quillfen');
});
