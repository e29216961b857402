/*
 * Checks the workspace's rules without a page: which stored text is accepted, how editing keeps a
 * task valid, and how dates become weeks and bars. Each test starts from a new workspace, so the
 * changes of one don't reach the next.
 */
import { expect, test } from 'vitest';
import { barOf, editTask, newWorkspace, readWorkspace, visibleTasks, weeksOf } from './sample.ts';

test('what was kept comes back without its search; anything unsound gives a fresh workspace', () => {
  const kept = { ...newWorkspace(), view: 'board' as const, search: 'cut' };
  expect(readWorkspace(JSON.stringify(kept))).toMatchObject({ view: 'board', search: '' });
  const stranger = structuredClone(kept);
  stranger.tasks[0]!.owner = 'Somebody';
  // In turn: nothing stored, broken JSON, JSON without an object, an owner who isn't among the
  // people, and another version.
  for (const text of [null, '{', 'null', JSON.stringify(stranger), JSON.stringify({ ...kept, version: 2 })])
    expect(readWorkspace(text)).toEqual(newWorkspace());
});

test('dates stay in order, and a title is never empty', () => {
  const task = newWorkspace().tasks[0]!;
  // The task runs from 1 to 3 October, so the earlier due date pulls the start back with it.
  editTask(task, 'due', '2026-09-20');
  expect(task).toMatchObject({ start: '2026-09-20', due: '2026-09-20' });
  editTask(task, 'start', '2026-10-05');
  // This isn't a date, so the edit is ignored and the 5th stays.
  editTask(task, 'due', 'soon');
  editTask(task, 'title', '  ');
  expect(task).toMatchObject({ start: '2026-10-05', due: '2026-10-05', title: 'Untitled task' });
});

test('the calendar begins on Mondays, and a bar stays in its month', () => {
  // October 2026 begins on a Thursday: 3 days before it and its 31 make 34, rounded up to 35.
  // February 2027 begins on a Monday and fills exactly four weeks.
  expect([weeksOf('2026-10')[0], weeksOf('2026-10').length, weeksOf('2027-02').length]).toEqual(['2026-09-28', 35, 28]);
  const task = { ...newWorkspace().tasks[0]!, start: '2026-09-28', due: '2026-10-02' };
  expect([barOf(task, '2026-10'), barOf(task, '2026-11')]).toEqual([{ from: 1, to: 2 }, undefined]);
  // The search ignores case, and both filters must fit.
  expect(visibleTasks({ ...newWorkspace(), search: 'CUT', owner: 'Jon' }).map(({ title }) => title)).toEqual([
    'Rough cut',
  ]);
});
