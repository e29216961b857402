// Where this computer keeps what belongs to team boards. Each account has folders of its own, so that nobody finds the
// boards of whoever was signed in before.

import { createHash } from 'node:crypto';
import { stat } from 'node:fs/promises';
import { join } from 'node:path';

/** The account's part of a folder; without an account the folder itself, which is where older versions kept all. */
export const accountFolder = (folder: string, account: string | undefined): string =>
  account ? join(folder, 'live-cache', createHash('sha256').update(account).digest('hex')) : folder;

/** Is this a whole file of exactly so many bytes? */
export const hasSize = (path: string, size: number): Promise<boolean> =>
  stat(path).then(
    (status) => status.isFile() && status.size === size,
    () => false,
  );

export function requireBoardId(id: unknown): asserts id is string {
  if (typeof id !== 'string' || !/^[\w-]{36}$/.test(id)) throw new Error('Invalid board.');
}
