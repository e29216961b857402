// Writes what arrives from elsewhere straight to the disk, however large it is.

import { createWriteStream } from 'node:fs';
import { open, rm } from 'node:fs/promises';
import { pipeline } from 'node:stream/promises';

/** In bytes: so much may wait for the disk, which then takes it at once. */
const ahead = 4 * 1024 * 1024;

/**
 * Answers how many bytes have come. `watch` hears of them after each part: what it throws ends the work. Of a file that
 * isn't whole nothing stays.
 */
export async function saveBody(
  path: string,
  body: AsyncIterable<Uint8Array>,
  watch: (loaded: number) => void,
  signal?: AbortSignal,
): Promise<number> {
  let loaded = 0;
  async function* counted(): AsyncGenerator<Uint8Array> {
    for await (const part of body) {
      loaded += part.length;
      watch(loaded);
      yield part;
    }
  }
  try {
    await pipeline(counted, createWriteStream(path, { flags: 'wx', highWaterMark: ahead }), {
      ...(signal && { signal }),
    });
    return loaded;
  } catch (error) {
    await rm(path, { force: true });
    throw error;
  }
}

/** The first bytes of a file, by which it can be told what it is. */
export async function beginningOf(path: string, length: number): Promise<Buffer> {
  const file = await open(path);
  try {
    const { buffer, bytesRead } = await file.read(Buffer.alloc(length), 0, length, 0);
    return buffer.subarray(0, bytesRead);
  } finally {
    await file.close();
  }
}

/** Passes a report on at once, and then no more than one in so many milliseconds. */
export function seldom<Report>(pause: number, tell: (report: Report) => void): (report: Report) => void {
  let last = -Infinity;
  return (report) => {
    if (performance.now() - last < pause) return;
    last = performance.now();
    tell(report);
  };
}
