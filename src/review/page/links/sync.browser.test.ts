import { beforeEach, expect, test } from 'vitest';
import { openBoard } from '../../../../tests/board.ts';
import { prepare } from '../../../../tests/page.ts';
import { item } from '../../../../tests/small-scene.ts';
import type { OperationResult, Thread } from '../../links/threads.ts';
import type { PublishedReview } from '../../published.ts';

declare const boardScene: typeof import('../../../canvas/page/board/scene.ts');
declare const boardEdits: typeof import('../../../canvas/page/board/edits.ts');
declare const boardHistory: typeof import('../../../canvas/page/board/history.ts');
declare const sync: typeof import('./sync.ts');

/** The links of the account, as the core would answer, and what the page has asked of it. */
declare const links: {
  reviews: PublishedReview[];
  threads: Thread[];
  results: OperationResult[];
  /**
   * Each entry is the action, followed by the link's id where there is one, such as "send-threads
   * open".
   */
  asked: string[];
  /**
   * Milliseconds by which the page's clock runs ahead. It only grows, so time never goes backwards
   * between tests.
   */
  ahead: number;
};

const board = await openBoard({ sync: '../src/review/page/links/sync.ts' });
const { page } = board;
await prepare(page, () => {
  // Every action but the list gets both comments and results: asking for threads reads the first,
  // sending them reads both.
  const answer = async (action: string, { id }: { id?: string } = {}) => {
    links.asked.push(id ? `${action} ${id}` : action);
    const value = action === 'list' ? links.reviews : { comments: links.threads, results: links.results };
    // A copy, as a real answer would be, so that nothing the page does to it changes `links`.
    return { ok: true, value: structuredClone(value) };
  };
  const stand = new Proxy((globalThis as unknown as { board: object }).board, {
    get: (target, name) => (name === 'reviewShare' ? answer : Reflect.get(target, name)),
  });
  Object.assign(globalThis, { board: stand, links: { reviews: [], threads: [], results: [], asked: [], ahead: 0 } });
  // Bound, because `performance.now` fails when it is called without its object.
  const now = performance.now.bind(performance);
  performance.now = () => now() + links.ahead;
});

const thread = (id: string, fields: Partial<Thread> = {}): Thread => ({
  ...{ id, client_id: null, source_id: 'film', author: 'Odile', text: id, time: 1, end_time: null, created_at: 100 },
  ...{
    resolved: false,
    shared: 1,
    origin: 'guest',
    version: 5,
    deleted: false,
    strokes: '[]',
    styles: '[]',
    replies: [],
  },
  ...fields,
});
/**
 * The expiry is in seconds, so 1e12 lies far ahead and a link ends here only by its status.
 */
const link = (id: string, fields: Partial<PublishedReview> = {}): PublishedReview => ({
  ...{ id, title: id, status: 'published', created_at: 1, expires_at: 1e12, sourceIds: ['film'], version: 5 },
  ...{ url: null, groupIds: [] },
  ...fields,
});

/** Syncs as if the page had rested since the last time. */
const run = async (reviews: PublishedReview[], threads: Thread[]): Promise<string[]> =>
  page.evaluate(
    async ([reviews, threads]) => {
      for (;;) {
        // A minute is more than the 8.8 seconds after which the sync asks for the list again, so
        // each turn is due to ask.
        Object.assign(links, { reviews, threads, asked: [], ahead: links.ahead + 60_000 });
        await sync.syncReviewFeedback();
        // The page's own turn may have come first.
        if (links.asked.length) return links.asked;
        // A sync that finds another one running, or the page not idle, returns without asking
        // anything.
        await new Promise((rest) => setTimeout(rest, 20));
      }
    },
    [reviews, threads] as const,
  );
const comments = async () => (await board.scene()).items[0]!.videoComments ?? [];

beforeEach(async () => {
  await board.show({ items: [item('film', { type: 'video' })] });
});

