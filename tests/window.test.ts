// The board's window on a real desktop, where the system gives it no frame and nothing to move it by.

import { expect, test } from 'vitest';
import { startApp } from './app.ts';
import { startDesktop } from './desktop.ts';

const onLinux = process.platform === 'linux';
const desktop = onLinux ? await startDesktop() : undefined;

test.runIf(onLinux)('the window is moved by its title bar, and with the right button from the board', async () => {
  const { display, drag } = desktop!;
  const app = await startApp({ display });
  const { page } = app;
  const place = () => page.evaluate(() => [screenX, screenY, outerWidth, outerHeight]);
  const isAt = async (x: number, y: number) => {
    await expect.poll(place, { timeout: 10_000 }).toEqual([x, y, 1360, 900]);
  };
  try {
    const [x = 0, y = 0] = await place();
    await isAt(x, y);
    await drag(1, { x: x + 600, y: y + 20 }, { x: 200, y: 100 });
    await isAt(x + 200, y + 100);
    await drag(3, { x: x + 1000, y: y + 800 }, { x: -150, y: -50 });
    await isAt(x + 50, y + 50);
    expect(await page.locator('#canvas-menu').isVisible()).toBe(false);
  } finally {
    await app.stop();
  }
});

test.runIf(onLinux)('moving the board with the middle button pastes nothing', async () => {
  const { display, drag } = desktop!;
  const app = await startApp({ display });
  const { page } = app;
  try {
    app.setClipboard({ formats: { 'text/plain': 'Not asked for' } });
    const [x = 0, y = 0] = await page.evaluate(() => [screenX, screenY]);
    const camera = () => page.locator('#world').getAttribute('style');
    const before = await camera();
    await drag(2, { x: x + 900, y: y + 800 }, { x: -200, y: -50 });
    await expect.poll(camera).not.toBe(before);
    await page.waitForTimeout(500);
    expect(await page.locator('.reference').count()).toBe(0);
  } finally {
    await app.stop();
  }
});
