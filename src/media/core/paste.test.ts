/*
 * Tests what goes from a clipboard or a drag onto the board, and what is copied from the board,
 * with real files and a clipboard kept in memory. Pasted media are followed through the registry
 * to their paths and bytes; copies are judged by the formats or the PNG that the clipboard
 * receives. The tests share one temporary folder and the registry, so each needs file names of its
 * own.
 */
import assert from 'node:assert/strict';
import { mkdir, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, extname, join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import sharp from 'sharp';
import { afterAll, beforeAll, test } from 'vitest';
import type { Clipboard } from '../../platform/host.ts';
import { findAsset, registerAsset } from './assets.ts';
import { copyAssetFile, copyImage, copyRichText, copyShownImage, importDropped, readPaste } from './paste.ts';

let folder = '';
beforeAll(async () => void (folder = await mkdtemp(join(tmpdir(), 'quillfen-'))));
afterAll(() => rm(folder, { recursive: true }));

/** A clipboard with one item for each record, and what was copied onto it last. */
function clipboard(items: Record<string, string>[], files: string[] | Error = []) {
  // Only format names and file paths are kept, in the order of writing, not the bytes. Tests that
  // need the picture itself replace `write`.
  const copied: unknown[] = [];
  const board: Clipboard = {
    read: async () =>
      items.map((item) => new Map(Object.entries(item).map(([type, data]) => [type, Buffer.from(data)]))),
    readText: async () => items[0]?.['text/plain'] ?? '',
    write: async (formats) => void copied.push(...formats.keys()),
    async claim() {
      // A claim holds as long as nothing more has been copied. Taken at length 1, it fails once a
      // text has added its two formats and the length is 3.
      const { length } = copied;
      return async () => copied.length === length;
    },
    // The error is thrown when files are asked for, not when the clipboard is made, so a paste can
    // go on to the pictures.
    readFiles: async () => (files instanceof Error ? Promise.reject(files) : files),
    writeFile: async (path) => void copied.push(path),
  };
  // The spread shares the same array, so whatever the methods push later shows up in `copied`.
  return { ...board, copied };
}

test('the best format of each picture is pasted, and text only where there is no picture', async () => {
  // One item gives one picture, here the GIF rather than the PNG, and an item without bytes gives
  // none. Text is cut at 20,000 UTF-16 units. The emoji takes units 20,000 and 20,001, so it is
  // dropped whole and 19,999 remain. Blank text is handed back as it is, but counts as empty.
  const cases: [items: Record<string, string>[], media: string, text: string, empty: boolean][] = [
    [[{ 'image/png': 'still', 'image/gif': 'moving', 'text/plain': 'Coast' }], '.gif=moving', '', false],
    [[{ 'image/bmp': 'a' }, { 'image/webp': '' }, { 'image/jpeg': 'b' }], '.bmp=a .jpg=b', '', false],
    [[{ 'text/plain': 'x'.repeat(30_000), 'text/html': '<b>x</b>' }], '', 'x'.repeat(20_000), false],
    [[{ 'text/plain': `${'x'.repeat(19_999)}👍` }], '', 'x'.repeat(19_999), false],
    [[{ 'text/plain': ' \n' }], '', ' \n', true],
    [[], '', '', true],
  ];
  for (const [items, media, text, empty] of cases) {
    // Where copied files can't be read, pictures still can.
    const pasted = await readPaste(clipboard(items, new Error('No shell.')), folder);
    // The path has to come from the registry, as assets for pages carry none. `Promise.all` keeps
    // the order of the assets, so the joined string also tests the order of the items.
    const files = pasted.assets.map(async ({ id, name }) => {
      assert.match(name, /^Pasted image \d\d-\d\d-\d\d\.\w+$/);
      return `${extname(name)}=${await readFile(findAsset(id)!.path)}`;
    });
    assert.deepEqual([(await Promise.all(files)).join(' '), pasted.text, pasted.empty], [media, text, empty]);
    // The two cut texts are 20,000 and 19,999 long and the others at most 3, so any bound between
    // them tells the cases apart.
    assert.equal(!!pasted.isCut, text.length > 19_000);
  }
  // Nothing of the system's own words, and no path.
  const message = 'Could not paste this picture. This file or its folder is no longer there. Choose another place.';
  await assert.rejects(readPaste(clipboard([{ 'image/png': 'a' }]), join(folder, 'gone')), { message });
});

test('what was dragged out of another program is kept in the folder for that, under its own name', async () => {
  const data = Promise.resolve(Buffer.from('a'));
  // The name comes from another program and may contain folders. Only its last part is used, with
  // its case kept; otherwise the file would land two levels above the folder.
  const { id, name } = await importDropped(folder, data, '../../glaze.PNG');
  assert.equal(name, 'glaze.PNG');
  const { path } = findAsset(id)!;
  assert.equal(dirname(path), folder);
  assert.equal(await readFile(path, 'utf8'), 'a');
  // The same bytes are refused under another ending: the name decides here, not the content.
  await assert.rejects(importDropped(folder, data, 'glaze.sh'), { message: 'Unsupported file: glaze.sh' });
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
  // Copied files come either from the clipboard or as the third argument, and both ways must give
  // the same result. The icon that lies beside them must not become a second asset. Both pastes
  // start while this array is built, so they run side by side.
  for (const pasted of [readPaste(clipboard(icon, files), folder), readPaste(clipboard(icon), folder, files)]) {
    const { assets, errors } = await pasted;
    assert.deepEqual(
      assets.map(({ id }) => findAsset(id)?.path),
      [picture],
    );
    // Errors keep the order of the files. `registerFiles` puts the name before each message, so
    // `notes.txt` appears twice.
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
  // This file is never written. Registering works by the ending alone, so the missing file shows
  // only when it is to be copied.
  const film = (await registerAsset(join(folder, 'gone.mp4'))).id;
  await writeFile(join(folder, 'broken.png'), 'no picture');
  const broken = (await registerAsset(join(folder, 'broken.png'))).id;
  const board = clipboard([]);
  await copyImage(board, image);
  await copyAssetFile(board, image);
  // The JPEG arrives as a PNG when copied as a picture, but as its own path when copied as a file.
  assert.deepEqual(board.copied, ['image/png', path]);
  // Each call is wrapped in a function, so that it starts only in the loop below, where its
  // rejection is awaited.
  const refused = [
    [() => copyImage(board, film), 'Select an image to copy.'],
    [() => copyImage(board, broken), 'This image could not be copied.'],
    [() => copyAssetFile(board, film), 'Asset file unavailable.'],
    [() => copyAssetFile(board, 'none'), 'Asset unavailable.'],
  ] as const;
  for (const [copying, message] of refused) await assert.rejects(copying, { message });
});

test("a drawing from somebody else copies nothing of the user's other files, and no format but the board's is read", async () => {
  const copyOf = async (name: string, content: string | Buffer): Promise<number[]> => {
    const path = join(folder, name);
    await writeFile(path, content);
    let png: Uint8Array | undefined;
    const write = async (formats: Map<string, Uint8Array>) => void (png = formats.get('image/png'));
    await copyImage({ ...clipboard([]), write }, (await registerAsset(path)).id);
    // Flattening onto white turns transparent places white and drops the alpha channel, so the
    // first three raw bytes are the red, green and blue of the top left pixel.
    return [...(await sharp(png).flatten({ background: 'white' }).raw().toBuffer()).subarray(0, 3)];
  };
  const red = sharp({ create: { width: 4, height: 4, channels: 3, background: 'red' } });
  // This shows that the picture gives red when it is copied itself. White from the drawing beside
  // it then means that the link was not followed.
  assert.deepEqual(await copyOf('passport.png', await red.png().toBuffer()), [255, 0, 0]);
  const svg = '<svg xmlns="http://www.w3.org/2000/svg" width="4" height="4"><image href="passport.png"/></svg>';
  assert.deepEqual(await copyOf('stranger.svg', svg), [255, 255, 255]);
  // The ending gets the file registered, but its bytes are TIFF, for which the decoder has no
  // loader unblocked.
  await assert.rejects(copyOf('really-tiff.png', await red.tiff().toBuffer()), {
    message: 'This image could not be copied.',
  });
});

test('a photograph is copied upright, whatever way the camera was held', async () => {
  const path = join(folder, 'turned.jpg');
  const wide = sharp({ create: { width: 3, height: 2, channels: 3, background: 'red' } });
  // Orientation 6 asks viewers for a quarter turn, so the stored 3 by 2 pixels are to be seen as 2
  // by 3.
  await wide.withMetadata({ orientation: 6 }).toFile(path);
  let png: Uint8Array | undefined;
  const board = {
    ...clipboard([]),
    write: async (formats: Map<string, Uint8Array>) => void (png = formats.get('image/png')),
  };
  await copyImage(board, (await registerAsset(path)).id);
  // `metadata` reports the stored size without applying an orientation, so 2 by 3 proves that the
  // pixels themselves were turned.
  const { width, height } = await sharp(png).metadata();
  assert.deepEqual([width, height], [2, 3]);
});

test('a picture that takes long to copy replaces nothing that was copied after it, here or in another program', async () => {
  const path = join(folder, 'slow.png');
  await sharp({ create: { width: 3, height: 2, channels: 3, background: 'red' } }).toFile(path);
  const { id } = await registerAsset(path);
  // Makes a third argument for `copyImage` that takes 400 milliseconds, then does something else
  // to the clipboard before it lets the copy go on. `as const` keeps the literal type of the
  // answer.
  const slowly = (during: () => unknown) => async () => {
    await wait(400);
    await during();
    return 'whole' as const;
  };
  const board = clipboard([]);
  await copyImage(
    board,
    id,
    slowly(() => {}),
  );
  await copyImage(
    board,
    id,
    slowly(() => copyRichText(board, { text: 'Coast', html: '' })),
  );
  // Pushing directly stands for a change that none of the copying functions knows of, so only the
  // clipboard's claim can reveal it.
  await copyImage(
    board,
    id,
    slowly(() => board.copied.push('another program')),
  );
  // Three copies leave one `image/png`, from the undisturbed run. The overtaken ones end without
  // an error and write nothing.
  assert.deepEqual(board.copied, ['image/png', 'text/plain', 'text/html', 'another program']);
});

test('pages copy the pictures and texts that they show', async () => {
  const board = clipboard([]);
  const webp = await sharp({ create: { width: 3, height: 2, channels: 3, background: 'red' } })
    .webp()
    .toBuffer();
  // The page's WebP is converted, since the clipboard receives `image/png`.
  await copyShownImage(board, `data:image/webp;base64,${webp.toString('base64')}`);
  await copyRichText(board, { text: 'Coast', html: '<b>Coast</b>' });
  assert.deepEqual(board.copied, ['image/png', 'text/plain', 'text/html']);
  // The drawing is refused by its type. The PNG address without data has an accepted type and
  // fails only when it is read. Rich text needs both fields as strings, even if one is empty, and
  // 500,001 characters are too many.
  const refused = [
    [() => copyShownImage(board, 'data:image/svg+xml;base64,PHN2Zy8+'), 'Wait for this image to load before copying.'],
    [() => copyShownImage(board, 'data:image/png;base64,'), 'This image could not be copied.'],
    [() => copyRichText(board, { text: 'Coast' }), 'Invalid clipboard content.'],
    [() => copyRichText(board, { text: '', html: 'x'.repeat(500_001) }), 'Invalid clipboard content.'],
  ] as const;
  for (const [copying, message] of refused) await assert.rejects(copying, { message });
});
