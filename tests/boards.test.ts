// Boards on disk and the media on them, as the board's page asks for them in the running application.

import { mkdtempSync, rmSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import sharp from 'sharp';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { Item, Scene } from '../src/model/scene.ts';
import type { BoardLoad, Command, ImportResult } from '../src/shell/board-files.ts';
import type { Result } from '../src/shell/bridge.ts';
import { type App, startApp } from './app.ts';

let app: App;
const folder = mkdtempSync(join(tmpdir(), 'quillfen-'));
const picture = join(folder, 'Küste & 100%.png');
beforeAll(async () => {
  await sharp({ create: { width: 30, height: 20, channels: 4, background: '#1d3557' } }).toFile(picture);
  app = await startApp();
});
afterAll(async () => {
  await app.stop();
  rmSync(folder, { recursive: true });
});

function value<T>(answer: Result<T>): T {
  if (!answer.ok) throw new Error(answer.error);
  return answer.value;
}

const scene = (...assetIds: string[]): Scene => ({
  colorLibraryId: '',
  version: 1,
  items: assetIds.map(
    (assetId): Item => ({ id: assetId, type: 'image', name: 'Coast', x: 0, y: 0, w: 9, h: 9, locked: false, assetId }),
  ),
  annotations: [],
  groups: [],
  layers: [],
  camera: { x: 0, y: 0, z: 1 },
});

/** The colour of a medium's first pixel, as the page sees it. */
const pixel = (assetId: string | undefined) =>
  app.page.evaluate(async (id) => {
    const secret = (window as unknown as { __quillfenSecret: string }).__quillfenSecret;
    const image = Object.assign(new Image(), {
      crossOrigin: '',
      src: `http://pelmedia.localhost/${secret}/asset/${id}`,
    });
    await image.decode();
    const context = new OffscreenCanvas(1, 1).getContext('2d')!;
    context.drawImage(image, 0, 0);
    return [...context.getImageData(0, 0, 1, 1).data].join(' ');
  }, assetId);
const blue = '29 53 87 255';

async function imported(): Promise<string> {
  const result = value(await app.page.evaluate((path) => board.importFiles([path]), picture)) as ImportResult;
  return result.assets[0]!.id;
}

test('a picture comes onto the board, into a file, back from it, and out again', async () => {
  const file = join(folder, 'Trip');
  const id = await imported();
  expect(await pixel(id)).toBe(blue);
  app.answerDialog([file]);
  expect(value(await app.page.evaluate((scene) => board.save(scene, true), scene(id)))).toMatchObject({
    name: 'Trip.pelliton',
  });

  app.answerDialog([`${file}.pelliton`]);
  const opened = value(await app.page.evaluate(() => board.open())) as BoardLoad;
  const asset = opened.assets.find((each) => each.id === opened.scene.items[0]?.assetId);
  expect([opened.name, asset?.name, asset?.hasAlpha]).toEqual(['Trip.pelliton', 'Coast', true]);
  expect(await pixel(asset?.id)).toBe(blue);

  app.answerDialog([join(folder, 'copy.png')]);
  expect(value(await app.page.evaluate((id) => board.exportAsset(id), asset!.id))).toBe(true);
  expect(await readFile(join(folder, 'copy.png'))).toEqual(await readFile(picture));
  expect(app.asked.map(({ title }) => title)).toEqual(['Save portable scene', 'Open scene', 'Download asset']);
});

test('pictures, files and text come from the clipboard, and go there', async () => {
  const paste = async () => value(await app.page.evaluate(() => board.paste()));
  const png = await readFile(picture);
  app.setClipboard({ formats: { 'image/png': png, 'image/gif': png, 'text/plain': 'Coast' } });
  const pasted = await paste();
  expect(pasted).toMatchObject({ errors: [], text: '', empty: false });
  expect(pasted.assets[0]?.name).toMatch(/^Pasted image \d\d-\d\d-\d\d\.gif$/);
  expect(await pixel(pasted.assets[0]?.id)).toBe(blue);
  app.setClipboard({ files: [picture, folder, join(folder, 'x.txt')] });
  expect((await paste()).errors).toEqual([
    `${folder.split('/').pop()}: Only files can be pasted onto the board.`,
    'x.txt: Only files can be pasted onto the board.',
  ]);
  app.setClipboard({ formats: { 'text/plain': 'x'.repeat(30_000) } });
  expect((await paste()).text?.length).toBe(20_000);
  app.setClipboard({ formats: { 'text/plain': ' \n' } });
  expect((await paste()).empty).toBe(true);

  const id = await imported();
  expect(value(await app.page.evaluate((id) => board.copyImage(id), id))).toBe(true);
  await expect.poll(() => app.copied().formats.get('image/png')?.subarray(1, 4).toString()).toBe('PNG');
  expect(value(await app.page.evaluate((id) => board.copyAssetFile(id), id))).toBe(true);
  await expect.poll(() => app.copied().files).toEqual([picture]);
});

test('Home lists the boards on this device and opens one', async () => {
  value(await app.page.evaluate(() => board.newScene()));
  await app.page.evaluate(() => board.dirty(false));
  const choice = { name: 'Salt & Clay', destination: 'local' } as const;
  const given = [scene(await imported()), choice] as const;
  value(await app.page.evaluate(([scene, choice]) => board.save(scene, false, choice), given));
  const command = app.page.evaluate(() => new Promise<Command>((hear) => board.onCommand(hear)));
  value(await app.page.evaluate(() => board.cloudHome()));
  const home = await app.window('home');
  expect(await home.textContent('h1')).toBe('My boards');
  await home.click('text=Salt & Clay');
  const { type, value: opened } = (await command) as { type: string; value: BoardLoad };
  expect([type, opened.name, opened.cloud]).toEqual(['cloud-board', 'Salt & Clay', false]);
  expect(await pixel(opened.scene.items[0]?.assetId)).toBe(blue);
  await expect.poll(() => home.isClosed()).toBe(true);
});

test('an untitled board that gave way to another one can be recovered', async () => {
  value(await app.page.evaluate(() => board.newScene()));
  await app.page.evaluate(() => board.dirty(false));
  value(await app.page.evaluate((scene) => board.autosave(scene), scene(await imported())));
  value(await app.page.evaluate(() => board.newScene()));
  const [newest] = value(await app.page.evaluate(() => board.recoveries()));
  expect(newest?.name).toMatch(/^Untitled board - recovered/);
  const opened = value(await app.page.evaluate((id) => board.openRecovery(id), newest!.id)) as BoardLoad;
  expect([opened.name, await pixel(opened.scene.items[0]?.assetId)]).toEqual(['Recovered board', blue]);
});
