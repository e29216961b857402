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
  expect(pictureSides(bytes.subarray(0, 9))).toBeUndefined();
});

test('a gif is as large as its first frame', async () => {
  const bytes = await picture.clone().gif().toBuffer();
  bytes.writeUInt16LE(1, 6);
  expect(pictureSides(bytes)).toEqual({ w: 300, h: 20 });
});
