// Copies between large files with little memory. Like everything about archives it runs in a thread of its own and
// may keep that waiting: for a thousand small pictures this takes a quarter of the time.

import { fdatasync, readSync, writeSync } from 'node:fs';
import { promisify } from 'node:util';
import { crc32 } from 'node:zlib';

/** A place in an open file. */
export type Place = { file: number; at: number };

const share = 256 * 1024;
const flushAfter = 64 * 1024 * 1024;

/** Answers the CRC-32 of what it copied. */
export async function copyBytes(from: Place, to: Place, size: number): Promise<number> {
  // The disk starts on the first bytes at once, so that little is left to wait for at the end. Never two such waits
  // together: they share their few threads with the core, which serves media from the same disk.
  let flushing: Promise<void> | undefined;
  let crc = 0;
  let done = 0;
  for (const part of readBytes(from, size)) {
    crc = crc32(part, crc);
    writeBytes(part, { file: to.file, at: to.at + done });
    done += part.length;
    if (done % flushAfter >= part.length) continue;
    await flushing;
    flushing = promisify(fdatasync)(to.file);
    flushing.catch(() => undefined);
  }
  await flushing;
  if (done < size) throw new Error('A media file changed while it was copied. Try again.');
  return crc;
}

/** The bytes part by part, fewer when the file ends early. Each part is gone when the next is asked for. */
export function* readBytes({ file, at }: Place, size: number): Generator<Buffer> {
  const buffer = Buffer.allocUnsafe(Math.min(share, size));
  for (let done = 0; done < size; ) {
    const length = readSync(file, buffer, 0, Math.min(share, size - done), at + done);
    if (!length) return;
    yield buffer.subarray(0, length);
    done += length;
  }
}

export function writeBytes(bytes: Uint8Array, { file, at }: Place): void {
  for (let done = 0; done < bytes.length; ) done += writeSync(file, bytes, done, bytes.length - done, at + done);
}
