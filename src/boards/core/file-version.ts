// Tells whether a file is still the one it was. Other programs may replace it by the same file: that is no change.

import { type Stats, statSync } from 'node:fs';
import { stat } from 'node:fs/promises';

export const versionOf = (status: Stats): string => `${status.size}:${status.mtimeMs}`;

/** Undefined when there is no such file, or none that we may see. */
export const fileVersion = (path: string): Promise<string | undefined> => stat(path).then(versionOf, () => undefined);

/** The same at once, for threads that may wait. */
export function fileStatus(path: string): Stats | undefined {
  try {
    return statSync(path);
  } catch {
    return undefined;
  }
}
