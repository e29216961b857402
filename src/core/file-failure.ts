// Turns what the file system says into a sentence that the user can act on.

import { rm, writeFile } from 'node:fs/promises';
import { sentence } from '../bridge/bridge.ts';

const reasons: Readonly<Record<string, string>> = {
  ENOSPC: 'The disk is full. Free some space and try again.',
  EDQUOT: 'The disk is full. Free some space and try again.',
  EFBIG: 'This disk does not take files of that size. Choose another place.',
  EACCES: 'Check the permissions of the file and its folder, or choose another place.',
  EPERM: 'Check the permissions of the file and its folder, or choose another place.',
  EBUSY: 'Another program is using the file. Close it there and try again.',
  EROFS: 'This folder is read-only. Choose another place.',
  ENOENT: 'This file or its folder is no longer there. Choose another place.',
  ENAMETOOLONG: 'The name is too long. Choose a shorter one.',
  ENOTDIR: 'This file or its folder is no longer there. Choose another place.',
  EIO: 'The disk could not be read or written. Check that it is connected and try again.',
  ETIMEDOUT: 'Its drive does not answer. Check that it is connected, or choose another place.',
  ENODEV: 'The disk could not be read or written. Check that it is connected and try again.',
};

/** `doing` completes "Could not …". Failures that already speak to the user pass unchanged. */
export function fileFailure(error: unknown, doing: string): Error {
  const code = (error as NodeJS.ErrnoException | undefined)?.code;
  if (!code || !(error instanceof Error)) return error instanceof Error ? error : new Error(`Could not ${doing}.`);
  return Object.assign(new Error(`Could not ${doing}. ${reasons[code] ?? ''}`.trim(), { cause: error }), { code });
}

export const isFull = (error: unknown): boolean =>
  ['ENOSPC', 'EDQUOT'].includes((error as NodeJS.ErrnoException | undefined)?.code ?? '');

/** What the user reads of any failure. What the system says of a file names its path, and helps nobody. */
export function spoken(error: unknown, doing = 'do this'): string {
  if (isOffline(error)) return 'The connection failed. Check it and try again.';
  return sentence(error instanceof Error && 'syscall' in error ? fileFailure(error, doing) : error);
}

/** Nobody has answered, or not to the end. The client only says "fetch failed" or "terminated". */
const isOffline = (error: unknown): boolean =>
  error instanceof TypeError && !!(error.cause as NodeJS.ErrnoException | undefined)?.code;

/** Writes a new file as a whole, or leaves none. */
export async function writeNewFile(path: string, bytes: Uint8Array, doing: string): Promise<void> {
  try {
    await writeFile(path, bytes, { flag: 'wx' });
  } catch (error) {
    await rm(path, { force: true }).catch(() => {});
    throw fileFailure(error, doing);
  }
}
