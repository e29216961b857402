// Boards on disk: what users do to keep their work, and what they find again.

import { mkdirSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import sharp from 'sharp';
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest';
import { type App, startApp } from './app.ts';

const folder = mkdtempSync(join(tmpdir(), 'quillfen-'));
const picture = join(folder, 'Küste & 100%.png');
const profile = (name: string) => {
  mkdirSync(join(folder, name), { recursive: true });
  return join(folder, name);
};
beforeAll(async () => {
  await sharp({ create: { width: 30, height: 20, channels: 4, background: '#1d3557' } }).toFile(picture);
});
afterAll(() => rmSync(folder, { recursive: true, force: true, maxRetries: 5 }));

let app: App;
afterEach(() => app.stop());

const press = (key: string) => app.page.keyboard.press(key);
const title = () => app.page.title();
const toast = () => app.page.locator('#toast').textContent();
/** What lies on the board: the words of notes, the names of media. */
const contents = () => app.page.locator('.reference').allTextContents();

async function writeNote(text: string): Promise<void> {
  app.setClipboard({ formats: { 'text/plain': text } });
  await press('Control+v');
  await expect.poll(contents).toContain(text);
}
/** The dot behind the name goes when everything is saved. */
const saved = () => expect.poll(title, { timeout: 15_000 }).not.toMatch(/^•/);

test('a board is named once, saves itself from then on, and is there again after a restart', async () => {
  const home = profile('home');
  app = await startApp({ profile: home });
  await writeNote('Pick two glazes');
  app.answerDialog([picture]);
  await press('Control+i');
  await expect.poll(() => app.page.locator('.reference').count()).toBe(2);
  await press('Control+s');
  await app.page.fill('#save-board-name', 'Salt & Clay');
  await press('Enter');
  await expect.poll(toast).toBe('Saved to My boards on Home.');
  expect(await title()).toBe('Salt & Clay - Quillfen');
  await writeNote('Fire at 1200°');
  expect(await title()).toBe('• Salt & Clay - Quillfen');
  await saved();
  await app.stop();

  app = await startApp({ profile: home });
  expect(await title()).toBe('Untitled board - Quillfen');
  await app.page.click('#titlebar .brand');
  const boards = await app.window('home');
  await boards.click('text=Salt & Clay');
  await expect.poll(title).toBe('Salt & Clay - Quillfen');
  expect(await contents()).toEqual(expect.arrayContaining(['Pick two glazes', 'Fire at 1200°']));
  const image = app.page.locator('.reference img');
  await expect.poll(() => image.evaluate((img: HTMLImageElement) => img.naturalWidth)).toBe(30);
});
