/*
 * Runs three overlapping requests for a browser folder against a temporary profile on the real
 * disk.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { expect, onTestFinished, test } from 'vitest';
import { browserFolder } from './browser.ts';

test('a start waits for the browser folder of a run that is ending, and shares with one that goes on', async () => {
  const profile = mkdtempSync(join(tmpdir(), 'quillfen-'));
  onTestFinished(() => rmSync(profile, { recursive: true }));
  const first = await browserFolder(profile);
  const next = browserFolder(profile);
  // `next` has already found the lock taken, and still waits: 200 ms are well within its three
  // seconds.
  await wait(200);
  first.leave();
  const second = await next;
  expect(second.folder).toBe(first.folder);
  // `second` still holds the first folder, so this call waits its time out before taking another.
  const third = await browserFolder(profile);
  expect(third.folder).not.toBe(first.folder);
  second.leave();
  third.leave();
});
