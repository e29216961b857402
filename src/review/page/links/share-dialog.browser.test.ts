import { beforeEach, expect, test } from 'vitest';
import { openBoard } from '../../../../tests/board.ts';
import { serveMedia } from '../../../../tests/media.ts';
import { prepare } from '../../../../tests/page.ts';
import { group, item } from '../../../../tests/small-scene.ts';
import type { PublishedReview, PublishProgress } from '../../published.ts';

/**
 * These names exist only in the page. Use them inside functions that run there, such as those
 * given to page.evaluate; in the test's own process they are undefined.
 */
declare const boardScene: typeof import('../../../canvas/page/board/scene.ts');
declare const boardSelection: typeof import('../../../canvas/page/board/selection.ts');
declare const sharing: typeof import('./share-dialog.ts');
/** What the core was asked to publish, and the way to answer. */
declare const core: {
  /**
   * Oldest first and never emptied between tests, so the last entry is the one that counts.
   */
  asked: {
    items: { id: string; groupId: string | null }[];
    folders: object[];
    groupIds: string[];
    requestId: string;
  }[];
  /**
   * Replaced at each publish, so it settles only the latest request.
   */
  answer(result: object): void;
  progress(news: PublishProgress): void;
};

const board = await openBoard({
  sharing: '../src/review/page/links/share-dialog.ts',
  boardSelection: '../src/canvas/page/board/selection.ts',
});
const { page } = board;
await prepare(page, () => {
  // Everything but publishing and its progress still goes to the page's real board.
  const stand = new Proxy((globalThis as unknown as { board: object }).board, {
    get(target, name) {
      if (name === 'onReviewShareProgress')
        return (hear: typeof core.progress) => Object.assign(core, { progress: hear });
      if (name !== 'reviewShare') return Reflect.get(target, name);
      // Listing and reach are answered at once. Any other action is taken for a publish: recorded,
      // then left pending until core.answer is called.
      return async (action: string, data: (typeof core.asked)[number]) => {
        if (action === 'list') return { ok: true, value: [] };
        if (action === 'reach') return { ok: true, value: { isOnlyHere: true, isOwner: true } };
        core.asked.push(data);
        return new Promise((answer) => Object.assign(core, { answer }));
      };
    },
  });
  Object.assign(globalThis, { board: stand, core: { asked: [] } });
  // Once more, so that it hears of this core's progress.
  sharing.installShareDialog();
});

/** Opens the dialog for items and groups, and presses its button. */
async function publish(items: string[], groups: string[] = []): Promise<void> {
  // The function runs in the page and sees no variables of the test, so the ids are handed over as
  // an argument.
  await page.evaluate(
    ([items, groups]) => {
      boardSelection.setSelection(items, groups);
      sharing.openShareReview();
    },
    [items, groups] as const,
  );
  // Returns after the click, with the publish still open.
  await page.click('#share-review-publish');
}
/**
 * Resolves once the core has answered, which may be before the dialog shows it. Tests therefore
 * wait for the text or poll.
 */
const answer = (result: object): Promise<void> => page.evaluate((result) => core.answer(result), result);
const asked = () => page.evaluate(() => core.asked.at(-1)!);
const label = () => page.locator('#share-review-label').textContent();
const isOpen = () => page.locator('#share-review-dialog').evaluate((dialog) => (dialog as HTMLDialogElement).open);

// outer holds inner, and inner holds deep. Item a is in inner, b in deep, and c in no group.
beforeEach(() =>
  board.show({
    groups: [
      group('outer'),
      group('inner', { parentId: 'outer', name: 'Stills' }),
      group('deep', { parentId: 'inner' }),
    ],
    items: [item('a', { groupId: 'inner' }), item('b', { groupId: 'deep' }), item('c')],
  }),
);

