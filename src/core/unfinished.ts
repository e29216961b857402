// A file that is being written has a name of its own, beside the one whose place it takes in the end.

import { randomUUID } from 'node:crypto';
import { constants } from 'node:fs';
import { access, chmod, realpath, rename, stat } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { startInBytes } from '../model/start-of.ts';
import { discard, onDrivesOf } from './drives.ts';
import { fileFailure } from './file-failure.ts';

/** File systems take names of 255 bytes; what is added to them here has 46 at most. */
const room = 200;

export function unfinishedName(file: string, ending = 'tmp'): string {
  return `${join(dirname(file), unfinishedStem(file))}.${randomUUID()}.${ending}`;
}

/** What the names of all unfinished versions of a file begin with. */
export const unfinishedStem = (file: string): string => startInBytes(basename(file), room);

/** Fails for a write-protected file: replacing it needs no permission, so somebody has to ask. */
export function requireWritable(mode: number): void {
  if (!(mode & 0o222)) throw Object.assign(new Error('Write-protected.'), { code: 'EACCES' });
}

/**
 * Saves a file where the user wants it: `write` gets the name to write it under, and it takes its place once it is whole.
 * It gets the mode of the one that was there; behind a link, that one is replaced.
 */
export async function saveWhole(target: string, write: (temporary: string) => Promise<unknown>): Promise<void> {
  // Step by step: when the drive answers again after the user was told, nothing more may happen.
  const reach = <T>(work: () => Promise<T>): Promise<T> => onDrivesOf([target], work);
  let temporary: string | undefined;
  try {
    const place = await reach(() => realpath(target).catch(() => target));
    const replaced = await reach(() => stat(place).catch(() => undefined));
    if (replaced) {
      requireWritable(replaced.mode);
      await reach(() => access(place, constants.W_OK));
    }
    const unfinished = unfinishedName(place, 'download');
    temporary = unfinished;
    await reach(() => write(unfinished));
    // Some file systems know no modes.
    if (replaced) await reach(() => chmod(unfinished, replaced.mode).catch(() => {}));
    await reach(() => rename(unfinished, place));
  } catch (error) {
    throw fileFailure(error, 'save this file');
  } finally {
    if (temporary) await discard(temporary);
  }
}
