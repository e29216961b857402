// How large a picture is, from the head of its file: pages would have to decode it.

import { open } from 'node:fs/promises';
import { pictureSides } from '../../model/picture-sides.ts';
import { pictureType } from '../../model/picture-type.ts';
import type { Size } from '../../model/scene.ts';
import { largestStill } from '../resource-policy.ts';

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

/** A still of a smaller one is as sharp as the picture. */
const isLarge = ({ w, h }: Size): boolean => Math.max(w, h) > largestStill;

/**
 * The size of a picture that is larger than its stills; none of all others. Whoever has its beginning at hand
 * spares it being read.
 */
export async function largeSize(path: string, start?: Buffer): Promise<Size | undefined> {
  const known = start && look(start);
  const { head, sides } = known?.isEnough
    ? known
    : await readHead(path).catch(() => ({ head: start, sides: undefined }));
  if (!sides || !isLarge(sides)) return undefined;
  if (pictureType(head) === 'image/jpeg') return isOnSide(head) ? { w: sides.h, h: sides.w } : sides;
  // The others hardly ever say how the camera was held. To load the decoder for each takes longer than all else.
  return hasNotes(head) ? ((await pictureSize(path)) ?? sides) : sides;
}

/** Most say it at once. Some photographs have a small picture, colours and notes before. */
const [first, usual, longest] = [4, 64, 4096].map((kilobytes) => kilobytes * 1024) as [number, number, number];

/** Is that all, from the first bytes? What says how others than photographs are turned may come later. */
function look(head: Buffer) {
  const sides = pictureSides(head);
  const isPhotograph = pictureType(head) === 'image/jpeg';
  return { head, sides, isPhotograph, isEnough: !!sides && (isPhotograph || !isLarge(sides)) };
}

/** May a PNG or WebP picture say how it is turned? The latter says in a bit of its header whether it does. */
function hasNotes(head: Buffer): boolean {
  const webp = head.indexOf('VP8X', 0, 'latin1');
  return head.includes('eXIf', 0, 'latin1') || (webp > 0 && (head[webp + 8]! & 8) > 0);
}

async function readHead(path: string): Promise<{ head: Buffer; sides: Size | undefined }> {
  const file = await open(path);
  try {
    for (let length = first; ; length = length === first ? usual : longest) {
      const { buffer, bytesRead } = await file.read(Buffer.allocUnsafe(length), 0, length, 0);
      const { head, sides, isPhotograph, isEnough } = look(buffer.subarray(0, bytesRead));
      const isLast = length > first && (sides || !isPhotograph || length === longest);
      if (isEnough || isLast || bytesRead < length) return { head, sides };
    }
  } finally {
    await file.close();
  }
}

/** Was the camera turned by a quarter? The notes of a photograph say it, in the order of bytes that they name first. */
function isOnSide(head: Buffer): boolean {
  const notes = head.indexOf('Exif\0\0', 0, 'latin1') + 6;
  if (notes < 6) return false;
  const isLittle = head[notes] === 0x49;
  const short = (at: number): number => (isLittle ? head.readUInt16LE(at) : head.readUInt16BE(at));
  try {
    const list = notes + (isLittle ? head.readUInt32LE(notes + 4) : head.readUInt32BE(notes + 4));
    for (let entry = 0; entry < short(list); entry++)
      if (short(list + 2 + entry * 12) === 0x112) return short(list + 10 + entry * 12) > 4;
  } catch {
    // They end too soon.
  }
  return false;
}
