// Films of any size, for measurements.

import { readFileSync } from 'node:fs';
import { open, rm } from 'node:fs/promises';
import { join } from 'node:path';

/** A real film with room left in it: random bytes, which no disk can shrink. */
export async function writeFilm(path: string, size: number): Promise<void> {
  const clip = readFileSync(new URL('./tests/media/red-then-blue.mp4', `file://${process.cwd()}/`));
  const free = Buffer.alloc(8);
  free.writeUInt32BE(size - clip.length);
  free.write('free', 4);
  const block = Buffer.alloc(2 ** 24);
  for (let at = 0; at < block.length; at += 65_536) crypto.getRandomValues(block.subarray(at, at + 65_536));
  const file = await open(path, 'w');
  await file.write(Buffer.concat([clip, free]));
  for (let left = size - clip.length - 8; left > 0; left -= block.length)
    await file.write(block, 0, Math.min(left, block.length));
  await file.sync();
  await file.close();
}

/**
 * Before each work with a gigabyte that is compared with others: else the first to write would get the memory that is free,
 * and the next would wait for the disk.
 */
export async function fillMemory(folder: string): Promise<void> {
  const filling = join(folder, 'filling');
  await writeFilm(filling, 1.4e9);
  await rm(filling);
}
