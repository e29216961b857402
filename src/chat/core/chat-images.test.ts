/*
 * Checks `pictureAddress` on pictures made on the spot: which are scaled down, which stay as they
 * are, and which are refused. The results are decoded again, so format and width are those of the
 * actual bytes.
 */
import sharp from 'sharp';
import { expect, test } from 'vitest';
import { pictureAddress, shown } from './chat-images.ts';

const picture = (width: number, height: number) =>
  sharp({ create: { width, height, channels: 3, background: '#8a5a2b' } });

test('pictures come small, or as they are', async () => {
  const size = async (address = '') => {
    const { width, format } = await sharp(Buffer.from(address.split(',')[1]!, 'base64')).metadata();
    return [format, width];
  };
  const photo = await picture(3000, 2000).jpeg().toBuffer();
  expect(await size(await pictureAddress(photo, shown))).toEqual(['jpeg', 640]);
  expect(await size(await pictureAddress(photo))).toEqual(['jpeg', 3000]);
  // Wider than 640 and yet kept, since scaling could cost a GIF its movement.
  const moving = await picture(900, 20).gif().toBuffer();
  expect(await size(await pictureAddress(moving, shown))).toEqual(['gif', 900]);
  expect(await size(await pictureAddress(await picture(700, 20).avif().toBuffer(), shown))).toEqual(['heif', 700]);
  expect(await pictureAddress(Buffer.from('<svg/>'), shown)).toBeUndefined();
});

test('no page gets a few bytes that stand for gigabytes', async () => {
  const gif = await picture(4, 4).gif().toBuffer();
  // A GIF's header has its width at byte 6 and its height at byte 8. 20,000 by 20,000 are 400
  // million pixels, far above the 50 million allowed.
  gif.writeUInt16LE(20_000, 6);
  gif.writeUInt16LE(20_000, 8);
  const bmp = Buffer.alloc(60);
  bmp.write('BM');
  bmp.writeInt32LE(20_000, 18);
  // A negative height is valid in a BMP and means that its rows run from the top, so the limit has
  // to hold for its absolute value.
  bmp.writeInt32LE(-20_000, 22);
  for (const bytes of [gif, bmp]) expect(await pictureAddress(bytes, shown)).toBeUndefined();
});
