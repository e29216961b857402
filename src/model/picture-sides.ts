// How many pixels a picture has, from its head alone. Some kilobytes can stand for gigabytes of pixels: whoever passes on
// what others see at once looks before.

import { anyPictureType } from './picture-type.ts';

/** Undefined for whatever isn't plainly a picture that browsers show. */
export function pictureSides(bytes: Uint8Array): { w: number; h: number } | undefined {
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);
  try {
    switch (anyPictureType(bytes)) {
      case 'image/png':
        return { w: view.getUint32(16), h: view.getUint32(20) };
      case 'image/gif':
        return ofGif(view);
      case 'image/webp':
        return ofWebP(view);
      case 'image/jpeg':
        return ofJpeg(view);
      case 'image/avif':
        return ofAvif(view);
      case 'image/bmp':
        return ofBmp(view);
      default:
        return undefined;
    }
  } catch {
    // It ends too soon.
    return undefined;
  }
}

/** In pixels. No still that was made here is as large. */
const largestStill = 4096;

/** Is the picture in a data address no larger than that? Most say it right at their beginning. */
export function isWithinSides(address: string, most = largestStill): boolean {
  const begin = address.indexOf(',') + 1;
  const sides = sidesOf(address.slice(begin, begin + 240)) ?? sidesOf(address.slice(begin));
  return !!sides && Math.min(sides.w, sides.h) > 0 && Math.max(sides.w, sides.h) <= most;
}

function sidesOf(coded: string) {
  try {
    const signs = atob(coded);
    const bytes = new Uint8Array(signs.length);
    for (let at = 0; at < signs.length; at++) bytes[at] = signs.charCodeAt(at);
    return pictureSides(bytes);
  } catch {
    return undefined;
  }
}

/** Browsers make room for a first frame that is larger than the picture. */
function ofGif(view: DataView) {
  const flags = view.getUint8(10);
  let at = 13 + (flags & 0x80 ? 3 * 2 ** ((flags & 7) + 1) : 0);
  while (view.getUint8(at) === 0x21) {
    at += 2;
    while (view.getUint8(at)) at += view.getUint8(at) + 1;
    at++;
  }
  if (view.getUint8(at) !== 0x2c) return undefined;
  const side = (screen: number, start: number, length: number): number =>
    Math.max(view.getUint16(screen, true), view.getUint16(at + start, true) + view.getUint16(at + length, true));
  return { w: side(6, 1, 5), h: side(8, 3, 7) };
}

function ofWebP(view: DataView) {
  const kind = view.getUint8(15);
  const short = (at: number): number => view.getUint16(at, true) & 0x3fff;
  if (kind === 0x20) return { w: short(26), h: short(28) };
  const bits = view.getUint32(21, true);
  if (kind === 0x4c) return { w: (bits & 0x3fff) + 1, h: ((bits >> 14) & 0x3fff) + 1 };
  const long = (at: number): number => (view.getUint32(at, true) & 0xffffff) + 1;
  return kind === 0x58 ? { w: long(24), h: long(27) } : undefined;
}

/** It may consist of several, each with its own. */
function ofAvif(view: DataView) {
  const ispe = 0x69737065;
  let sides: { w: number; h: number } | undefined;
  for (let at = 0; at < view.byteLength - 16; at++) {
    if (view.getUint32(at) !== ispe) continue;
    const [w, h] = [view.getUint32(at + 8), view.getUint32(at + 12)];
    if (!sides || w * h > sides.w * sides.h) sides = { w, h };
  }
  return sides;
}

/** One that stands on its head has a negative height. The oldest kind has short numbers. */
function ofBmp(view: DataView) {
  if (view.getUint32(14, true) === 12) return { w: view.getUint16(18, true), h: view.getUint16(20, true) };
  return { w: Math.abs(view.getInt32(18, true)), h: Math.abs(view.getInt32(22, true)) };
}

/** In the first frame, behind parts that all tell their length, and may be filled up. */
function ofJpeg(view: DataView) {
  let at = 2;
  while (view.getUint8(at) === 0xff) {
    const mark = view.getUint8(at + 1);
    if (mark < 0xc0 || (mark >= 0xd0 && mark <= 0xda)) return undefined;
    if (mark < 0xd0 && ![0xc4, 0xc8, 0xcc].includes(mark))
      return { w: view.getUint16(at + 7), h: view.getUint16(at + 5) };
    at += mark === 0xff ? 1 : 2 + view.getUint16(at + 2);
  }
  return undefined;
}
