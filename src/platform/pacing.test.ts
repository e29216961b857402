/*
 * Follows one film through successive requests, each beginning where the last answer ended, and
 * checks where each cut range starts and how long it is.
 */
import { expect, test } from 'vitest';
import { pacing } from './pacing.ts';

test('ranges of a file begin short after a seek, and grow while it is read on', () => {
  const pace = pacing();
  const K = 1024;
  const length = (path: string, range: string) => {
    const [, first, last] = /^bytes=(\d+)-(\d+)$/.exec(pace(path, range))!;
    return [Number(first), Number(last) - Number(first) + 1];
  };
  expect(length('film', 'bytes=0-')).toEqual([0, 32 * K]);
  // Goes on at the expected byte, so the length is four times the last: 32 K, 128 K, 512 K, then
  // 2048 K, where it stays.
  expect(length('film', `bytes=${32 * K}-`)).toEqual([32 * K, 128 * K]);
  // Another film beside it changes nothing.
  expect(length('other', 'bytes=0-')).toEqual([0, 32 * K]);
  expect(length('film', `bytes=${160 * K}-`)).toEqual([160 * K, 512 * K]);
  expect(length('film', `bytes=${672 * K}-`)).toEqual([672 * K, 2048 * K]);
  expect(length('film', `bytes=${2720 * K}-`)).toEqual([2720 * K, 2048 * K]);
  // Not the byte expected next, so it counts as a seek.
  expect(length('film', 'bytes=7000-')).toEqual([7000, 32 * K]);
  // Who says where it ends gets all of it.
  expect(length('film', 'bytes=100-99999')).toEqual([100, 99_900]);
  expect(length('film', 'bytes=0-99999999')).toEqual([0, 100_000_000]);
  // Without a first byte the pattern doesn't match, and the range passes unchanged.
  expect(pace('film', 'bytes=-500')).toBe('bytes=-500');
});
