// The way of somebody new: sign up in the browser, come back to Home, make a board, lose it and get it back, ask a
// colleague in, switch between accounts and sign out. The service is the one that the application starts by itself.

import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { type Browser, type BrowserContext, chromium, type Page } from 'playwright-core';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { findBrowser } from '../src/platform/find-browser.ts';
import { type App, startApp, until } from './app.ts';
import { homeOf } from './home.ts';

// One test goes the whole way with two applications and several browser sessions, so it needs far
// more than the usual time.
vi.setConfig({ testTimeout: 400_000 });

let browser: Browser;
const apps: App[] = [];
beforeEach(async () => {
  browser = await chromium.launch({ executablePath: findBrowser() });
});
afterEach(async () => {
  // Splicing empties the list while handing over what was in it, so an application is not stopped
  // again after a later test.
  await Promise.all([browser.close(), ...apps.splice(0).map((app) => app.stop())]);
});

/**
 * Started without a member, so nobody is signed in, and noted in the list before it is returned,
 * so it is stopped even if the test fails later.
 */
async function start(): Promise<App> {
  const app = await startApp();
  apps.push(app);
  return app;
}

/**
 * Home is looked up anew at each call, because it can close between two polls. Null stands for a
 * heading that could not be read yet, and the poll goes on.
 */
const heading = async (app: App): Promise<string | null> =>
  (await homeOf(app)).textContent('h1', { timeout: 1000 }).catch(() => null);

/** Goes where the application sends the user, with the code that Home has shown. */
async function followLink(app: App, context: BrowserContext): Promise<{ page: Page; code: string }> {
  // Takes the oldest address and drops the others, so the next call waits for a new one. While the
  // list is empty this gives undefined, and the wait goes on.
  const address = await until(() => app.links.splice(0)[0]);
  const home = await homeOf(app);
  const sentence = 'In your browser, confirm the matching code: ';
  await expect.poll(() => home.textContent('#status')).toContain(sentence);
  // What remains after the sentence is taken away is the bare code, which confirm compares with
  // the one in the browser. The poll above makes sure that the sentence is there to be removed.
  const code = (await home.textContent('#status'))!.replace(sentence, '');
  const page = await context.newPage();
  await page.goto(address);
  return { page, code };
}

/**
 * The keys are the names of the inputs. The form for invitations on Home is filled in by this too,
 * so both pages need a primary button inside main.
 */
async function fill(page: Page, fields: Record<string, string>): Promise<void> {
  for (const [name, value] of Object.entries(fields)) await page.fill(`input[name="${name}"]`, value);
  // As many do.
  await page.dblclick('main button.primary');
}

async function confirm(page: Page, code: string): Promise<void> {
  // Both sides have to show the same code before the sign-in is confirmed; that is what ties this
  // browser page to that application.
  expect(await page.textContent('.code')).toBe(code);
  await page.click('text=Yes, sign me in');
}

