// The folder from which this process runs. Parts of it are read long after the start, so a newer build leaves it there
// as long as this says that somebody needs it (scripts/build.mjs).

import { writeFileSync } from 'node:fs';
import { dirname, join, resolve } from 'node:path';
import { fileURLToPath } from 'node:url';

export const ownBuild = resolve(dirname(fileURLToPath(import.meta.url)), '..');

export function keepOwnBuild(): void {
  try {
    writeFileSync(join(ownBuild, `${process.pid}.runs`), '');
  } catch {
    // It belongs to somebody else, such as whoever installed it.
  }
}
