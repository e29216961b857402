// Pictures in the chat as the pages show them: data addresses, because pages reach neither files nor the online service.

import { mkdtemp, readFile, rm, stat, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { readWithin } from '../../core/within.ts';
import { byteLimit } from '../../model/byte-limit.ts';
import { pictureSides } from '../../model/picture-sides.ts';
import { anyPictureType } from '../../model/picture-type.ts';
import type { Clipboard } from '../../platform/host.ts';
import { isPictureName } from '../naming.ts';

const largest = 20 * 1024 * 1024;
/** Of a message's picture, and of one that is being attached. */
export const [shown, attached] = [
  { width: 640, height: 480 },
  { width: 320, height: 240 },
];

/** Of pictures that pages get as they are: a few bytes can say that they are gigabytes of pixels. */
const mostPixels = { shown: 50_000_000, large: 120_000_000 };
const whole = ['image/gif', 'image/avif', 'image/bmp'];

/** The picture that an attachment holds: as it is, or fitting into a message. */
export async function preview(answer: Response, isLarge: boolean): Promise<string> {
  const bytes = await readWithin(answer.body, largest, 'Image too large for inline preview.');
  const address = await pictureAddress(bytes, isLarge ? undefined : shown);
  if (!address) throw new Error('Image preview unavailable.');
  return address;
}

/** Nothing for a file that isn't a picture. */
export async function localPreview(file: string): Promise<string | undefined> {
  if (!isPictureName(file)) return undefined;
  try {
    if ((await stat(file)).size > largest) return undefined;
    return await pictureAddress(await readFile(file), attached);
  } catch {
    return undefined;
  }
}

/** Writes the clipboard's picture into a file, for as long as `run` takes. */
export async function pastedUpload<T>(clipboard: Clipboard, run: (files: string[]) => Promise<T>): Promise<T> {
  const picture = (await clipboard.read()).map((item) => item.get('image/png')).find((bytes) => bytes?.length);
  if (!picture) throw new Error('Copy an image first.');
  if (picture.length > largest) throw new Error(`Paste an image smaller than ${byteLimit(largest)}.`);
  const folder = await mkdtemp(join(tmpdir(), 'quillfen-chat-'));
  try {
    const file = join(folder, 'Pasted image.png');
    await writeFile(file, picture, { mode: 0o600 });
    return await run([file]);
  } finally {
    await rm(folder, { recursive: true, force: true });
  }
}

/** Undefined for what no browser shows. Those that may move stay as they are, and so does everything that is wanted whole. */
export async function pictureAddress(
  bytes: Buffer,
  fit?: { width: number; height: number },
): Promise<string | undefined> {
  const type = anyPictureType(bytes);
  const { w, h } = pictureSides(bytes) ?? { w: 0, h: 0 };
  if (!type || !w) return undefined;
  if (!fit || whole.includes(type) || (w <= fit.width && h <= fit.height))
    return w * h > (fit ? mostPixels.shown : mostPixels.large)
      ? undefined
      : `data:${type};base64,${bytes.toString('base64')}`;
  const { sharp, inTurn } = await import('../../media/core/decoder.ts');
  const picture = sharp(bytes);
  const known = await picture.metadata().catch(() => undefined);
  if (!known) return undefined;
  const small = picture.autoOrient().resize({ ...fit, fit: 'inside' });
  const still = await inTurn(known, () => (known.hasAlpha ? small.png() : small.jpeg({ quality: 88 })).toBuffer());
  return `data:image/${known.hasAlpha ? 'png' : 'jpeg'};base64,${still.toString('base64')}`;
}
