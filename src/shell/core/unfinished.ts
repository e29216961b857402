// A file that is being written has a name of its own, beside the one whose place it takes in the end.

import { randomUUID } from 'node:crypto';
import { rename, rm } from 'node:fs/promises';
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

/** Saves a file where the user wants it: `write` gets the name to write it under, and it takes its place once it is whole. */
export async function saveWhole(target: string, write: (temporary: string) => Promise<unknown>): Promise<void> {
  const temporary = unfinishedName(target, 'download');
  try {
    await write(temporary);
    await rename(temporary, target);
  } catch (error) {
    throw fileFailure(error, 'save this file');
  } finally {
    await rm(temporary, { force: true }).catch(() => undefined);
  }
}
