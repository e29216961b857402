// Comments in review, written with real keys and presses.

import { expect, test } from 'vitest';
import { openBoard } from '../../../tests/board.ts';
import { drawing, item } from '../../../tests/small-scene.ts';
import type { ReviewComment } from '../../model/scene.ts';

/**
 * The functions given to `evaluate` run inside the page, not beside the test. These lines only
 * give types to the names that such functions use there.
 */
declare const boardScene: typeof import('../../canvas/page/board/scene.ts');
declare const boardEdits: typeof import('../../canvas/page/board/edits.ts');
declare const boardHistory: typeof import('../../canvas/page/board/history.ts');
declare const review: typeof import('./review.ts');

const board = await openBoard({ review: '../src/review/page/review.ts' });

/**
 * The text repeats the id, so that a card can be found by it. `fields` come last and win over the
 * defaults.
 */
const comment = (id: string, fields: Partial<ReviewComment> = {}): ReviewComment => ({
  ...{ id, author: 'Ana', text: `Text ${id}`, start: 0, created: 0, resolved: false, replies: [] },
  ...fields,
});

/**
 * Item `a` carries the comments and is the one in review. Item `b` stays bare, for tests that need
 * another item to go to.
 */
async function open(reviewComments: ReviewComment[] = [], fields = {}): Promise<void> {
  await board.show({ items: [item('a', { x: 300, y: 200, w: 400, h: 300, reviewComments, ...fields }), item('b')] });
  await board.page.evaluate(() => review.openReview(boardScene.scene.items[0]!));
  await board.frame();
}

const comments = async () => (await board.scene()).items[0]!.reviewComments!;
const cards = () => board.page.locator('.review-comment');
const toast = () => board.page.textContent('#toast');

/** What others do to the board. */
const others = (change: string) =>
  board.page.evaluate((source) => {
    // A function can't be handed into the page as an argument, so the change travels as source
    // text and is built again with `scene` as its one parameter. It can use nothing else from the
    // test.
    const { scene } = boardScene;
    boardEdits.takeIn(() => new Function('scene', source)(scene));
  }, change);

test('what was begun is there again when the review or the board is opened anew, and only on its own item', async () => {
  const noted = [comment('x')];
  await open(noted);
  const openAgain = async (at: number) => {
    // Any place but 0 stays on the same board: the review closes, and the other item opens. 0
    // shows the whole board anew. A draft has to outlive both.
    if (at) await board.page.evaluate(() => review.closeReview());
    else await open(noted);
    await board.page.evaluate((at) => review.openReview(boardScene.scene.items[at]!), at);
  };
  const written = async () => [
    await board.page.inputValue('#review-text'),
    await board.page.isChecked('#review-shared'),
  ];
  await board.page.click('#review-text');
  await board.page.keyboard.type('Half a');
  await board.page.setChecked('#review-shared', false);
  await cards().getByText('Reply').click();
  await board.page.keyboard.type('I th');
  // Item `b` has no draft, so the composer falls back on an empty field and a ticked box.
  await openAgain(1);
  expect(await written()).toEqual(['', true]);
  await openAgain(0);
  expect(await written()).toEqual(['Half a', false]);
  // Nobody has pressed Reply since the board was shown anew: the box is open by itself, with its
  // words.
  expect(await cards().getByRole('textbox').inputValue()).toBe('I th');
  await cards().getByText('Post reply').click();
  // Posting empties the field, and a blank field takes the draft out of the storage. Opening the
  // item again finds the defaults.
  await board.page.press('#review-text', 'Enter');
  await openAgain(0);
  expect(await written()).toEqual(['', true]);
});

test('who writes about a picture goes on writing when others delete it, and his words bring it back', async () => {
  await open();
  // The drawing hangs on `a` by its `parent`, so the picture is not whole again without it.
  await others(`scene.annotations.push(${JSON.stringify(drawing('d', { parent: 'a' }))})`);
  await board.page.click('#review-text');
  await board.page.keyboard.type('Not ');
  await others('scene.items.shift(); scene.annotations.shift()');
  await board.frame();
  await board.page.getByText('a was removed from the board. What you post brings it back.').waitFor();
  await board.page.keyboard.type('yet');
  await board.page.keyboard.press('Enter');
  const { items, annotations } = await board.scene();
  // The picture was taken from the front and returns at the end, hence `b` before `a`. Its drawing
  // returns with the old id and parent.
  expect(items.map(({ id }) => id)).toEqual(['b', 'a']);
  expect(items[1]).toMatchObject({ reviewComments: [{ text: 'Not yet' }] });
  expect(annotations).toMatchObject([{ id: 'd', parent: 'a' }]);
  expect(await board.page.textContent('#review-name')).toBe('a');
  expect(board.faults).toEqual([]);
});

