// Users delete files that they have put on a board. The last save still has them, and a copy from there takes the
// original's place.

import { randomUUID } from 'node:crypto';
import { closeSync, mkdirSync, openSync } from 'node:fs';
import { basename, join } from 'node:path';
import { type EarlierSaves, stillSaved } from './archive-versions.ts';
import { copyBytes } from './copy-bytes.ts';

/** Answers the path of the copy, or nothing when no save has the file. */
export async function rescue(original: string, earlier: EarlierSaves, cacheDir: string): Promise<string | undefined> {
  const saved = stillSaved(original, earlier);
  if (!saved) return undefined;
  const { source, at, size } = saved;
  const folder = join(cacheDir, randomUUID());
  mkdirSync(folder, { recursive: true });
  const copy = join(folder, basename(original));
  const files = [openSync(source, 'r'), openSync(copy, 'wx')] as const;
  try {
    await copyBytes({ file: files[0], at }, { file: files[1], at: 0 }, size);
  } finally {
    for (const file of files) closeSync(file);
  }
  return copy;
}
