// What becomes of somebody who is signed in when the service has trouble, or knows the sign-in no more.

import { existsSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type App, startApp, until } from './app.ts';
import { startTestService, type TestMember, type TestService } from './service.ts';

let service: TestService;
let mara: TestMember;
let app: App;
beforeAll(async () => {
  service = await startTestService();
  mara = service.member('Mara');
  app = await startApp({ member: mara });
});
afterAll(async () => {
  await app.stop();
  await service.stop();
});

async function openHome(): Promise<Page> {
  await app.page.click('#titlebar .brand');
  return until(() => app.pages().find((page) => /localhost\/(home|loading)\/|127\.0\.0\.1/.test(page.url())));
}
const read = (home: Page) => async () =>
  (await home.textContent('h1', { timeout: 1000 }).catch(() => '')) +
  (await home.textContent('#status', { timeout: 100 }).catch(() => ''))!;
const close = async (home: Page) => {
  const closed = home.waitForEvent('close');
  await home.click('text=Back to canvas');
  await closed;
};

test('passing trouble is one sentence with a way on, and signs nobody out', async () => {
  const unreachable =
    'Could not reach Quillfen. Check your connection and try again. You can still work on a local canvas.';
  const cases = [
    [{ status: 503, error: 'Starting.' }, 'Sign in again to continue.'],
    [{ hangUp: 'before' }, unreachable],
    [{ redirect: '/' }, unreachable],
  ] as const;
  const me = { method: 'GET', path: '/api/me' };
  for (const [effect, sentence] of cases) {
    // Not only Home asks who is signed in.
    await service.diagnose('rules', { ...me, count: 1000, effect });
    const home = await openHome();
    await expect.poll(read(home)).toBe(`Could not load Home${sentence}`);
    await service.diagnose('rules', { ...me, count: 0 });
    await close(home);
  }
  const home = await openHome();
  await expect.poll(read(home)).toBe('My boards');
  await home.click('[aria-label="Close"]');
});

test('without a service there are still the boards of this computer', async () => {
  const { port } = new URL(service.origin);
  await service.stop();
  const home = await openHome();
  await expect.poll(read(home)).toContain('Could not reach Quillfen.');
  await close(home);
  app.setClipboard({ formats: { 'text/plain': 'Still here' } });
  await app.page.keyboard.press('Control+v');
  await expect.poll(() => app.page.textContent('.reference')).toContain('Still here');
  expect(existsSync(join(app.profile, 'cloud-account.enc'))).toBe(true);
  service = await startTestService({ port: Number(port) });
});

test('a sign-in that has ended leads to the welcome page', async () => {
  // This service is another one, which knows nobody.
  const home = await openHome();
  await expect.poll(read(home)).toContain('Make room for');
  expect(existsSync(join(app.profile, 'cloud-account.enc'))).toBe(false);
});