test('the words of a comment can be copied, and the picture once it is pressed', async () => {
  await open([comment('x')], { assetId: 'a' });
  const copied = () =>
    board.page.evaluate(
      () =>
        new Promise((done) => {
          // On `window` and added last, this hears the event after the page's own bubbling
          // listeners. If one of them has prevented the default, the page copied something itself.
          // Otherwise the browser copies the selection.
          addEventListener('copy', (event) => done(event.defaultPrevented ? 'picture' : getSelection()!.toString()), {
            once: true,
          });
          document.execCommand('copy');
        }),
    );
  // Five pixels from the corner lies the first word, and a double click selects just that word:
  // `Text` out of `Text x`.
  await cards()
    .getByText('Text x')
    .dblclick({ position: { x: 5, y: 5 } });
  expect(await copied()).toBe('Text');
  await board.click('a');
  expect(await copied()).toBe('picture');
});

test('what is written is posted, answered, resolved and deleted, each as one undo step', async () => {
  await open();
  await board.page.fill('#review-author', 'Ana');
  await board.page.click('#review-text');
  await board.page.keyboard.type('Warmer');
  // Shift+Enter breaks the line and Enter alone posts, so both lines belong to one comment.
  await board.page.keyboard.press('Shift+Enter');
  await board.page.keyboard.type('please');
  await board.page.keyboard.press('Enter');
  expect(await comments()).toEqual([
    comment(expect.any(String), {
      ...{ text: 'Warmer\nplease', end: null, shared: true, reviewOrigin: 'app', created: expect.any(Number) },
    }),
  ]);
  await cards().getByText('Reply').click();
  await board.page.keyboard.type('Done');
  await cards().getByText('Post reply').click();
  expect((await comments())[0]!.replies).toMatchObject([{ author: 'Ana', text: 'Done' }]);
  await cards().getByText('Make internal').click();
  await cards().getByText('Resolve').click();
  expect((await comments())[0]).toMatchObject({ shared: false, resolved: true });
  await board.frame();
  // The comment is still there but filtered out, which is told apart from an item without
  // comments.
  expect(await board.page.textContent('#review-empty')).toBe('No unresolved comments.');
  await board.page.click('#review-show-resolved');
  await board.frame();
  await cards().getByTitle('Delete comment').click();
  expect(await comments()).toEqual([]);
  // Five steps were taken: post, reply, make internal, resolve, delete. The first undo brings the
  // comment back, the fourth takes its reply away and the fifth the comment itself. Had any step
  // taken two undos, something would be left here.
  for (let step = 0; step < 5; step++) await board.page.evaluate(() => boardHistory.undo());
  expect(await comments()).toEqual([]);
  // The button above had switched this filter on. The tests share one page, so it is switched
  // back.
  await board.page.click('#review-resolved');
  expect(board.faults).toEqual([]);
});

test('a half-typed reply stays, with its caret, whatever else changes', async () => {
  await open([comment('x'), comment('y', { created: 1 })]);
  await cards().nth(1).getByText('Reply').click();
  await board.page.keyboard.type('I thnk');
  for (let step = 0; step < 2; step++) await board.page.keyboard.press('ArrowLeft');
  await board.page.evaluate(() =>
    boardEdits.edit(() => {
      const [first] = boardScene.scene.items;
      const [x, y] = first!.reviewComments!;
      // Both kinds of disturbance at once: the first card leaves the feed, so the other moves up,
      // and the text of the card being written in changes.
      first!.reviewComments = [
        { ...x!, resolved: true },
        { ...y!, text: 'Changed by another member' },
      ];
    }),
  );
  await board.frame();
  await board.page.keyboard.type('i');
  expect(await cards().getByRole('textbox').inputValue()).toBe('I think');
  expect(await cards().textContent()).toContain('Changed by another member');
});

