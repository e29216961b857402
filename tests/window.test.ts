// The board's window on a real desktop, where the system gives it no frame and nothing to move it by.

import { afterEach, beforeEach, describe, expect, test } from 'vitest';
import { type App, startApp } from './app.ts';
import { type Desktop, startDesktop } from './desktop.ts';
import { homeOf } from './home.ts';
import { startTestService } from './service.ts';

describe.runIf(process.platform === 'linux')('on a desktop', () => {
  let desktop: Desktop;
  let app: App;
  /** It opens in the middle of the screen. */
  const [x, y] = [280, 150];
  // The size is compared as well, so a drag that resized the window instead of moving it would
  // fail.
  const isAt = (x: number, y: number) =>
    expect.poll(() => app.page.evaluate(() => [screenX, screenY, outerWidth, outerHeight])).toEqual([x, y, 1360, 900]);
  beforeEach(async () => {
    // The desktop is started once and kept, while each test gets a new application and so a window
    // back at its first place.
    desktop ??= await startDesktop();
    app = await startApp({ display: desktop.display });
    await isAt(x, y);
  });
  afterEach(() => app.stop());

  test('the window is moved by its title bar, and with the right button from the board', async () => {
    await desktop.drag(1, { x: x + 600, y: y + 20 }, { x: 200, y: 100 });
    await isAt(x + 200, y + 100);
    // The window now begins at 480, 250, so this point, 1280, 950, still lies on the board. Moving
    // by -150 and -50 leaves it at 330, 200.
    await desktop.drag(3, { x: x + 1000, y: y + 800 }, { x: -150, y: -50 });
    await isAt(x + 50, y + 50);
    expect(await app.page.locator('#canvas-menu').isVisible()).toBe(false);
  });

  test('moving the board with the middle button pastes nothing', async () => {
    const { page } = app;
    await app.setClipboard({ formats: { 'text/plain': 'Not asked for' } });
    const camera = () => page.locator('#world').getAttribute('style');
    const before = await camera();
    await desktop.drag(2, { x: x + 900, y: y + 800 }, { x: -200, y: -50 });
    // The changed style proves that the drag arrived; without that, finding nothing pasted would
    // mean little.
    await expect.poll(camera).not.toBe(before);
    // A paste might come late, so it gets half a second to appear.
    await page.waitForTimeout(500);
    expect(await page.locator('.reference').count()).toBe(0);
  });

  test('Escape closes Home, and never stops it half-way', async () => {
    await app.page.click('#titlebar .brand');
    // The presses begin before Home's window is there, so they fall into its opening as well.
    const pressing = setInterval(() => desktop.press('Escape'), 20);
    try {
      const home = await app.window('home');
      await home.waitForEvent('close');
    } finally {
      clearInterval(pressing);
    }
  });
});

test.runIf(process.platform === 'linux')('Home can be seen as soon as it shows a page of the service', async () => {
  const desktop = await startDesktop();
  const service = await startTestService();
  const app = await startApp({ display: desktop.display, member: service.member('Mara') });
  try {
    const home = await homeOf(app);
    await home.waitForURL(`${service.origin}/**`);
    // With the content hidden and the ground lime, the colour counted on the screen comes from
    // this page. The document alone couldn't tell whether its window is visible.
    await home.evaluate(() => {
      document.body.hidden = true;
      document.documentElement.style.background = 'lime';
    });
    await expect.poll(() => desktop.pointsOf([0, 255, 0])).toBeGreaterThan(100_000);
  } finally {
    await app.stop();
    await service.stop();
  }
});