test('a selected group becomes a folder with those in it, and nothing of what is around it', async () => {
  await publish([], ['inner']);
  // Extra fields are ignored, but array lengths must match: exactly two items and two folders.
  // inner gets a null parent because outer is not sent, and groupIds names only the selected
  // group, not deep.
  expect(await asked()).toMatchObject({
    items: [
      { id: 'a', groupId: 'inner' },
      { id: 'b', groupId: 'deep' },
    ],
    folders: [
      { id: 'inner', name: 'Stills', parentId: null },
      { id: 'deep', parentId: 'inner' },
    ],
    groupIds: ['inner'],
  });
  expect(await page.inputValue('#share-review-title')).toBe('Stills');
  // A failure leaves the dialog open with its message, so it has to be cancelled before the next
  // publish.
  await answer({ ok: false, error: 'The disk of the online service is full.' });
  await page.getByText('The disk of the online service is full.').waitFor();
  await page.click('#share-review-cancel');

  // Picked as a single item, a loses its group although it lies in inner.
  await publish(['a', 'c']);
  expect(await asked()).toMatchObject({ items: [{ groupId: null }, { groupId: null }], folders: [], groupIds: [] });
  await answer({ ok: false, error: 'No.' });
  await page.click('#share-review-cancel');
});

test('nothing closes the dialog while it publishes, and only its own progress counts', async () => {
  await publish(['c']);
  expect(await label()).toBe('Preparing files…');
  // One press would prove too little: Chromium can let a repeated Escape close a modal dialog even
  // when the first was prevented.
  for (const _ of [1, 2, 3]) await page.keyboard.press('Escape');
  await page.mouse.click(5, 5);
  expect(await isOpen()).toBe(true);
  const { requestId } = await asked();
  // Fields in news override the defaults, which stand for 1 of 4 MB.
  const tell = (news: Partial<PublishProgress>) =>
    page.evaluate((news) => core.progress(news), {
      ...({ requestId, phase: 'uploading', loaded: 1024 ** 2, total: 4 * 1024 ** 2 } as const),
      ...news,
    });
  await tell({});
  // Were this foreign request counted, the label would fall back to 0.0 MB.
  await tell({ requestId: 'an earlier one', loaded: 0 });
  expect(await label()).toBe('Uploading 1.0 MB / 4.0 MB');
  const link = 'http://127.0.0.1:43190/review/x';
  await page.getByText('Only this computer will be able to open the link.').waitFor();
  const review: Partial<PublishedReview> = { id: 'x', title: 'c', url: link, sourceIds: ['c'], groupIds: [] };
  // expires_at is in seconds, so 1e11 lies thousands of years ahead and the link has not run out.
  await answer({ ok: true, value: { ...review, status: 'published', expires_at: 1e11 } });
  await expect.poll(label).toBe('Published · 100%');
  expect(await page.inputValue('#share-review-link')).toBe(link);
  await page.getByText('Only this computer can open this link.').waitFor();
  expect(await page.getAttribute('#share-review-status', 'class')).toBe('');
  // The dialog is done: its title publishes nothing more.
  await page.press('#share-review-title', 'Enter');
  // A second publish would have added a request with an id of its own.
  expect((await asked()).requestId).toBe(requestId);
  await page.keyboard.press('Escape');
  expect(await isOpen()).toBe(false);
});

test('whoever publishes a film that guests would only hear is told before', async () => {
  await serveMedia(page);
  await page.evaluate(() => {
    const name = 'no-picture.mp4';
    // The item finds its file through this entry, so it is set before the item is shown. The names
    // differ on purpose: the warning must carry the item's, Take 4.mov.
    boardScene.assets.set(name, { id: name, name, type: 'video', url: `pelmedia://asset/${name}` });
  });
  await board.show({ items: [item('v', { type: 'video', name: 'Take 4.mov', assetId: 'no-picture.mp4' })] });
  // Opened without publish(), since the warning has to appear before the button is pressed.
  await page.evaluate(() => {
    boardSelection.setSelection(['v']);
    sharing.openShareReview();
  });
  await page.getByText(/Guests will hear .*Take 4\.mov.*, but not see it/).waitFor();
  await page.click('#share-review-cancel');
});
