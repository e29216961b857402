/*
 * Imports sixty wide pictures, a PDF and a film at once, and checks that the pictures show as
 * small stills, the PDF with its page count and the film with a poster. Then it selects one
 * picture and expects that one in full size.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import sharp from 'sharp';
import { afterAll, afterEach, beforeEach, expect, test } from 'vitest';
import { type App, startApp } from './app.ts';

let app: App;
const folder = mkdtempSync(join(tmpdir(), 'quillfen-'));
beforeEach(async () => void (app = await startApp()));
afterEach(() => app.stop());
afterAll(() => rmSync(folder, { recursive: true }));

test('a board of many media shows a still of each, which the core makes, and the one that is selected as it is', async () => {
  const picture = join(folder, 'wide.png');
  await sharp({ create: { width: 2000, height: 1000, channels: 3, background: 'teal' } }).toFile(picture);
  const media = ['three-pages.pdf', 'red-then-blue.mp4'].map((name) =>
    fileURLToPath(new URL(`media/${name}`, import.meta.url)),
  );
  const { page } = app;
  // The same file sixty times, which makes sixty separate items.
  app.answerDialog([...Array(60).fill(picture), ...media]);
  await page.click('#welcome-import');
  const widths = () =>
    page.evaluate(() =>
      [...document.querySelectorAll<HTMLImageElement>('.reference img')].map((image) => image.naturalWidth),
    );
  // Stills 100 wide, made from a picture of 2000.
  await expect.poll(widths).toEqual(Array(60).fill(100));
  await expect.poll(() => page.textContent('.pdf-controls span')).toBe('1 / 3');
  await page.waitForSelector('video[poster^="data:image/jpeg"]');

  // Clicks elsewhere first, so that the next click starts from a fresh selection.
  await page.mouse.click(1300, 850);
  await page.locator('.reference img').first().click();
  await expect.poll(async () => (await widths())[0]).toBe(2000);
});
