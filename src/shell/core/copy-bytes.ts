// Copies stretches of large files: little memory, the next part read while the last one is written.

import type { FileHandle } from 'node:fs/promises';
import { crc32 } from 'node:zlib';

/** `at` is where the bytes begin. */
export type Place = { file: FileHandle; at: number };

const share = 2 * 1024 * 1024;
const flushAfter = 32 * share;

/**
 * Answers the CRC-32 of what it copied. With `flush` the disk starts on the bytes at once, so that little is
 * left to wait for at the end.
 */
export async function copyBytes(from: Place, to: Place, size: number, flush = false): Promise<number> {
  const buffers = [0, 1].map(() => Buffer.allocUnsafe(Math.min(share, size)));
  const read = async (done: number) => {
    buffers.reverse();
    const { bytesRead } = await from.file.read(buffers[0]!, 0, Math.min(share, size - done), from.at + done);
    if (!bytesRead && done < size) throw new Error('A media file changed while it was copied. Try again.');
    return buffers[0]!.subarray(0, bytesRead);
  };
  let crc = 0;
  let flushing: Promise<void> | undefined;
  let part = await read(0);
  for (let done = 0, flushed = 0; done < size; ) {
    const writing = writeBytes(to.file, part, to.at + done);
    done += part.length;
    const reading = read(done);
    crc = crc32(part, crc);
    [part] = await Promise.all([reading, writing]);
    if (flush && done - flushed >= flushAfter) {
      await flushing;
      flushing = to.file.datasync();
      flushing.catch(() => undefined);
      flushed = done;
    }
  }
  await flushing;
  return crc;
}

export async function writeBytes(file: FileHandle, bytes: Uint8Array, at: number): Promise<void> {
  for (let done = 0; done < bytes.length; ) {
    const { bytesWritten } = await file.write(bytes, done, bytes.length - done, at + done);
    done += bytesWritten;
  }
}
