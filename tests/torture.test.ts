// What is left of a board when something dies or a disk fails. `npm run torture` does it a hundred times.

import { afterAll, expect, test } from 'vitest';
import { until } from './app.ts';
import { breakDisk, clearTorture, kill, lastEdit, startRun, torture } from './torture.ts';

afterAll(clearTorture);

test('whatever dies, what was saved is there', async () => {
  expect(await torture(3)).toEqual([]);
});

test('a full disk or a folder that can not be written loses nothing, and saving goes on when it is over', async () => {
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
    run.failure = '';
    const { saved } = run;
    await until(() => run.saved > saved + 1);
    expect(run.failure).toBe('');
  }
  breakDisk('ENOSPC');
  await until(() => run.failure);
  await kill(run, 'core');
  // The autosave before the failure, and those after it in the recovery copy.
  expect(await lastEdit()).toBeGreaterThan(run.saved);
});