test('among ten thousand comments only those in view are in the page, and the chosen one is', async () => {
  // One less than the limit, so that exactly one more fits. The lengths vary from card to card:
  // `c1` repeats its words 7 times, `c5` 35 times and `c6` twice, as 42 leaves 2. No height can be
  // told from another.
  const many = Array.from({ length: 9999 }, (_, at) =>
    comment(`c${at}`, { created: at, text: `Text c${at} ${'and more '.repeat((at * 7) % 40)}` }),
  );
  await open(many);
  expect(await cards().count()).toBeLessThan(30);
  await board.page.evaluate(() => {
    review.selectReviewComment('c7000');
    // A busy page finds the heights of the cards late.
    for (const end = performance.now() + 600; performance.now() < end; );
  });
  const chosen = cards().filter({ hasText: 'Text c7000 ' });
  /** The cards above it find their heights meanwhile. */
  const isInView = async () => {
    // Both boxes are asked for together, as the feed may still be moving. The pixel to spare
    // allows for rounding.
    const [card, feed] = await Promise.all([chosen.boundingBox(), board.page.locator('#review-feed').boundingBox()]);
    return card!.y >= feed!.y - 1 && card!.y + card!.height <= feed!.y + feed!.height + 1;
  };
  await chosen.waitFor();
  await expect.poll(isInView).toBe(true);

  const post = async (text: string): Promise<void> => {
    await board.page.click('#review-text');
    await board.page.keyboard.type(text);
    await board.page.keyboard.press('Enter');
  };
  // 9,999 and this one make 10,000. The next is refused before anything is edited, so the number
  // stays.
  await post('The last that fits');
  await expect.poll(() => cards().filter({ hasText: 'The last that fits' }).count()).toBe(1);
  await post('One too many');
  expect(await toast()).toBe('Too many review notes.');
  expect((await comments()).length).toBe(10_000);
  // The refusal is itself among the faults, so it is left out before the rest is compared.
  expect(board.faults.filter((fault) => !fault.includes('Too many review notes.'))).toEqual([]);
});

test('nobody writes where nobody may', async () => {
  await open([comment('x')], { locked: true });
  expect(await cards().getByText('Reply').isVisible()).toBe(false);
  expect(await board.page.isDisabled('#review-add')).toBe(true);
  // The field still takes words although the button is disabled. Enter posts without the button,
  // so the lock has to be checked on that way too.
  await board.page.click('#review-text');
  await board.page.keyboard.type('No');
  await board.page.keyboard.press('Enter');
  expect(await toast()).toBe('Unlock this video before adding comments.');
});

test('a card in which somebody writes stays, whatever the others do with its comment', async () => {
  await open([comment('1'), comment('2')]);
  // This one goes through `edit` and replaces the list by what the change returns. The change is
  // sent as source text.
  const others = (change: (list: ReviewComment[]) => ReviewComment[]) =>
    board.page.evaluate((source) => {
      const item = boardScene.scene.items[0]!;
      boardEdits.edit(
        () => (item.reviewComments = new Function('list', `return (${source})(list)`)(item.reviewComments)),
      );
    }, change.toString());
  // As source, the changes can't see `id`, so each has its own id written into it. The first
  // comment is resolved, which filters it out, and the second is deleted altogether.
  for (const [id, change] of [
    ['1', (list: ReviewComment[]) => list.map((each) => (each.id === '1' ? { ...each, resolved: true } : each))],
    ['2', (list: ReviewComment[]) => list.filter((each) => each.id !== '2')],
  ] as const) {
    const card = board.page.locator('.review-comment', { hasText: `Text ${id}` });
    // Without `exact`, this would match `Post reply` as well.
    await card.getByText('Reply', { exact: true }).click();
    await board.page.keyboard.type('Not ');
    await others(change);
    await board.frame();
    await board.page.keyboard.type('yet');
    await card.getByText('Post reply').click();
    // The second comment was gone from the item: finding it here means that the reply brought it
    // back.
    await expect
      .poll(async () => (await comments()).find((each) => each.id === id))
      .toMatchObject({
        replies: [{ text: 'Not yet' }],
      });
  }
  expect(board.faults).toEqual([]);
});
