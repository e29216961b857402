// Tells whether a file is still the one it was.

import { type Stats, statSync } from 'node:fs';

export const versionOf = (status: Pick<Stats, 'size' | 'mtimeMs'>): string => `${status.size}:${status.mtimeMs}`;

/** A file as it was at some moment; without a version, whatever lies there. */
export type FileVersion = { readonly path: string; readonly version?: string | undefined };

/** A name for it, since another version may have come to the same path. */
export const keyOf = ({ path, version = '' }: FileVersion): string => `${version} ${path}`;

/** Undefined when there is no such file, or none that we may see. For threads that may wait. */
export function fileStatus(path: string): Stats | undefined {
  try {
    return statSync(path);
  } catch {
    return undefined;
  }
}
