/*
 * Checks in a real browser what a fake store could not show: that drafts survive a reload, that
 * scopes stay apart and that a failed write is rolled back. The callbacks run inside the page,
 * where `storage` is, and hand back plain lists. The tests share one page and its database, so
 * they use different accounts or boards.
 */
import { expect, test } from 'vitest';
import { openPage } from '../../../../tests/page.ts';

declare const storage: typeof import('./draft-storage.ts');
const page = await openPage(import.meta.url, { storage: './draft-storage.ts' });

test('drafts outlive the page, each account and board with its own', async () => {
  await page.evaluate(async () => {
    // `b1` begins `b10`, so a range that went by the beginning of a text would mix these two.
    const [mine, theirs] = [storage.draftStorage('ana', 'b1'), storage.draftStorage('ana', 'b10')];
    await mine.write(
      new Map([
        ['drafts', 'one'],
        ['version 1', 'two'],
      ]),
    );
    await theirs.write(new Map([['drafts', 'other']]));
    await mine.write(
      new Map([
        ['drafts', 'three'],
        ['version 1', null],
      ]),
    );
  });
  await page.reload();
  const kept = await page.evaluate(async () => [...(await storage.draftStorage('ana', 'b1').read())]);
  expect(kept).toEqual([['drafts', 'three']]);
});

test('what an earlier version has left is there until the first write', async () => {
  const seen = await page.evaluate(async () => {
    localStorage.setItem('local-table-draft:b2', '{"version":2}');
    const drafts = storage.draftStorage('local-user', 'b2');
    const before = [...(await drafts.read())];
    // Clearing `earlier` is what makes `write` remove the old `localStorage` text, once the
    // transaction is complete.
    await drafts.write(
      new Map([
        ['earlier', null],
        ['drafts', 'one'],
      ]),
    );
    return [before, [...(await drafts.read())], localStorage.getItem('local-table-draft:b2')];
  });
  expect(seen).toEqual([[['earlier', '{"version":2}']], [['drafts', 'one']], null]);
});

test('a write that fails leaves everything as it was', async () => {
  const kept = await page.evaluate(async () => {
    const drafts = storage.draftStorage('ben', 'b1');
    await drafts.write(new Map([['drafts', 'one']]));
    // biome-ignore lint/suspicious/noExplicitAny: what can't be stored stands for a failing disk.
    const wrong = new Map<string, any>([
      ['drafts', 'two'],
      ['version 1', () => {}],
    ]);
    // `two` is already put when the function can't be cloned; aborting the transaction brings
    // `one` back.
    const failure = await drafts.write(wrong).catch((error: Error) => error.name);
    return [failure, ...(await drafts.read())];
  });
  expect(kept).toEqual(['DataCloneError', ['drafts', 'one']]);
});
