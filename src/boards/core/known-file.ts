// Tells what other programs have done to a board's file.

import { closeSync, openSync, readSync } from 'node:fs';
import { crc32 } from 'node:zlib';
import { fileStatus, versionOf } from '../../core/file-version.ts';

/** A board's file as it was when it was last read or written here. */
export type KnownFile = {
  version: string;
  size: number;
  /** A checksum of its last bytes, where an archive has the checksums of all that is in it. */
  end: number;
};

export function knownFile(path: string): KnownFile | undefined {
  const status = fileStatus(path);
  return status && { version: versionOf(status), size: status.size, end: checksumOfEnd(path, status.size) };
}

/** What others have done to the file since. Copying it back or touching it is no change. */
export function fateOf(path: string, known: KnownFile | undefined): 'moved or deleted' | 'changed' | undefined {
  const status = fileStatus(path);
  if (!status) return 'moved or deleted';
  if (versionOf(status) === known?.version) return undefined;
  return status.size === known?.size && checksumOfEnd(path, status.size) === known.end ? undefined : 'changed';
}

/** Equal to nothing when the file can't be read. */
function checksumOfEnd(path: string, size: number): number {
  const end = Buffer.alloc(Math.min(size, 64 * 1024));
  try {
    const file = openSync(path, 'r');
    try {
      return crc32(end.subarray(0, readSync(file, end, 0, end.length, size - end.length)));
    } finally {
      closeSync(file);
    }
  } catch {
    return Number.NaN;
  }
}
