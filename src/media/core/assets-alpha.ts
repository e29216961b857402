// Whether a PNG file can be transparent, told from its header and chunk list without decoding a pixel.

import { type FileHandle, open } from 'node:fs/promises';

const signature = Buffer.from([137, 80, 78, 71, 13, 10, 26, 10]);

/** False too for a file that can't be read or isn't a PNG. */
export async function pngHasAlpha(path: string): Promise<boolean> {
  let file: FileHandle | undefined;
  try {
    file = await open(path);
    const header = await bytes(file, 0, 33);
    const isPng = header.subarray(0, 8).equals(signature) && header.readUInt32BE(8) === 13;
    if (!isPng || header.toString('latin1', 12, 16) !== 'IHDR') return false;
    const colourType = header[25];
    if (colourType === 4 || colourType === 6) return true;
    if (colourType !== 0 && colourType !== 2 && colourType !== 3) return false;
    return await hasTransparency(file, (await file.stat()).size);
  } catch {
    return false;
  } finally {
    await file?.close().catch(() => undefined);
  }
}

/** Looks for a "tRNS" chunk, which stands before the pixels if there is one. */
async function hasTransparency(file: FileHandle, size: number): Promise<boolean> {
  let at = 33;
  for (let chunk = 0; chunk < 256 && at + 12 <= size; chunk++) {
    const head = await bytes(file, at, 8);
    const length = head.readUInt32BE(0);
    const type = head.toString('latin1', 4);
    if (length > 0x7fffffff || at + 12 + length > size) return false;
    if (type === 'tRNS') return length > 0;
    if (type === 'IDAT' || type === 'IEND') return false;
    at += 12 + length;
  }
  return false;
}

async function bytes(file: FileHandle, at: number, length: number): Promise<Buffer> {
  const { buffer, bytesRead } = await file.read(Buffer.alloc(length), 0, length, at);
  if (bytesRead < length) throw new Error('The file is too short.');
  return buffer;
}
