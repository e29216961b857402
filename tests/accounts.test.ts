// The way of somebody new: sign up in the browser, come back to Home, make a board, lose it and get it back, ask a
// colleague in, switch between accounts and sign out. The service is the one that the application starts by itself.

import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { type Browser, type BrowserContext, chromium, type Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { findBrowser } from '../src/platform/find-browser.ts';
import { type App, startApp, until } from './app.ts';

let browser: Browser;
let app: App;
let mara: BrowserContext;
let invitation = '';
beforeAll(async () => {
  [browser, app] = await Promise.all([chromium.launch({ executablePath: findBrowser() }), startApp()]);
  mara = await browser.newContext();
});
afterAll(async () => {
  await Promise.all([browser.close(), app.stop()]);
});

/** The Home window, whatever it shows. It is opened if it isn't there. */
async function homeOf(one: App): Promise<Page> {
  const find = () => one.pages().find((page) => /localhost\/(home|loading)\/|127\.0\.0\.1/.test(page.url()));
  if (!find()) await one.page.click('#titlebar .brand');
  return until(find);
}
const heading = async (one: App): Promise<string | null> =>
  (await homeOf(one)).textContent('h1', { timeout: 1000 }).catch(() => null);

/** Goes where the application sends the user, with the code that Home has shown. */
async function followLink(one: App, context: BrowserContext): Promise<{ page: Page; code: string }> {
  const address = await until(() => one.links.splice(0)[0]);
  const home = await homeOf(one);
  const sentence = 'In your browser, confirm the matching code: ';
  await expect.poll(() => home.textContent('#status')).toContain(sentence);
  const code = (await home.textContent('#status'))!.replace(sentence, '');
  const page = await context.newPage();
  await page.goto(address);
  return { page, code };
}

async function fill(page: Page, fields: Record<string, string>): Promise<void> {
  for (const [name, value] of Object.entries(fields)) await page.fill(`input[name="${name}"]`, value);
  // As many do.
  await page.dblclick('main button.primary');
}

async function confirm(page: Page, code: string): Promise<void> {
  expect(await page.textContent('.code')).toBe(code);
  await page.click('text=Yes, sign me in');
}

test('a newcomer signs up, makes a board, deletes it and gets it back', async () => {
  await (await homeOf(app)).click('#signin');
  const { page, code } = await followLink(app, mara);
  await fill(page, { name: 'Mara Aune', email: 'mara@northlight.example', password: 'a long enough one' });
  await confirm(page, code);
  await expect.poll(() => heading(app)).toBe('My boards');

  await (await homeOf(app)).click('text=New board');
  await (await homeOf(app)).fill('dialog input[name="name"]', 'Chairs');
  await (await homeOf(app)).dblclick('dialog button.primary');
  await expect.poll(async () => (await homeOf(app)).isVisible('.board-tile >> text=Chairs')).toBe(true);

  const home = await homeOf(app);
  await home.click('[aria-label="Actions for Chairs"]');
  await home.click('text=Delete board…');
  await home.click('dialog[open] button.danger');
  await expect.poll(() => home.textContent('.home-note')).toMatch(/^Board deleted\./);
  expect(await home.isVisible('.board-tile')).toBe(false);
  await home.click('text=Recently deleted');
  await home.click('text=Restore');
  await home.click('text=My boards');
  await home.waitForSelector('.board-tile >> text=Chairs');
});

test('a colleague who was invited signs in on a profile of his own', async () => {
  const home = await homeOf(app);
  await home.click('#home-account > summary');
  await home.click('text=Members and invitations');
  await fill(home, { invite: 'jon@northlight.example' });
  invitation = await home.inputValue('.link input');

  const second = await startApp({ env: { QUILLFEN_SERVICE: new URL(invitation).origin } });
  try {
    await (await homeOf(second)).click('#signin');
    const { page, code } = await followLink(second, await browser.newContext());
    await page.click('text=Create an account');
    await fill(page, {
      ...{ name: 'Jon', email: 'jon@northlight.example', password: 'another long one' },
      invited: invitation,
    });
    await confirm(page, code);
    await expect.poll(() => heading(second)).toBe('My boards');
    expect(await (await homeOf(second)).isVisible('.board-tile')).toBe(false);
  } finally {
    await second.stop();
  }
});

test('accounts are switched in the menu, and signing out leads back to the welcome page', async () => {
  const menu = async (...rows: string[]) => {
    const home = await homeOf(app);
    await home.click('#home-account > summary');
    for (const row of rows) await home.click(`#home-account >> text=${row}`);
  };
  await (await homeOf(app)).click('text=Back to boards');
  await expect.poll(() => heading(app)).toBe('My boards');
  const { page: canvas } = app;
  await canvas.evaluate(() => document.getElementById('new')!.click());
  await expect.poll(() => canvas.title()).toBe('Untitled board - Quillfen');
  app.setClipboard({ formats: { 'text/plain': 'Of Mara alone' } });
  await canvas.keyboard.press('Control+v');
  await canvas.waitForSelector('.reference');
  await menu('Switch account…', 'Use another account');
  const { page, code } = await followLink(app, await browser.newContext());
  await fill(page, { email: 'jon@northlight.example', password: 'another long one' });
  await confirm(page, code);
  const person = async () => (await homeOf(app)).textContent('.menu-head strong', { timeout: 1000 }).catch(() => null);
  await expect.poll(person).toBe('Jon');
  expect(await canvas.locator('.reference').count()).toBe(0);
  const kept = await canvas.evaluate(() => board.recoveries());
  expect(JSON.stringify(kept)).toContain('Before account switch');

  await menu('Switch account…', 'Mara Aune');
  await expect.poll(person).toBe('Mara Aune');
  await (await homeOf(app)).waitForSelector('.board-tile >> text=Chairs');

  await menu('Sign out');
  await expect.poll(() => heading(app)).toContain('Make room for');
  expect(readdirSync(app.profile)).not.toContain('cloud-account.enc');
  expect(readFileSync(join(app.profile, 'accounts.enc')).includes('jon')).toBe(false);
});
