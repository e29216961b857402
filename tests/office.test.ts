// The application in an office whose network has no other way out than a proxy, as its user starts it there.

import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
import { chromium } from 'playwright-core';
import { expect, test, vi } from 'vitest';
import { Collaboration } from '../src/hosting/core/collaboration.ts';
import { start as startHost } from '../src/hosting/service/server.ts';
import { findBrowser } from '../src/platform/find-browser.ts';
import { openPrivatePage } from '../src/platform/private-page.ts';
import { readSettings } from '../src/service/settings.ts';
import { startApp, until } from './app.ts';
import { homeOf } from './home.ts';
import { startModel } from './model.ts';
import { startOffice } from './office.ts';
import { startTestService, visit } from './service.ts';
import { runService } from './service-process.ts';
import { startSharedSites } from './shared-sites.ts';

vi.setConfig({ testTimeout: 200_000 });

test('somebody signs in, works on a team board and joins a hosted one through the proxy', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'quillfen-'));
  const service = await startTestService({ address: 'https://boards.example' });
  const host = await startHost({ directory: join(folder, 'collaboration-host'), port: 0 });
  const office = await startOffice({
    'boards.example': `http://127.0.0.1:${readSettings(service.folder)!.port}`,
    'desk.example': `http://127.0.0.1:${host.port}`,
  });
  const env = { ...office.env, QUILLFEN_SERVICE: 'https://boards.example' };
  const app = await startApp({ env, stdio: 'pipe' });
  const said = Promise.all([app.core.stdout!, app.core.stderr!].map((output) => text(output)));
  const proxy = { server: `127.0.0.1:${office.port}`, username: 'mara', password: office.password };
  const browser = await chromium.launch({ executablePath: findBrowser(), proxy });
  const ilse = new Collaboration({
    profile: folder,
    localHost: { program: '', folder: join(folder, 'collaboration-host'), port: host.port },
    secrets: { available: async () => false } as never,
    emit: () => {},
    askWhoWaits: async () => null,
  });
  try {
    await (await homeOf(app)).click('#signin');
    const page = await (await browser.newContext({ ignoreHTTPSErrors: true })).newPage();
    await page.goto(await until(() => app.links[0]));
    await page.fill('input[name="name"]', 'Mara');
    await page.fill('input[name="email"]', 'mara@northlight.example');
    await page.fill('input[name="password"]', 'a long enough one');
    await page.click('main button.primary');
    await page.click('text=Yes, sign me in');

    const home = await until(() => app.pages().find((each) => each.url().startsWith('https://boards.example/account')));
    await home.click('text=New board');
    await home.fill('dialog input[name="name"]', 'Chairs');
    await home.click('dialog button.primary');
    await expect.poll(() => app.page.title()).toBe('Chairs - Quillfen');
    // Whatever stays on this computer doesn't go there.
    expect(office.asked().filter((each) => /^\w+ (\w+:\/\/)?(boards|127)/.test(each))[0]).toBe(
      'CONNECT boards.example:443',
    );

    await ilse.host({ name: 'Lamps', user: 'Ilse' });
    const code = await ilse.invite({ server: 'https://desk.example', role: 'editor' });
    const join = (code: string) => board.collaborate('join', { code, name: 'Mara' });
    expect(await app.page.evaluate(join, code)).toMatchObject({ value: { name: 'Lamps', hosting: false } });
    expect(office.asked()).toContain('CONNECT desk.example:443');
  } finally {
    ilse.leave();
    await Promise.all([browser.close(), app.stop(), host.close()]);
    office.close();
    await service.stop();
    rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
  }
  expect((await said).join()).not.toContain('sesame');
});

test('shared reviews are read through the proxy, too', async () => {
  const sites = await startSharedSites();
  const office = await startOffice({ 'next.frame.io': sites.address });
  for (const [name, value] of Object.entries(office.env)) vi.stubEnv(name, value);
  sites.review('stair', { name: 'Stair.mp4' });
  const page = await openPrivatePage({ folder: join(tmpdir(), `quillfen-private-${process.pid}`), mayGo: () => true });
  try {
    await page.load('https://next.frame.io/share/stair');
    expect(await page.evaluate('document.title')).toBe('Stair.mp4 - Frame.io');
    expect(office.asked()).toContain('CONNECT next.frame.io:443');
  } finally {
    await page.close();
    vi.unstubAllEnvs();
    office.close();
    await sites.stop();
  }
});

test('the online service asks its model through the proxy that the environment names', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'quillfen-'));
  const [model, service] = await Promise.all([startModel({ play: () => ['Yes.'] }), startTestService({ folder })]);
  const member = service.member('Mara');
  await service.stop();
  const office = await startOffice({ 'model.example': new URL(model.address).origin });
  for (const [name, value] of Object.entries(office.env)) vi.stubEnv(name, value);
  const running = await runService(folder);
  try {
    const mara = Object.assign(member, { origin: running.origin });
    const form = { address: 'https://model.example/v1', model: 'large', key: 'sk-1' };
    expect((await visit(mara, '/assistant', form)).to).toBe('/assistant?works=model');
    expect(new Set(office.asked())).toEqual(new Set(['CONNECT model.example:443']));
  } finally {
    await Promise.all([running.stop(), model.stop()]);
    vi.unstubAllEnvs();
    office.close();
    rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
  }
});
