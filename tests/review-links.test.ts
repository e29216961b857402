// A board and the guests of its review link, each in a program of their own.

import { resolve } from 'node:path';
import { type Browser, chromium, type Page } from 'playwright-core';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { ask } from '../src/cloud/core/ask.ts';
import { boardRoutes, liveRoutes } from '../src/cloud/routes.ts';
import { findBrowser } from '../src/platform/find-browser.ts';
import { type App, startApp } from './app.ts';
import { startTestService, type TestMember, type TestService } from './service.ts';

// The board and its guests look every ten seconds for what the others have done, and later if they are busy.
vi.setConfig({ testTimeout: 180_000, expect: { poll: { timeout: 40_000 } } });

/**
 * Plays both sides of a review link: the member works in the application, the guest in a separate
 * browser that knows only the address. What one side does reaches the other through the test
 * service, so checks on the far side wait for it. Each test gets a new service, application and
 * browser, because comments and published reviews would otherwise carry over.
 */
let service: TestService;
let mara: TestMember;
let app: App;
let browser: Browser;
let guest: Page;
beforeEach(async () => {
  service = await startTestService();
  mara = service.member('Mara');
  app = await startApp({ member: mara });
  browser = await chromium.launch({ executablePath: findBrowser() });
  guest = await browser.newPage({ viewport: { width: 1360, height: 900 } });
});
// The guest and the application go before the service, so neither is left asking one that has
// stopped.
afterEach(async () => {
  await browser.close();
  await app.stop();
  await service.stop();
});

/**
 * Publishes by way of the menus and gives the address from the clipboard. There must be exactly
 * one reference on the board, since Playwright refuses to click when several match. The message is
 * awaited because the link is copied only by then.
 */
async function publish(): Promise<string> {
  const { page } = app;
  await page.locator('.reference').click({ button: 'right' });
  await page.getByText('Share…', { exact: true }).click();
  await page.getByRole('button', { name: 'Publish & copy link' }).click();
  await page.getByText('Published. Link copied to clipboard.').waitFor();
  await page.getByRole('button', { name: 'Done' }).click();
  return String(app.copied().formats.get('text/plain'));
}

/**
 * Returns when the comment stands on the guest's own page. The board may not have it yet, so
 * callers still have to wait there.
 */
async function say(text: string): Promise<void> {
  await guest.fill('#text', text);
  await guest.fill('#name', 'Odile');
  await guest.click('#post');
  await guest.locator('.comment', { hasText: text }).waitFor();
}

test('a guest comments on a published video, the board answers, and both see the same', async () => {
  const { page } = app;
  app.answerDialog([resolve('tests/media/frames-25.mp4')]);
  await page.locator('#welcome-import').click();
  // Being in the page is enough; the video element need not be visible.
  await page.locator('.reference video').waitFor({ state: 'attached' });
  const url = await publish();
  await page.locator('.shared-badge').waitFor();

  await guest.goto(url);
  await say('Hold on it one second longer.');
  await page.locator('.reference').hover();
  await page.locator('#floating-review').click();
  const card = page.locator('.review-comment', { hasText: 'Hold on it one second longer.' });
  await card.waitFor();
  expect(await card.locator('.review-visibility').textContent()).toBe('Client');

  await card.getByRole('button', { name: 'Reply' }).click();
  await card.locator('textarea').fill('Gladly.');
  await card.getByRole('button', { name: 'Post reply' }).click();
  await card.getByRole('button', { name: 'Resolve' }).click();
  await guest.locator('.reply', { hasText: 'Gladly.' }).waitFor();
  await guest.locator('.comment.resolved').waitFor();

  // Sharing from the review must still mean this one video. Cancelling leaves the published review
  // as it is.
  await page.click('#review-share');
  await page.getByText('1 selected assets').waitFor();
  await page.getByRole('button', { name: 'Cancel' }).click();

  // The private comment is written before the shared one. Once the later one has reached the
  // guest, the absence of the earlier one shows that it is held back and not just slow.
  await page.fill('#review-text', 'For us alone');
  await page.uncheck('#review-shared');
  await page.click('#review-add');
  await page.fill('#review-text', 'New opening');
  await page.check('#review-shared');
  await page.click('#review-add');
  await guest.locator('.comment', { hasText: 'New opening' }).waitFor();
  expect(await guest.locator('.comment', { hasText: 'For us alone' }).count()).toBe(0);
  await page
    .locator('.review-comment', { hasText: 'New opening' })
    .getByRole('button', { name: 'Delete comment' })
    .click();
  // The guest has seen this comment before, so a count of 0 means that the deletion arrived.
  await expect.poll(() => guest.locator('.comment', { hasText: 'New opening' }).count()).toBe(0);
});

test('on a team board the same holds, also when it is opened again', async () => {
  const { page } = app;
  const body = { name: 'Film', visibility: 'private' } as const;
  const { id } = (await ask(mara, boardRoutes.createBoard, { body })).board;
  const open = (id: string) => page.evaluate((id) => board.openLinkedBoard(id), id);
  // Opening can fail without throwing, so the result is checked before anything is placed on the
  // board.
  expect(await open(id)).toEqual({ ok: true, value: true });
  app.answerDialog([resolve('tests/media/frames-25.mp4')]);
  await page.locator('#welcome-import').click();
  await page.locator('.reference video').waitFor({ state: 'attached' });
  await guest.goto(await publish());
  await say('Could the light come later?');
  await say('Logo smaller?');
  // Asks the service itself, not the page, so this shows what is stored for the board.
  const comments = async () =>
    (await ask(mara, liveRoutes.live, { board: id, query: {} })) as {
      scene?: { items: { videoComments?: { text: string }[] }[] };
    };
  // Gives undefined while there is no scene or item yet, so the poll goes on instead of failing.
  // Sorting makes the order of the comments irrelevant.
  const texts = async () => (await comments()).scene?.items[0]?.videoComments?.map(({ text }) => text).sort();
  await expect.poll(texts).toEqual(['Could the light come later?', 'Logo smaller?']);

  // Opening a second board makes the application leave the first. What it shows on return has to
  // come from the stored board, where the poll above has found both comments.
  const other = (await ask(mara, boardRoutes.createBoard, { body })).board.id;
  await open(other);
  await open(id);
  await page.locator('.reference').hover();
  await page.locator('#floating-review').click();
  const card = page.locator('.review-comment', { hasText: 'Logo smaller?' });
  await card.getByRole('button', { name: 'Delete comment' }).click();
  // The deletion must reach the guest and the service, and take only the one comment with it.
  await expect.poll(() => guest.locator('.comment', { hasText: 'Logo smaller?' }).count()).toBe(0);
  await expect.poll(texts).toEqual(['Could the light come later?']);
});
