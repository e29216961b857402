// How large a board may grow for whoever keeps it for others: all of it stands in memory.

import { getHeapStatistics } from 'node:v8';
import { compare, type Shared } from '../model/changes.ts';
import { collections } from '../model/scene.ts';
import { largestBody } from './request.ts';

/** Signs of JSON. A board as large as this is still read, changed and written at one go. */
export const mostBoard = Math.max(largestBody, getHeapStatistics().heap_size_limit / 32);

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
