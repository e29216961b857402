/*
 * Checks that words typed after using the chat reach its input or nothing, but not the board.
 * `astray` collects the keys that come to the document outside a field while no dialog or popover
 * is open. The walk gets that list through `watched`, and the second test looks at the input
 * itself.
 */
import { expect, test } from 'vitest';
import { openChatPage } from '../../../../tests/chat-page.ts';
import { prepare, startAnew } from '../../../../tests/page.ts';
import { walk } from '../../../../tests/walk.ts';

const page = await openChatPage();
declare const astray: string[];

// What comes to the document, the board behind the chat would take for its own.
await prepare(page, () => {
  Object.assign(globalThis, { astray: [] });
  // The panel stops its own keydown events from bubbling, so a key pressed with the focus inside
  // it doesn't arrive here.
  document.addEventListener('keydown', ({ key, target }) => {
    const isTaken = document.querySelector('dialog[open], :popover-open');
    if (!isTaken && !(target as Element).matches('input, textarea, [contenteditable]')) astray.push(key);
  });
  core.meet(['Ilse']);
  core.meet(['Ilse', 'Matteo'], 'Glaze');
  core.tell('onDirectInbox', { me: core.me, conversations: core.conversations });
});

test.each([1, 2, 3, 4])(
  'after any press in the chat the next word is written there or nowhere (%i of 4)',
  { timeout: 300_000 },
  async (at) => {
    const faults = await walk({
      ...{
        page,
        within: '#board-chat, dialog, [popover]',
        leaveOut: /^(Pop out|Close chat|Play|Pause|Skin|People|Nature|Food|Travel|Symbols|Flags|Faces)/,
      },
      part: [at, 4],
      hover: '.bc-message:last-child',
      without: '.emoji-row > :nth-child(n + 2), .emoji-row ~ .emoji-row *',
      async reset() {
        await startAnew(page);
        await page.evaluate(async () => {
          core.say('Ilse', 'Thinner rim?');
          core.say('Noor', 'Tuesday');
          // The board comes before the panel: without a conversation, `openPanel` would only say
          // that local scenes have no team chat.
          panel.setChatBoard({ id: core.boardPlace.id, name: 'Salt & Clay' });
          panel.openPanel();
          await loaded.refresh();
        });
      },
      watched: () => page.evaluate(() => astray.join('')),
    });
    expect(faults).toEqual([]);
  },
);

test('who opens a mention from a list of them answers in the chat', async () => {
  await startAnew(page);
  await page.evaluate(() => {
    const { id } = core.say('Ilse', 'Thinner rim?');
    panel.setChatBoard({ id: core.boardPlace.id, name: 'Salt & Clay' });
    const dialog = document.body.appendChild(document.createElement('dialog'));
    dialog.showModal();
    // The mention is told while the modal dialog still has the focus. Closing a dialog gives the
    // focus back to whatever had it before, and the chat must have the keyboard even so.
    core.tell('onNotificationOpened', { kind: 'mention', board_id: core.boardPlace.id, message_id: id });
    dialog.close();
  });
  await page.locator('.bc-text').waitFor();
  await page.keyboard.type('Tuesday');
  await expect.poll(() => page.locator('.bc-rich-input').innerText()).toBe('Tuesday');
});
