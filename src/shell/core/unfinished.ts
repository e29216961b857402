// A file that is being written has a name of its own, beside the one whose place it takes in the end.

import { randomUUID } from 'node:crypto';
import { constants } from 'node:fs';
import { access, chmod, realpath, rename, rm, stat } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { fileFailure } from './file-failure.ts';

/** File systems take names of 255 bytes; what is added to them here has 46 at most. */
const room = 200;

export function unfinishedName(file: string, ending = 'tmp'): string {
  return `${join(dirname(file), unfinishedStem(file))}.${randomUUID()}.${ending}`;
}

/** What the names of all unfinished versions of a file begin with. */
export function unfinishedStem(file: string): string {
  const signs = [...basename(file)];
  while (Buffer.byteLength(signs.join('')) > room) signs.pop();
  return signs.join('');
}

/** Fails for a write-protected file: replacing it needs no permission, so somebody has to ask. */
export function requireWritable(mode: number): void {
  if (!(mode & 0o222)) throw Object.assign(new Error('Write-protected.'), { code: 'EACCES' });
}

/**
 * Saves a file where the user wants it: `write` gets the name to write it under, and it takes its place once it is whole.
 * It gets the mode of the one that was there; behind a link, that one is replaced.
 */
export async function saveWhole(target: string, write: (temporary: string) => Promise<unknown>): Promise<void> {
  const place = await realpath(target).catch(() => target);
  const temporary = unfinishedName(place, 'download');
  try {
    const replaced = await stat(place).catch(() => undefined);
    if (replaced) {
      requireWritable(replaced.mode);
      await access(place, constants.W_OK);
    }
    await write(temporary);
    // Some file systems know no modes.
    if (replaced) await chmod(temporary, replaced.mode).catch(() => {});
    await rename(temporary, place);
  } catch (error) {
    throw fileFailure(error, 'save this file');
  } finally {
    await rm(temporary, { force: true }).catch(() => undefined);
  }
}
