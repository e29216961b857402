// Media that no save has yet. Somebody may delete such a file before one does, or write over it: temporary folders are
// cleared, pictures exported again. While it is open here, its bytes can still be read.

import { randomUUID } from 'node:crypto';
import { close, constants, open } from 'node:fs';
import { copyFile, rm, stat } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { type FileVersion, keyOf, versionOf } from '../../core/file-version.ts';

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

/** Where the disk can share the bytes, a copy takes neither time nor room. */
export async function holdFile(original: FileVersion): Promise<void> {
  const key = keyOf(original);
  if (held.size >= most || held.has(key)) return;
  const copy = join(folder, randomUUID());
  const isCopy = await copyFile(original.path, copy, constants.COPYFILE_EXCL | constants.COPYFILE_FICLONE_FORCE).then(
    () => true,
    () => false,
  );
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
