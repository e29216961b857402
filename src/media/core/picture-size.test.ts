/*
 * Compares both ways of sizing a picture with files that sharp makes on the spot. Each test writes
 * its files to a temporary folder of its own, and a table pairs every name with the size to
 * expect, where undefined stands for no size. Quarter turns come from orientation 6, which swaps
 * the sides.
 */
import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import sharp from 'sharp';
import { expect, test } from 'vitest';
import { largeSize, pictureSize } from './picture-size.ts';

test('a picture is as large as it shows, and what only a browser can tell has no size', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'quillfen-'));
  const picture = sharp({ create: { width: 300, height: 200, channels: 3, background: 'teal' } });
  const files: [name: string, write: (file: string) => Promise<unknown>, size: unknown][] = [
    ['flat.png', (file) => picture.toFile(file), { w: 300, h: 200 }],
    ['turned.jpg', (file) => picture.withMetadata({ orientation: 6 }).toFile(file), { w: 200, h: 300 }],
    [
      'drawing.svg',
      (file) => writeFile(file, '<svg xmlns="http://www.w3.org/2000/svg" width="9" height="9"/>'),
      undefined,
    ],
    ['scan.jpg', (file) => picture.tiff().toFile(file), undefined],
    ['damaged.png', (file) => writeFile(file, 'not a picture'), undefined],
  ];
  // One after another, since withMetadata changes the `picture` that the writers share: written
  // after turned.jpg, flat.png would be tagged as turned too.
  for (const [name, write, size] of files) {
    await write(join(folder, name));
    expect(await pictureSize(join(folder, name)), name).toEqual(size);
  }
  await rm(folder, { recursive: true });
});

test('a large picture is known by the head of its file, also behind long notes, and as it shows', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'quillfen-'));
  const flat = (width: number) => sharp({ create: { width, height: 2000, channels: 3, background: 'teal' } });
  const turned = flat(2500).withMetadata({ orientation: 6 });
  const jpeg = await turned.clone().jpeg().toBuffer();
  // The length 0xffff counts its own two bytes, so 0xfffd follow. Two such blocks take 131,074
  // bytes, which pushes the sides past the reads of 4 and 64 KB into the longest one.
  const notes = Buffer.concat([Buffer.from('ffe1ffff', 'hex'), Buffer.alloc(0xfffd)]);
  // The limit has to lie between 1200 and 2500 pixels for these answers.
  const files: [name: string, bytes: Buffer, size: unknown][] = [
    ['flat.png', await flat(2500).png().toBuffer(), { w: 2500, h: 2000 }],
    ['turned.jpg', jpeg, { w: 2000, h: 2500 }],
    ['notes.jpg', Buffer.concat([jpeg.subarray(0, 2), notes, notes, jpeg.subarray(2)]), { w: 2000, h: 2500 }],
    ['turned.webp', await turned.clone().webp().toBuffer(), { w: 2000, h: 2500 }],
    ['small.png', await flat(900).resize(900, 1200).png().toBuffer(), undefined],
    ['damaged.jpg', jpeg.subarray(0, 100), undefined],
  ];
  for (const [name, bytes, size] of files) {
    await writeFile(join(folder, name), bytes);
    expect(await largeSize(join(folder, name)), name).toEqual(size);
  }
  await rm(folder, { recursive: true });
});
