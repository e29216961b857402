/*
 * Plays both sides of a second start in one process, over a real port and a temporary profile.
 * With no door file there, the first question gives false at once.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { hearStarts, isOpenAlready } from './open-already.ts';

test('another start finds the application, and takes no other program for it that has its port by now', async () => {
  const profile = mkdtempSync(join(tmpdir(), 'quillfen-'));
  onTestFinished(() => rmSync(profile, { recursive: true }));
  expect(await isOpenAlready(profile)).toBe(false);
  // Two answers of "ending" make the caller ask again after 100 ms each; the third is "shown".
  const shows = [false, false, true];
  await hearStarts(profile, () => shows.shift()!);
  expect(await isOpenAlready(profile)).toBe(true);
  expect(shows).toEqual([]);

  // Whatever this server does, it says neither "shown" nor "ending", so the knock fails.
  const other = createServer().listen(0, '127.0.0.1');
  onTestFinished(() => void other.close());
  await new Promise((resolve) => other.once('listening', resolve));
  const file = join(profile, 'instance.json');
  const { port } = other.address() as AddressInfo;
  writeFileSync(file, JSON.stringify({ ...JSON.parse(readFileSync(file, 'utf8')), port }));
  expect(await isOpenAlready(profile)).toBe(false);
});
