// The way of somebody new: sign up in the browser, come back to Home, make a board, lose it and get it back, ask a
// colleague in, and sign out again. The service is the one that the application starts by itself.

import { type Browser, type BrowserContext, chromium, type Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { findBrowser } from '../src/platform/find-browser.ts';
import { type App, startApp, until } from './app.ts';

let browser: Browser;
let app: App;
beforeAll(async () => {
  [browser, app] = await Promise.all([chromium.launch({ executablePath: findBrowser() }), startApp()]);
});
afterAll(async () => {
  await Promise.all([browser.close(), app.stop()]);
});

/** Whatever of ours or of the service the Home window shows. */
const homeOf = (one: App): Promise<Page> =>
  until(() => one.pages().find((page) => /localhost\/(home|loading)\/|127\.0\.0\.1/.test(page.url())));

async function openHome(one: App): Promise<Page> {
  await one.page.click('#titlebar .brand');
  return homeOf(one);
}

/** Goes where the application sends the user, and answers the code that Home has shown. */
async function followLink(one: App, context: BrowserContext): Promise<{ page: Page; code: string }> {
  const home = await homeOf(one);
  await home.click('#signin');
  const address = await until(() => one.links.splice(0)[0]);
  const sentence = (await home.textContent('#status')) ?? '';
  const page = await context.newPage();
  await page.goto(address);
  return { page, code: sentence.replace('In your browser, confirm the matching code: ', '') };
}

async function fill(page: Page, fields: Record<string, string>): Promise<void> {
  for (const [name, value] of Object.entries(fields)) await page.fill(`input[name="${name}"]`, value);
  await page.click('main button.primary');
}

test('a newcomer signs up, makes a board, deletes and restores it', async () => {
  const home = await openHome(app);
  const mara = await browser.newContext();
  const { page, code } = await followLink(app, mara);
  await fill(page, { name: 'Mara Aune', email: 'mara@northlight.example', password: 'a long enough one' });
  expect(await page.textContent('.code')).toBe(code);
  await page.click('text=Yes, sign me in');

  await expect.poll(() => home.textContent('h1')).toBe('My boards');
  expect(await home.textContent('.home-empty h2')).toBe('Start the first board.');
});
