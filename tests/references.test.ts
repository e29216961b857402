// Files that come onto the board of the running application, and what is done with them there: one undo step each.

import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import sharp from 'sharp';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { saveArchive } from '../src/boards/core/save-archive.ts';
import { type App, startApp } from './app.ts';
import { board, item } from './small-scene.ts';

let app: App;
const folder = mkdtempSync(join(tmpdir(), 'pictures-'));
const path = (name: string) => join(folder, name);

beforeAll(async () => {
  const picture = sharp({ create: { width: 1000, height: 600, channels: 3, background: '#2a9d8f' } });
  await Promise.all(
    ['coast.png', 'bowl.png', `${'long '.repeat(48)}name.png`].map((name) => picture.toFile(path(name))),
  );
  app = await startApp();
});
afterAll(async () => {
  await app.stop();
  rmSync(folder, { recursive: true });
});

const items = () => app.page.locator('.reference');
const press = (key: string) => app.page.keyboard.press(key);
const shows = (count: number) => expect.poll(() => items().count()).toBe(count);
const toast = () => app.page.locator('#toast').textContent();

beforeEach(async () => {
  await press('Control+a');
  await press('Delete');
  await shows(0);
});

test('chosen files are placed, copied and deleted', async () => {
  app.answerDialog([path('coast.png'), path('bowl.png')]);
  await app.page.click('#welcome-import');
  await shows(2);
  expect(await toast()).toBe('2 references added');
  await press('Control+d');
  await shows(4);
  await press('Delete');
  await shows(2);
  for (const count of [4, 2, 0]) {
    await press('Control+z');
    await shows(count);
  }
});

test('dropped files land where they are let go', async () => {
  const session = await app.page.context().newCDPSession(app.page);
  const data = { items: [], files: [path('coast.png')], dragOperationsMask: 1 };
  for (const type of ['dragEnter', 'dragOver', 'drop'] as const)
    await session.send('Input.dispatchDragEvent', { type, x: 700, y: 500, data });
  await shows(1);
  const box = (await items().boundingBox())!;
  expect([box.x + box.width / 2, box.y + box.height / 2].map(Math.round)).toEqual([700, 500]);
  await press('Control+z');
  await shows(0);
});

test('a picture dragged out of a web page is kept, though it lies in no file', async () => {
  const picture = [...(await sharp(path('coast.png')).toBuffer())];
  const dropped = (name: string) =>
    app.page.evaluate(
      ([picture, name]) => {
        const dataTransfer = new DataTransfer();
        dataTransfer.items.add(new File([new Uint8Array(picture)], name));
        const at = { clientX: 700, clientY: 500, bubbles: true, cancelable: true };
        document.getElementById('viewport')!.dispatchEvent(new DragEvent('drop', { dataTransfer, ...at }));
      },
      [picture, name] as const,
    );
  await dropped('glaze.png');
  await shows(1);
  await expect.poll(toast).toBe('1 reference added');
  const box = (await items().boundingBox())!;
  expect([box.x + box.width / 2, box.y + box.height / 2].map(Math.round)).toEqual([700, 500]);
  await dropped('glaze.exe');
  await expect.poll(toast).toBe('Unsupported file: glaze.exe');
  await shows(1);
});

test('what can not be read is told, and the rest arrives', async () => {
  app.answerDialog([path('missing.png'), path(`${'long '.repeat(48)}name.png`)]);
  await press('Control+i');
  await shows(1);
  await expect.poll(toast).toBe('missing.png: Not a local file.');
});

test('a drawing whose parts multiply without end shows as damaged, and holds up nobody', async () => {
  const drawing = (levels: number) =>
    `<svg xmlns="http://www.w3.org/2000/svg" width="90" height="60"><defs><rect id="a0" width="9" height="9"/>${Array.from(
      { length: levels },
      (_, level) => `<g id="a${level + 1}">${`<use href="#a${level}"/>`.repeat(10)}</g>`,
    ).join('')}</defs><use href="#a${levels}"/></svg>`;
  writeFileSync(path('logo.svg'), drawing(1));
  writeFileSync(path('bomb.svg'), drawing(9));
  const media = ['logo.svg', 'bomb.svg'].map((name) => item('image', { id: name, name, assetId: name }));
  const file = path('stranger.pelliton');
  await saveArchive(file, board({ items: media }), (name) => ({ path: path(name) }));
  app.answerDialog([file]);
  await press('Control+o');
  await expect
    .poll(async () => (await items().allTextContents()).join(), { timeout: 60_000 })
    .toContain('This image could not be loaded.');
  const logo = app.page.locator('.reference img[alt="logo.svg"]');
  await expect.poll(() => logo.evaluate((img: HTMLImageElement) => img.naturalWidth)).toBe(90);
});

test('pictures and texts are pasted, and pictures copied', async () => {
  app.setClipboard({ formats: { 'text/plain': 'Pick two glazes' } });
  await press('Control+v');
  await expect.poll(() => items().textContent()).toContain('Pick two glazes');
  app.setClipboard({ formats: { 'image/png': await sharp(path('coast.png')).toBuffer() } });
  await press('Control+v');
  await shows(2);
  await press('Control+c');
  await expect.poll(() => [...app.copied().formats.keys()]).toEqual(['image/png']);
});

test('a link in a note opens outside the application', async () => {
  app.links.length = 0;
  app.setClipboard({ formats: { 'text/plain': 'See https://example.com/clay' } });
  await press('Control+v');
  await app.page.click('.note a');
  await expect.poll(() => app.links).toEqual(['https://example.com/clay']);
});
