/*
 * Encodes one picture of 300 by 20 pixels in several formats and reads its sides back from the
 * bytes alone. The bmp is built by hand and one gif is changed afterwards, to reach cases the
 * encoder isn't asked for here.
 */
import sharp from 'sharp';
import { expect, test } from 'vitest';
import { pictureSides } from './picture-sides.ts';

const picture = sharp({ create: { width: 300, height: 20, channels: 4, background: '#1d355780' } });

test.each([
  ['png', () => picture.clone().png()],
  ['jpeg', () => picture.clone().jpeg()],
  [
    'jpeg that comes in steps',
    () =>
      picture
        .clone()
        .jpeg({ progressive: true })
        .withExif({ IFD0: { Artist: 'Mara' } }),
  ],
  ['webp', () => picture.clone().removeAlpha().webp()],
  ['webp with transparency', () => picture.clone().webp()],
  ['webp without loss', () => picture.clone().webp({ lossless: true })],
  ['gif', () => picture.clone().gif()],
])('%s', async (_, made) => {
  const bytes = await made().toBuffer();
  expect(pictureSides(bytes)).toEqual({ w: 300, h: 20 });
  // Nine bytes still pass as a png, jpeg or gif, and reading on throws; the longer signature of a
  // webp doesn't match at all.
  expect(pictureSides(bytes.subarray(0, 9))).toBeUndefined();
});

test('what the decoder of the core may not know has its size, too', async () => {
  const avif = await picture.clone().avif().toBuffer();
  const bmp = Buffer.from('BM'.padEnd(26, '\0'));
  bmp.writeInt32LE(300, 18);
  bmp.writeInt32LE(-20, 22);
  expect([avif, bmp].map(pictureSides)).toEqual(Array(2).fill({ w: 300, h: 20 }));
});

test('a gif is as large as its first frame', async () => {
  const bytes = await picture.clone().gif().toBuffer();
  // The screen is now 1 wide, but the frame still reaches to 300, and the larger counts.
  bytes.writeUInt16LE(1, 6);
  expect(pictureSides(bytes)).toEqual({ w: 300, h: 20 });
});
