// Users delete files that they have put on a board, and export over them. The last save still has what was there, and a
// copy from it takes the original's place.

import { randomUUID } from 'node:crypto';
import { mkdirSync, statSync } from 'node:fs';
import { basename, join } from 'node:path';
import { isOn } from '../../core/drives.ts';
import { type FileVersion, fileStatus, keyOf, versionOf } from '../../core/file-version.ts';
import { type EarlierSaves, stillThere, withFile } from './archive-versions.ts';
import { copyBytes } from './copy-bytes.ts';

/** Answers the copy, or nothing when the medium is nowhere any more. */
export async function rescue(
  original: FileVersion,
  earlier: EarlierSaves,
  cacheDir: string,
): Promise<FileVersion | undefined> {
  const medium = stillThere(original, earlier);
  if (!medium) return undefined;
  const folder = join(cacheDir, randomUUID());
  mkdirSync(folder, { recursive: true });
  const path = join(folder, basename(original.path));
  const { source, at, size } = medium;
  const copy = (target: number) => withFile(source, (file) => copyBytes({ file, at }, { file: target, at: 0 }, size));
  await withFile(path, copy, 'wx');
  return { path, version: versionOf(statSync(path)) };
}

/**
 * The next saves won't have what has been taken off the board. An undo may want it back, so what is nowhere else is
 * copied. Answers the copies by the keys of their originals.
 */
export async function rescueRemoved(
  needed: ReadonlySet<string>,
  known: Iterable<FileVersion>,
  earlier: EarlierSaves,
  cacheDir: string,
): Promise<Map<string, FileVersion>> {
  const copies = new Map<string, FileVersion>();
  const saved = new Set(earlier.archives.flatMap(({ media }) => media.map(keyOf)));
  for (const [key, original] of new Map([...known].map((each) => [keyOf(each), each]))) {
    if (!saved.has(key) || needed.has(key) || isOn(earlier.lost, original.path)) continue;
    const status = fileStatus(original.path);
    if (status && versionOf(status) === original.version) continue;
    const copy = await rescue(original, earlier, cacheDir);
    if (copy) copies.set(key, copy);
  }
  return copies;
}
