// How large a board may grow for whoever keeps it for others.

import { compare, type Shared } from '../model/changes.ts';
import { collections } from '../model/scene.ts';
import { ARCHIVE_LIMITS } from './archive.ts';

/** Signs of JSON. Each computer keeps a copy of its own in a file, which holds no more. */
const mostBoard = ARCHIVE_LIMITS.metadata;

/** Whatever doesn't make it larger is welcome. `more` is room that is kept for one of those who work on it. */
export const isTooLarge = (size: number, before: number, more = 0): boolean => size > mostBoard + more && size > before;

/** By how many signs the board's JSON has grown. */
export function growth(before: Shared, after: Shared): number {
  const sizeOf = (record: unknown) => (record ? JSON.stringify(record).length : 0);
  let signs = 0;
  for (const collection of collections) {
    if (before[collection] === after[collection]) continue;
    const { changed, removed } = compare(before[collection], after[collection]);
    for (const [was, is] of changed) signs += sizeOf(is) - sizeOf(was);
    for (const record of removed) signs -= sizeOf(record);
  }
  return signs;
}