test('a newcomer signs up, makes boards, asks a colleague in, switches accounts and signs out', async () => {
  const app = await start();
  await (await homeOf(app)).click('#signin');
  const mara = await followLink(app, await browser.newContext());
  await fill(mara.page, { name: 'Mara Aune', email: 'mara@northlight.example', password: 'a long enough one' });
  await confirm(mara.page, mara.code);
  await expect.poll(() => heading(app)).toBe('My boards');

  // A board opens as soon as it is made, and Home gives way to it.
  await (await homeOf(app)).click('text=New board');
  await (await homeOf(app)).fill('dialog input[name="name"]', 'Chairs');
  await (await homeOf(app)).dblclick('dialog button.primary');
  const { page: canvas } = app;
  await expect.poll(() => canvas.title()).toBe('Chairs - Quillfen');
  // The first Home has given way to the board, so each poll asks for the one that is there now.
  await expect.poll(async () => (await homeOf(app)).isVisible('.board-tile >> text=Chairs')).toBe(true);

  const home = await homeOf(app);
  await home.click('[aria-label="Actions for Chairs"]');
  await home.click('text=Delete board…');
  await home.click('dialog[open] button.danger');
  await expect.poll(() => home.textContent('.home-note')).toMatch(/^Board deleted\./);
  // This looks once and does not wait, so it has to come after the note that says the board is
  // deleted.
  expect(await home.isVisible('.board-tile')).toBe(false);
  await home.getByRole('link', { name: 'Recently deleted' }).click();
  await home.getByRole('button', { name: 'Restore' }).click();
  // The empty list shows that the restoring is done. Going back to the boards earlier could find
  // them without it.
  await home.getByText('Nothing here.').waitFor();
  await home.getByRole('link', { name: 'My boards' }).click();
  await home.waitForSelector('.board-tile >> text=Chairs');

  // A colleague who was invited pastes the link on his own Home, which knew another service until then.
  await home.click('#home-account > summary');
  await home.click('text=Members and invitations');
  // The field has the focus once the form is ready, and filling it in waits for that.
  await home.waitForSelector('[name=invite]:focus');
  await fill(home, { invite: 'jon@northlight.example' });
  const invitation = await home.inputValue('.link input');
  const his = await start();
  const hisHome = await homeOf(his);
  await hisHome.fill('#invitation', invitation);
  // The host of the invitation has to show before the click, or the sign-in could still start at
  // the service that was set until then.
  await hisHome.waitForSelector(`#team-address:has-text("${new URL(invitation).host}")`);
  await hisHome.click('#signin');
  // The address is looked at and left in the list, because both of them are compared below.
  await until(() => his.links[0]);
  // The page was closed by mistake.
  await hisHome.click('#signin');
  await until(() => his.links[1]);
  // The shift runs first, so the former second address is then at the front: both clicks must have
  // led to the same one. One stays in the list for followLink to take.
  expect(his.links.shift()).toBe(his.links[0]);
  const jon = await followLink(his, await browser.newContext());
  // No email address is filled in here, yet Jon signs in with the invited one later on.
  await fill(jon.page, { name: 'Jon', password: 'another long one' });
  await confirm(jon.page, jon.code);
  await expect.poll(() => heading(his)).toBe('My boards');
  // Being asked in does not show him Mara's board.
  expect(await (await homeOf(his)).isVisible('.board-tile')).toBe(false);

  // Nobody sees on the canvas what was there for another account.
  const menu = async (...rows: string[]) => {
    const home = await homeOf(app);
    await home.click('#home-account > summary');
    for (const row of rows) await home.click(`#home-account >> text=${row}`);
  };
  await home.click('text=Back to boards');
  await expect.poll(() => heading(app)).toBe('My boards');
  // The click is made by script within the page, so it does not depend on the button being in view
  // or uncovered.
  await canvas.evaluate(() => document.getElementById('new')!.click());
  await expect.poll(() => canvas.title()).toBe('Untitled board - Quillfen');
  // This board is not saved, so its content is what the switch has to put away.
  await app.setClipboard({ formats: { 'text/plain': 'Of Mara alone' } });
  await canvas.keyboard.press('Control+v');
  await canvas.waitForSelector('.reference');
  await menu('Switch account…', 'Use another account');
  // A new context shares no cookies with the one in which Mara signed up, so the browser does not
  // take Jon for her.
  const again = await followLink(app, await browser.newContext());
  await fill(again.page, { email: 'jon@northlight.example', password: 'another long one' });
  await confirm(again.page, again.code);
  const person = async () => (await homeOf(app)).textContent('.menu-head strong', { timeout: 1000 }).catch(() => null);
  await expect.poll(person).toBe('Jon');
  expect(await canvas.locator('.reference').count()).toBe(0);
  // The canvas is empty for Jon, but the work is not lost: it is kept as a recovery under this
  // name.
  expect(JSON.stringify(await canvas.evaluate(() => board.recoveries()))).toContain('Before account switch');

  // Mara is still known to the application, so going back to her takes no round through the
  // browser.
  await menu('Switch account…', 'Mara Aune');
  await expect.poll(person).toBe('Mara Aune');
  await (await homeOf(app)).waitForSelector('.board-tile >> text=Chairs');

  await menu('Sign out');
  await expect.poll(() => heading(app)).toContain('Make room for');
  expect(readdirSync(app.profile)).not.toContain('cloud-account.enc');
  // The bytes are searched as they lie in the file, which must still exist, or reading it would
  // throw. The name must not be legible in them.
  expect(readFileSync(join(app.profile, 'accounts.enc')).includes('jon')).toBe(false);
});
