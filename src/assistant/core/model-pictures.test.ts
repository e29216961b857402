/*
 * Generates pictures in memory, wraps them as data URLs and passes them to pictureForModel, then
 * decodes the answer to check its type and size.
 */
import { expect, test } from 'vitest';
import { sharp } from '../../media/core/decoder.ts';
import { pictureForModel } from './model-pictures.ts';

const picture = (width: number, height: number, alpha = 1) =>
  sharp({ create: { width, height, channels: 4, background: { r: 200, g: 40, b: 40, alpha } } });
const urlOf = (type: string, bytes: Buffer) => `data:image/${type};base64,${bytes.toString('base64')}`;

test('a model gets pictures of the size that it can use, and others as they are', async () => {
  const large = urlOf('png', await picture(4000, 1000).removeAlpha().png().toBuffer());
  const [, type, data] = /^data:image\/(\w+);base64,(.*)/.exec(await pictureForModel(large))!;
  const { width, height } = await sharp(Buffer.from(data!, 'base64')).metadata();
  // To fit inside a square of 2048 both sides shrink by 0.512, so 4000 by 1000 becomes 2048 by
  // 512.
  expect([type, width, height]).toEqual(['jpeg', 2048, 512]);
  const glass = urlOf('png', await picture(3000, 3000, 0.5).png().toBuffer());
  // JPEG has no alpha channel, so a half transparent picture must become WebP.
  expect(await pictureForModel(glass)).toMatch(/^data:image\/webp/);
  const small = urlOf('png', await picture(300, 300).png().toBuffer());
  // The second URL decodes to three bytes that are no picture; the failed decoding must hand the
  // URL back.
  for (const url of [small, 'data:image/png;base64,AAAA']) expect(await pictureForModel(url)).toBe(url);
});