test('with twenty links and nothing new, only their list is asked for, and the board rests', async () => {
  const reviews = Array.from({ length: 20 }, (_, at) => link(`link${at}`, at % 2 ? { status: 'expired' } : {}));
  const threads = [thread('a')];
  // One request for the list and one for the threads of each of the twenty links, as the ended
  // ones are also heard once.
  expect(await run(reviews, threads)).toHaveLength(21);
  const revision = await page.evaluate(() => boardEdits.revision);
  // Now the open links are skipped because the board stands as it was told to them, and the ended
  // ones because their version is known.
  for (const _ of [1, 2, 3]) expect(await run(reviews, threads)).toEqual(['list']);
  expect(await page.evaluate(() => boardEdits.revision)).toBe(revision);
});

test('nobody takes back what guests have said by an undo of something else', async () => {
  // Gives the undo something of the user's own to take back, made before the guest's comment
  // arrives.
  await page.evaluate(() => boardEdits.edit(() => (boardScene.scene.items[0]!.x = 50)));
  await run([link('open')], [thread('a')]);
  expect(await comments()).toMatchObject([{ id: 'review-a' }]);
  await page.evaluate(() => boardHistory.undo());
  expect((await board.scene()).items[0]!.x).toBe(0);
  expect(await comments()).toMatchObject([{ id: 'review-a' }]);
});

test('a change that a link refuses keeps no guest from being heard', async () => {
  await page.evaluate(() => {
    links.results = [{ clientId: 'mine', error: 'This file has as many comments as it can hold.' }];
    // Written here and unknown to the link, so the sync has something to send and be refused.
    const mine = { id: 'mine', author: 'Mara', text: 'Softer', start: 0, end: null, created: 1, resolved: false };
    boardEdits.edit(() => (boardScene.scene.items[0]!.videoComments = [mine]));
  });
  expect(await run([link('open')], [thread('a')])).toContain('send-threads open');
  expect(await comments()).toMatchObject([{ id: 'mine' }, { id: 'review-a' }]);
  // `links` outlives the test, and the refusal would reach the next one.
  await page.evaluate(() => (links.results = []));
});

test('what is done on the board after a link has ended stays there, and is sent nowhere', async () => {
  const ended = link('ended', { status: 'expired' });
  await run([ended], [thread('a'), thread('b')]);
  await page.evaluate(() =>
    boardEdits.edit(() => {
      const [film] = boardScene.scene.items;
      // Deletes the second comment and resolves the first, two changes that an open link would be
      // told of.
      film!.videoComments = film!.videoComments!.slice(0, 1).map((comment) => ({ ...comment, resolved: true }));
    }),
  );
  expect(await run([ended], [thread('a'), thread('b')])).toEqual(['list']);
  // As after a restart.
  await board.show(await board.scene());
  // What was heard is forgotten when a board loads, so that version 5 is known must come from what
  // was kept with the board.
  expect(await run([ended], [thread('a'), thread('b')])).toEqual(['list']);
  expect(await comments()).toMatchObject([{ id: 'review-a', resolved: true }]);
});

test('an import brings back what was deleted here since, and can be taken back', async () => {
  const ended = link('ended', { status: 'expired' });
  // No item on the board is called "elsewhere", so the second thread is counted as missing.
  const threads = [thread('a'), thread('b', { source_id: 'elsewhere' })];
  await run([ended], threads);
  await page.evaluate(() => boardEdits.edit(() => (boardScene.scene.items[0]!.videoComments = [])));
  expect(await page.evaluate((review) => sync.importFeedback(review), ended)).toEqual({ added: 1, missing: 1 });
  expect(await comments()).toMatchObject([{ id: 'review-a' }]);
  // The link has ended, so the import was an ordinary edit. From an open link it would have been
  // taken in outside the undo history.
  await page.evaluate(() => boardHistory.undo());
  expect(await comments()).toEqual([]);
});
