/*
 * Runs the paste and copy functions against a fake clipboard and real files in one temporary
 * folder. That folder is both the cache that pasted pictures are written to and the place of the
 * files to copy. Results carry only ids, so the tests look up the path behind each id in the same
 * registry that paste.ts uses.
 */
import assert from 'node:assert/strict';
import { mkdir, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { extname, join } from 'node:path';
import sharp from 'sharp';
import { afterAll, beforeAll, test } from 'vitest';
import type { Clipboard } from '../../platform/host.ts';
import { findAsset, registerAsset } from './assets.ts';
import { copyAssetFile, copyImage, readPaste } from './paste.ts';

let folder = '';
beforeAll(async () => void (folder = await mkdtemp(join(tmpdir(), 'quillfen-'))));
afterAll(() => rm(folder, { recursive: true }));

/** A clipboard with one item for each record, and what was copied onto it last. */
function clipboard(items: Record<string, string>[], files: string[] | Error = []) {
  // Format names and file paths share this list, in the order of the calls.
  const copied: unknown[] = [];
  const board: Clipboard = {
    read: async () =>
      items.map((item) => new Map(Object.entries(item).map(([type, data]) => [type, Buffer.from(data)]))),
    readText: async () => items[0]?.['text/plain'] ?? '',
    write: async (formats) => void copied.push(...formats.keys()),
    readFiles: async () => (files instanceof Error ? Promise.reject(files) : files),
    writeFile: async (path) => void copied.push(path),
  };
  return { ...board, copied };
}

test('the best format of each picture is pasted, and text only where there is no picture', async () => {
  // The order of `formats` decides, not that of the clipboard: the GIF wins over the PNG listed
  // before it. The WebP has no bytes and is skipped, while the items around it still count. Text
  // of 30,000 characters is cut to 20,000. Blank text comes back unchanged, yet counts as empty.
  const cases: [items: Record<string, string>[], media: string, text: string, empty: boolean][] = [
    [[{ 'image/png': 'still', 'image/gif': 'moving', 'text/plain': 'Coast' }], '.gif=moving', '', false],
    [[{ 'image/bmp': 'a' }, { 'image/webp': '' }, { 'image/jpeg': 'b' }], '.bmp=a .jpg=b', '', false],
    [[{ 'text/plain': 'x'.repeat(30_000), 'text/html': '<b>x</b>' }], '', 'x'.repeat(20_000), false],
    [[{ 'text/plain': ' \n' }], '', ' \n', true],
    [[], '', '', true],
  ];
  for (const [items, media, text, empty] of cases) {
    // Where copied files can't be read, pictures still can.
    const pasted = await readPaste(clipboard(items, new Error('No shell.')), folder);
    const files = pasted.assets.map(async ({ id, name }) => {
      assert.match(name, /^Pasted image \d\d-\d\d-\d\d\.\w+$/);
      return `${extname(name)}=${await readFile(findAsset(id)!.path)}`;
    });
    assert.deepEqual([(await Promise.all(files)).join(' '), pasted.text, pasted.empty], [media, text, empty]);
  }
});

test('copied files are pasted where they lie, and what is no medium is told', async () => {
  const [picture, notes, inside] = ['a.png', 'notes.txt', 'inside'].map((name) => join(folder, name)) as [
    string,
    string,
    string,
  ];
  await Promise.all([writeFile(picture, ''), writeFile(notes, ''), mkdir(inside)]);
  const icon = [{ 'image/png': 'icon' }];
  const files = [inside, picture, notes];
  // First the clipboard itself lists the files, then only the page does, through `given`. Either
  // way the files win, and the icon that lies on the clipboard with them must not be pasted.
  for (const pasted of [readPaste(clipboard(icon, files), folder), readPaste(clipboard(icon), folder, files)]) {
    const { assets, errors } = await pasted;
    assert.deepEqual(
      assets.map(({ id }) => findAsset(id)?.path),
      [picture],
    );
    assert.deepEqual(errors, [
      'inside: Only files can be pasted onto the board.',
      'notes.txt: Unsupported file: notes.txt',
    ]);
  }
});

test('images are copied as pictures, and any medium as a file', async () => {
  const path = join(folder, 'b.jpg');
  await sharp({ create: { width: 3, height: 2, channels: 3, background: 'red' } }).toFile(path);
  const image = (await registerAsset(path)).id;
  // This file is never written. Registering it works all the same, so the copy as a file fails
  // only when the path is checked, and the copy as a picture already on the asset's type.
  const film = (await registerAsset(join(folder, 'gone.mp4'))).id;
  // The name makes it an image, so it passes the type check and fails only when sharp decodes it.
  await writeFile(join(folder, 'broken.png'), 'no picture');
  const broken = (await registerAsset(join(folder, 'broken.png'))).id;
  const board = clipboard([]);
  await copyImage(board, image);
  await copyAssetFile(board, image);
  // The JPEG is converted and arrives as a PNG, while the copy as a file hands over the original
  // path.
  assert.deepEqual(board.copied, ['image/png', path]);
  const refused = [
    [() => copyImage(board, film), 'Select an image to copy.'],
    [() => copyImage(board, broken), 'This image could not be copied.'],
    [() => copyAssetFile(board, film), 'Asset file unavailable.'],
    [() => copyAssetFile(board, 'none'), 'Asset unavailable.'],
  ] as const;
  for (const [copying, message] of refused) await assert.rejects(copying, { message });
});
