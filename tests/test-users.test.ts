// The owner of a workspace looks at a board with the eyes of a test user: a second application, which ends by itself.

import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { ask } from '../src/cloud/core/ask.ts';
import { boardRoutes } from '../src/cloud/routes.ts';
import { debuggingPort } from '../src/platform/rehearsal.ts';
import { testUserRoutes } from '../src/test-users/routes.ts';
import { type App, startApp } from './app.ts';
import { attach } from './attach.ts';
import { startTestService, type TestMember, type TestService } from './service.ts';

let service: TestService;
let mara: TestMember;
let app: App;
beforeEach(async () => {
  // The order matters: the member is created by the service, and the application is started as
  // that member.
  service = await startTestService();
  mara = service.member('Mara');
  app = await startApp({ member: mara });
});
// Takes down in reverse order, so the service outlives the application that was started with its
// member.
afterEach(async () => {
  await app.stop();
  await service.stop();
});

test('a test user is invited, seen through, and left again', async () => {
  const boardOf = async (name: string, visibility: 'private' | 'team') =>
    (await ask(mara, boardRoutes.createBoard, { body: { name, visibility } })).board;
  // Two boards with different names, so that the view's title can tell later which of two wishes
  // has won.
  const [chairs, desks] = [await boardOf('Chairs', 'private'), await boardOf('Desks', 'team')];
  const { page } = app;
  // Waits for the entry to be in the document, not to be visible, because the click on
  // `#header-more` comes only afterwards.
  await page.waitForSelector('#desktop-test-users', { state: 'attached' });
  await page.click('#header-more');
  await page.click('#desktop-test-users');
  await page.getByRole('button', { name: 'Create six test users' }).click();
  // A locator is looked up anew at each use, so it may be made before there is any card.
  const card = page.locator('article').first();
  await expect.poll(() => page.locator('article').count()).toBe(6);
  await card.getByLabel('Board').selectOption({ label: 'Chairs' });
  await card.getByLabel('Access').selectOption('viewer');
  await card.getByRole('button', { name: 'Save board access' }).click();
  await card.getByText('Saved: Viewer').waitFor();
  await card.getByRole('button', { name: 'Inspect inbox' }).click();
  await page.getByText('Added to board · Unread').waitFor();
  await page.keyboard.press('Escape');
  // Takes the first user of the service for the one on the first card, so both lists must begin
  // with the same user. The id is also needed below to find the view's profile.
  const [user] = (await ask(mara, testUserRoutes.all, {})).users;
  // The board that is chosen last counts, also while the view still starts.
  await page.evaluate(
    ([userId, boardId]) => board.testUsers('view', { userId: userId!, boardId: boardId! }),
    [user!.id, desks.id],
  );
  // The card still has Chairs selected while the call before asked for Desks, so this later wish
  // must win: the view has to show Chairs.
  await card.getByRole('button', { name: 'View as test user' }).click();

  // The second application keeps its profile inside that of the first, in a folder named by the
  // user's id. Its debugging port is found through the `browser` folder there.
  const profile = join(app.profile, 'test-user-views', user!.id);
  const port = await debuggingPort(join(profile, 'browser'));
  const view = await attach(port);
  // Gives an empty text for an element that isn't there yet, so the polls below try again instead
  // of failing on null.
  const text = (selector: string) => view.run((at) => document.querySelector(at)?.textContent ?? '', selector);
  await expect.poll(() => text('#scene-name .board-name')).toBe('Chairs');
  await expect.poll(() => text('.test-user-banner')).toContain(`Viewing as ${user!.name}`);
  expect(await view.run(() => document.title)).toBe(`Test user · ${user!.name} · Quillfen`);
  await expect.poll(() => text('.board-unsaved')).toBe('View only');
  const { boards } = await ask(mara, boardRoutes.boards, { query: {} });
  // Compared as sets, since the order doesn't count. Mara's list must hold just her two boards,
  // with nothing added by the test users or the view.
  expect(new Set(boards.map(({ id }) => id))).toEqual(new Set([chairs.id, desks.id]));

  // A second wish brings the running view to the front, with the tables of the board that is wanted now.
  const wish = { userId: user!.id, boardId: desks.id };
  expect(await page.evaluate((wish) => board.testUsers('view', wish), wish)).toMatchObject({ value: { reused: true } });
  await expect.poll(() => text('#scene-name .board-name')).toBe('Desks');
  await expect.poll(() => text('#collection-tabs [aria-selected="true"]')).toBe('Organize');
  await view.run(() => {
    const buttons = [...document.querySelectorAll<HTMLElement>('.test-user-banner button')];
    buttons.at(-1)!.click();
  });
  // Any answer from the debugging port, even an error status, means that the browser still runs.
  // Only a refused or broken connection makes `fetch` reject and counts as gone.
  const isGone = () =>
    fetch(`http://127.0.0.1:${port}/json`).then(
      () => false,
      () => true,
    );
  await expect.poll(isGone, { timeout: 60_000 }).toBe(true);
});
