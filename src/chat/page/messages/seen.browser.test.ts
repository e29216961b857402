/*
 * Drives the chat page in a browser, with the page's `core` object answering for the service, and
 * checks where a conversation opens and which messages are reported as read. New messages go into
 * `core` and are announced to the page, after which the tests poll what is shown and what was
 * reported. All tests share one page, and neither messages nor reads are cleared between them. The
 * last test therefore relies on the first having read everything from Ilse up to "six".
 */
import { beforeEach, expect, test } from 'vitest';
import { openChatPage } from '../../../../tests/chat-page.ts';

const page = await openChatPage();
/**
 * Each entry is a conversation's id and the number up to which it was read.
 */
const reads = () => page.evaluate(() => core.reads);
/**
 * The message is first stored in `core` and then announced, since the event itself carries no
 * text. The returned message gives tests its seq to compare with the reads.
 */
const say = (text: string, more = {}) =>
  page.evaluate(
    ([text, more]) => {
      const message = core.say('Ilse', text, more, 'Ilse');
      core.tell('onDirectEvent', { boardId: 'Ilse', type: 'messages' });
      return message;
    },
    [text, more] as const,
  );
/**
 * Thirteen lines each, so that five such messages don't fit into view together.
 */
const high = (name: string) => `${name}${'\nand so on'.repeat(12)}`;
/**
 * The name of the topmost message that reaches more than 10 pixels below the list's upper edge; a
 * thinner strip of an earlier one doesn't count.
 */
const shown = () =>
  page.evaluate(() => {
    const list = document.querySelector('.bc-list')!.getBoundingClientRect();
    const rows = [...document.querySelectorAll('.bc-text')];
    return rows.find((row) => row.getBoundingClientRect().bottom > list.top + 10)?.textContent.replace(/and so.*/, '');
  });
const open = () =>
  page.evaluate(() => chat.conversationWanted.tell(core.conversations.find(({ id }) => id === 'Ilse')!));

// People are met only once, so messages and read marks outlast each test; the inbox is told anew
// every time.
beforeEach(async () => {
  await page.evaluate(() => {
    if (!core.conversations.length) {
      core.meet(['Ilse']);
      core.meet(['Matteo']);
    }
    core.tell('onDirectInbox', { me: core.me, conversations: core.conversations, online: [] });
  });
});

test('a conversation opens at the first unread message, and only what stood in view is read', async () => {
  const seqs: number[] = [];
  for (const name of ['one', 'two', 'three', 'four', 'five']) seqs.push((await say(high(name))).seq);
  await open();
  await expect.poll(shown).toBe('one');
  await expect.poll(async () => (await reads()).length).toBeGreaterThan(0);
  // The fifth message is still below the view, so the last number reported must be smaller than
  // its own.
  expect((await reads()).at(-1)![1]).toBeLessThan(seqs[4]!);
  await page.mouse.move(200, 300);
  await page.mouse.wheel(0, 5000);
  await expect.poll(async () => (await reads()).at(-1)).toEqual(['Ilse', seqs[4]]);

  // Under the list of conversations nothing is seen.
  await page.getByRole('tab', { name: 'DMs' }).click();
  // With the list open, isWatched is false although the pointer moves. The wait gives a wrong read
  // time to show up; closing the list then lets "six" be read.
  const { seq } = await say('six');
  await page.getByText('six').waitFor();
  await page.mouse.move(210, 310);
  await page.waitForTimeout(200);
  expect((await reads()).at(-1)).toEqual(['Ilse', seqs[4]]);
  await page.getByRole('tab', { name: 'DMs' }).click();
  await expect.poll(async () => (await reads()).at(-1)).toEqual(['Ilse', seq]);
});

test('a conversation opens at an old question whose answer is unread, however many messages have come since', async () => {
  // The question is the user's own, so isNews passes over it: only its unreadReplies can make
  // firstUnread choose it. The 600 later messages put it far back.
  await page.evaluate(() => {
    core.say(core.me, 'Which glaze?', { unreadReplies: 1, replies: 1 }, 'Matteo');
    for (let at = 0; at < 600; at++) core.say(core.me, `${at}`, {}, 'Matteo');
    const conversations = core.conversations.map((each) => ({ ...each, unread: each.id === 'Matteo' ? 1 : 0 }));
    core.tell('onDirectInbox', { me: core.me, conversations, online: [] });
    chat.conversationWanted.tell(conversations.find(({ id }) => id === 'Matteo')!);
  });
  await expect.poll(shown).toBe('Which glaze?');
});

test('whoever comes back after hours goes on where he was', async () => {
  await open();
  const before = (await reads()).length;
  await page.clock.install();
  // An hour is well past the 60,000 milliseconds after which isWatched takes the user for gone. So
  // the three new messages come into the page without adding a read, until the pointer moves
  // again.
  await page.clock.fastForward(3_600_000);
  for (const name of ['seven', 'eight', 'nine']) await say(high(name));
  await page.clock.runFor(1000);
  await page.getByText('nine').waitFor();
  expect(await reads()).toHaveLength(before);
  await page.mouse.move(220, 300);
  await page.clock.runFor(1000);
  await expect.poll(shown).toBe('seven');
});
