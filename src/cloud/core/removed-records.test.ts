/*
 * Fills a new folder with archives of given sizes, lets `dropOld` go over it, and expects the last
 * names to be left, as those that sort last count as the newest.
 */
import { mkdtempSync, readdirSync, rmSync, truncateSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { dropOld } from './removed-records.ts';

const megabyte = 2 ** 20;
/**
 * In megabytes, oldest first. From the newest, 200 and 300 make 500, which is within 512; the next
 * 300 would make 800, so two stay.
 */
const cases = [
  ['five of a few bytes', [1, 1, 1, 1, 1, 1], 5],
  ['fewer when they are large', [300, 300, 200], 2],
  ['the newest, however large', [1, 1, 600], 1],
] as const;
for (const [what, sizes, left] of cases)
  test(`of the boards from before others deleted something it keeps ${what}`, async () => {
    const folder = mkdtempSync(join(tmpdir(), 'quillfen-'));
    const names = sizes.map((size, at) => {
      const path = join(folder, `${at}.pelliton`);
      writeFileSync(path, '');
      // Gives the empty file its full length without writing any content.
      truncateSync(path, size * megabyte);
      return `${at}.pelliton`;
    });
    await dropOld(folder);
    expect(readdirSync(folder)).toEqual(names.slice(-left));
    rmSync(folder, { recursive: true });
  });
