// Tells what other programs have done to a board's file.

import { closeSync, openSync, readSync } from 'node:fs';
import { crc32 } from 'node:zlib';
import { fileStatus, versionOf } from '../../core/file-version.ts';
import { wholeArchive } from './archive-file.ts';
import { type Revisions, revisionsAt } from './revisions.ts';

/**
 * A board's file as it was when it was last read or written here. What a save that was cut off has left behind the last
 * version is no part of it.
 */
export type KnownFile = {
  version: string;
  size: number;
  /** A checksum of its directory, which has the checksums of all that is in it, or of the last bytes. */
  end: number;
  /** What it has of its board. */
  has: Revisions;
};

export function knownFile(path: string): KnownFile | undefined {
  const status = fileStatus(path);
  return status && { version: versionOf(status), ...endOf(path) };
}

/** What others have done to the file since. Copying it back or touching it is no change. */
export function fateOf(path: string, known: KnownFile | undefined): 'moved or deleted' | 'changed' | undefined {
  const status = fileStatus(path);
  if (!status) return 'moved or deleted';
  if (versionOf(status) === known?.version) return undefined;
  const { size, end } = endOf(path);
  return size === known?.size && end === known.end ? undefined : 'changed';
}

/** Equal to nothing when the file can't be read. */
function endOf(path: string): Omit<KnownFile, 'version'> {
  try {
    const file = openSync(path, 'r');
    try {
      const { size, directory } = wholeArchive(file);
      const bytes = Buffer.alloc(Math.min(size - directory, 64 * 1024));
      const end = crc32(bytes.subarray(0, readSync(file, bytes, 0, bytes.length, size - bytes.length)));
      return { size, end, has: revisionsAt(bytes, `${size}x${end}`) };
    } finally {
      closeSync(file);
    }
  } catch {
    return { size: Number.NaN, end: Number.NaN, has: {} };
  }
}
