// What is left of a board when something dies or a disk fails. `npm run torture` does it a hundred times.

import { join } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import { debuggingPort } from '../src/platform/rehearsal.ts';
import { until } from './app.ts';
import { attach } from './attach.ts';
import { breakDisk, clearTorture, kill, lastNote, noteIn, startRun, torture } from './torture.ts';

// All runs in this file share one folder and one board file, so they are removed only after the
// last test.
afterAll(clearTorture);

test('whatever dies, what was saved is there', { timeout: 120_000 }, async () => {
  // Four rounds take each default victim once, as `round % 4` gives core, browser, worker and
  // line. A failure shows the lines of the lost rounds.
  expect(await torture(4)).toEqual([]);
});

test('a full disk or a folder that can not be written loses nothing, and saving goes on when it is over', {
  timeout: 120_000,
}, async () => {
  const run = await startRun();
  const cases = [
    ['ENOSPC', 'boards', 'Could not save this scene. The disk is full. Free some space and try again.'],
    ['EROFS', 'boards', 'Could not save this scene. This folder is read-only. Choose another place.'],
    ['ENOSPC', 'profile', 'Could not save this scene. The disk is full. Free some space and try again.'],
  ] as const;
  for (const [code, where, sentence] of cases) {
    breakDisk(code, where);
    await until(() => run.failure === sentence);
    breakDisk('');
    // Cleared after the disk is healed; otherwise the wait after the last `breakDisk` would end at
    // once on an old message.
    run.failure = '';
    // A copy of the number, because `run.saved` goes on changing: if it is 12 here, only a save
    // with note 13 or later ends the wait.
    const { saved } = run;
    await until(() => run.saved > saved);
  }
  breakDisk('ENOSPC');
  await until(() => run.failure);
  await kill(run, 'core');
  // What can't go into the board's file still goes into the recovery copy.
  expect(await lastNote()).toBeGreaterThan(run.saved);
});

test('a page that crashes gives its board back, or begins with an empty one that is never saved over it', {
  timeout: 120_000,
}, async () => {
  const run = await startRun();
  const { app } = run;
  await until(() => run.saved);
  const devtools = await app.page.context().newCDPSession(app.page);
  // Not awaited, since a page that dies can't be relied on to reply.
  devtools.send('Page.crash').catch(() => {});
  await app.answerBox('Start empty');
  const before = await noteIn();
  const { saved } = run;
  const port = await debuggingPort(join(app.profile, 'browser'));
  const page = await attach(port);
  await page.run(() => document.getElementById('paste')?.click());
  await until(() => run.saved > saved);
  // A newer note has been saved by now, yet the board's own file must still end with the same note
  // as before.
  expect(await noteIn()).toBe(before);
  page.send('Page.crash').catch(() => {});
  await app.answerBox('Restore board');
  const next = await attach(port);
  await expect.poll(() => next.run(() => document.title)).toMatch('Recovered board');
});
