// How large a picture is, from the head of its file: pages would have to decode it.

import { open } from 'node:fs/promises';
import type { Size } from '../../model/scene.ts';
import { pictureSides } from '../picture-sides.ts';
import { pictureType } from '../picture-type.ts';

/** Those that browsers show as large as their files say. Drawings have no size of their own. */
const formats: readonly (string | undefined)[] = ['jpeg', 'png', 'webp', 'gif'];

/** As it is shown, upright. None if that is for a browser to say, or the file can't be read. */
export async function pictureSize(path: string): Promise<Size | undefined> {
  try {
    const { sharp } = await import('./decoder.ts');
    const { format, autoOrient } = await sharp(path, { limitInputPixels: false }).metadata();
    return formats.includes(format) ? { w: autoOrient.width, h: autoOrient.height } : undefined;
  } catch {
    return undefined;
  }
}

/** In pixels. What ordinary cameras take stays below: pages show it as it is. */
const mostWhole = 64_000_000;

/** The size of a picture that has more pixels than a page should ever hold at once; none of all others. */
export async function vastSize(path: string): Promise<Size | undefined> {
  const sides = await headSides(path).catch(() => undefined);
  return sides && sides.w * sides.h > mostWhole ? ((await pictureSize(path)) ?? sides) : undefined;
}

/** Some photographs have a small picture, colours and notes before it says how large they are. */
async function headSides(path: string): Promise<Size | undefined> {
  const file = await open(path);
  try {
    for (const length of [64 * 1024, 4 * 1024 * 1024]) {
      const { buffer, bytesRead } = await file.read(Buffer.alloc(length), 0, length, 0);
      const head = buffer.subarray(0, bytesRead);
      const sides = pictureSides(head);
      if (sides || bytesRead < length || pictureType(head) !== 'image/jpeg') return sides;
    }
    return undefined;
  } finally {
    await file.close();
  }
}
