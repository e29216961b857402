// Tells whether a file is still the one it was. Other programs may replace it by the same file: that is no change.

import type { Stats } from 'node:fs';
import { stat } from 'node:fs/promises';

export const versionOf = (status: Stats): string => `${status.size}:${status.mtimeMs}`;

/** Undefined when there is no such file. */
export const fileVersion = (path: string): Promise<string | undefined> => stat(path).then(versionOf, () => undefined);
