// What becomes of somebody who is signed in when the service has trouble, or knows the sign-in no more.

import { existsSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { type App, closedBy, startApp } from './app.ts';
import { homeOf } from './home.ts';
import { startTestService, type TestService } from './service.ts';

let service: TestService;
let app: App;
// The service comes first, because the application is started with a member that this very service
// has made.
beforeEach(async () => {
  service = await startTestService();
  app = await startApp({ member: service.member('Mara') });
});
// A test may have stopped the service already or put another in its place. The variable then holds
// the new one, so that is what gets stopped here, and stopping has to bear a second call.
afterEach(async () => {
  await app.stop();
  await service.stop();
});

/**
 * Gives a function for expect.poll, which calls it until the text fits. Heading and status are
 * joined without a space, so "Could not load Home" runs straight into its sentence. An element
 * that does not turn up in time counts as empty text instead of ending the poll.
 */
const read = (home: Page) => async () =>
  (await home.textContent('h1', { timeout: 1000 }).catch(() => '')) +
  (await home.textContent('#status', { timeout: 100 }).catch(() => ''))!;
const leave = (home: Page) => closedBy(home, () => home.click('text=Back to canvas'));

test('passing trouble is one sentence with a way on, and signs nobody out', async () => {
  const unreachable =
    'Could not reach Quillfen. Check your connection and try again. You can still work on a local canvas.';
  // An answer of 503 still comes from the service and has its own sentence. A connection that is
  // cut and a redirect to another page both count as not having reached it.
  const cases = [
    [{ status: 503, error: 'Starting.' }, 'Sign in again to continue.'],
    [{ hangUp: 'before' }, unreachable],
    [{ redirect: '/' }, unreachable],
  ] as const;
  const me = { method: 'GET', path: '/api/me' };
  for (const [effect, sentence] of cases) {
    // Not only Home asks who is signed in.
    await service.diagnose('rules', { ...me, count: 1000, effect });
    const home = await homeOf(app);
    await expect.poll(read(home)).toBe(`Could not load Home${sentence}`);
    // The effect has to be over before the next case, and above all before the last reading, which
    // expects the boards.
    await service.diagnose('rules', { ...me, count: 0 });
    await leave(home);
  }
  // Nobody has signed in again since the start, so the boards can show only if the sign-in
  // outlived the three failures.
  await expect.poll(read(await homeOf(app))).toBe('My boards');
});

test('without a service there are still the boards of this computer', async () => {
  await service.stop();
  const home = await homeOf(app);
  await expect.poll(read(home)).toContain('Could not reach Quillfen.');
  await leave(home);
  await app.setClipboard({ formats: { 'text/plain': 'Still here' } });
  await app.page.keyboard.press('Control+v');
  await expect.poll(() => app.page.textContent('.reference')).toContain('Still here');
  await app.page.keyboard.press('Control+s');
  await app.page.getByLabel('Board name').fill('Trip');
  await app.page.getByLabel('Board name').press('Enter');
  await expect.poll(() => app.page.textContent('#toast')).toBe('Saved to My boards on Home.');
  await app.page.keyboard.press('Control+n');
  // The canvas must be empty first, or the text found further down could be what was there before
  // and not what "Trip" brought back.
  await expect.poll(() => app.page.locator('.reference').count()).toBe(0);
  const again = await homeOf(app);
  await closedBy(again, () => again.click('text=Trip'));
  await expect.poll(() => app.page.textContent('.reference')).toContain('Still here');
  // A service that cannot be reached leaves the stored account in place, unlike one that answers
  // and does not know it, as in the next test.
  expect(existsSync(join(app.profile, 'cloud-account.enc'))).toBe(true);
});

test('a sign-in that has ended leads to the welcome page', async () => {
  // The port is free again once this has ended. The new service takes the same one, so the address
  // that the application knows still leads somewhere.
  await service.stop();
  // Another one in its place, which knows nobody.
  service = await startTestService({ port: Number(new URL(service.origin).port) });
  await expect.poll(read(await homeOf(app))).toContain('Make room for');
  expect(existsSync(join(app.profile, 'cloud-account.enc'))).toBe(false);
});
