// Media that no save has yet. Somebody may delete such a file before one does, or write over it: temporary folders are
// cleared, pictures exported again. While it is open here, its bytes can still be read.

import { randomUUID } from 'node:crypto';
import { close, constants, open } from 'node:fs';
import { copyFile, rm, stat } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { type FileVersion, keyOf, versionOf } from '../../core/file-version.ts';
import { succeeds } from '../../model/succeeds.ts';

/** Every process may open so many files, and needs some for other work. */
const most = 1000;

/** The file itself, or a copy that nobody else knows. */
export type HeldFile = { readonly file: number; readonly isCopy: boolean };

const held = new Map<string, HeldFile>();

/** Open files by their keys, for every thread of this process. */
export const heldFiles = (): ReadonlyMap<string, HeldFile> => held;

let folder = tmpdir();
/** On the disk of the user's own files, if possible. */
export const copyInto = (place: string): void => void (folder = place);

/**
 * A file that is written over in its place, as many programs do, is lost but for a copy. Where the disk can share the
 * bytes, that takes neither time nor room; else so many files of so many bytes get one until the next save.
 */
const [mostCopies, largestCopy] = [20, 2 ** 26];

export async function holdFile(original: FileVersion): Promise<void> {
  const key = keyOf(original);
  if (held.size >= most || held.has(key)) return;
  const copy = join(folder, randomUUID());
  const copies = [...held.values()].filter((each) => each.isCopy).length;
  const isCheap = copies < mostCopies && Number.parseInt(original.version ?? '', 10) <= largestCopy;
  const way = isCheap ? constants.COPYFILE_FICLONE : constants.COPYFILE_FICLONE_FORCE;
  const isCopy = await succeeds(copyFile(original.path, copy, constants.COPYFILE_EXCL | way));
  const file = await promisify(open)(isCopy ? copy : original.path, 'r').catch(() => undefined);
  // What is open stays until it is closed.
  await rm(copy, { force: true }).catch(() => {});
  if (file === undefined) return;
  const status = await stat(original.path).catch(() => undefined);
  if (held.has(key) || !status || versionOf(status) !== original.version) return close(file, () => {});
  held.set(key, { file, isCopy });
}

export function releaseFiles(keys: Iterable<string>): void {
  for (const key of keys) {
    const known = held.get(key);
    if (known && held.delete(key)) close(known.file, () => {});
  }
}
