// Users delete files that they have put on a board. The last save still has them, and a copy from there takes the
// original's place.

import { randomUUID } from 'node:crypto';
import { closeSync, mkdirSync, openSync } from 'node:fs';
import { basename, join } from 'node:path';
import { isOn } from '../../core/drives.ts';
import { type EarlierSaves, reading, stillThere } from './archive-versions.ts';
import { copyBytes } from './copy-bytes.ts';
import { fileStatus } from './file-version.ts';

/** Answers the path of the copy, or nothing when the file is nowhere any more. */
export async function rescue(original: string, earlier: EarlierSaves, cacheDir: string): Promise<string | undefined> {
  const medium = stillThere(original, earlier);
  if (!medium) return undefined;
  const folder = join(cacheDir, randomUUID());
  mkdirSync(folder, { recursive: true });
  const copy = join(folder, basename(original));
  const target = openSync(copy, 'wx');
  try {
    const { source, at, size } = medium;
    await reading(source, (file) => copyBytes({ file, at }, { file: target, at: 0 }, size));
  } finally {
    closeSync(target);
  }
  return copy;
}

/**
 * The next saves won't have what has been taken off the board. An undo may want it back, so what is nowhere else is
 * copied. Answers the copies by the paths of their originals.
 */
export async function rescueRemoved(
  needed: ReadonlySet<string>,
  known: Iterable<string>,
  earlier: EarlierSaves,
  cacheDir: string,
): Promise<Map<string, string>> {
  const copies = new Map<string, string>();
  const saved = new Set(earlier.archives.flatMap(({ media }) => media.map(({ original }) => original)));
  for (const original of new Set(known)) {
    if (!saved.has(original) || needed.has(original) || isOn(earlier.lost, original) || fileStatus(original)) continue;
    const copy = await rescue(original, earlier, cacheDir);
    if (copy) copies.set(original, copy);
  }
  return copies;
}
