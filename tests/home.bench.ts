// From the click on Home to what the user came for: the welcome page, or the service's list of boards.

import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import type { Page } from 'playwright-core';
import { type App, startApp, until } from './app.ts';
import { startDesktop } from './desktop.ts';
import { middle, report } from './measure.ts';
import { startTestService } from './service.ts';

const profiles = mkdtempSync(join(tmpdir(), 'quillfen-'));
const service = await startTestService();
const desktop = process.platform === 'linux' ? await startDesktop() : undefined;
const start = (name: string, options: object): Promise<App> =>
  startApp({ profile: join(profiles, name), ...(desktop && { display: desktop.display }), ...options });

/** Milliseconds from the click until this is painted. */
async function open(app: App, selector: string): Promise<number> {
  const start = await app.page.evaluate(() => {
    document.querySelector<HTMLElement>('#titlebar .brand')!.click();
    return performance.timeOrigin + performance.now();
  });
  const home = (): Page | undefined => app.pages().find((page) => !/\.localhost\/(board|opener)/.test(page.url()));
  const page = await until(home);
  for (;;) {
    const painted = await page
      .evaluate((wanted) => {
        const [paint] = performance.getEntriesByName('first-contentful-paint');
        return document.querySelector(wanted) && paint && performance.timeOrigin + paint.startTime;
      }, selector)
      .catch(() => undefined);
    if (!painted) continue;
    await app.page.bringToFront();
    const closed = page.waitForEvent('close');
    // A page of the service has no way to close its window but this link.
    await page.evaluate(() => document.querySelector<HTMLElement>('#dismiss, [aria-label="Close"]')!.click());
    await closed;
    return painted - start;
  }
}

const apps = { welcome: await start('welcome', {}), boards: await start('boards', { member: service.member('Mara') }) };
// Each has what it prepares for this.
await wait(8000);
const times: Record<keyof typeof apps, number>[] = [];
for (let round = 0; round < 10; round++)
  times.push({ welcome: await open(apps.welcome, '#signin'), boards: await open(apps.boards, '.home-page') });
console.table(times);
// The first windows of each kind are slower.
const usual = (name: keyof typeof apps): number => middle(times.slice(2).map((round) => round[name]));
const [boards, welcome] = [usual('boards'), usual('welcome')];
report('From the click to the list of boards / to the welcome page', boards / welcome, 1.5);
report('The same as a difference', boards - welcome, 200, ' ms');

await Promise.all(Object.values(apps).map((app) => app.stop()));
await service.stop();
rmSync(profiles, { recursive: true, force: true, maxRetries: 5 });
process.exit();
