/*
 * Follows words typed between the choice of a board and its opening. `choose` puts the chat on
 * `comingBoard`, and `show` then brings the real board, or none. The tests share one page, so each
 * begins with the panel closed and opened anew on the kiln.
 */
import { beforeEach, expect, test } from 'vitest';
import { openChatPage } from '../../../../tests/chat-page.ts';

const page = await openChatPage();
const input = page.locator('.bc-rich-input');
const [kiln, glaze] = [
  { id: 'kiln', name: 'Kiln' },
  { id: 'glaze', name: 'Glaze' },
];
const show = (board: { id: string; name: string } | undefined) =>
  page.evaluate((next) => panel.setChatBoard(next), board);
const choose = () => page.evaluate(() => panel.setChatBoard(chat.comingBoard));
const sent = () => page.evaluate(() => core.asked.filter((action) => action === 'send').length);

beforeEach(async () => {
  await page.evaluate(() => {
    panel.closeBoardChat(true);
    core.asked.length = 0;
    core.tell('onDirectInbox', { me: `${Math.random()}`, conversations: [], online: [] });
  });
  await show(kiln);
  await page.evaluate(() => {
    panel.openPanel();
    // Unpinned, the panel would close on a change of board that moves no draft, such as the return
    // from glaze to kiln.
    panel.panelElement()!.classList.add('panel-pinned');
  });
  await input.click();
});

test('a sentence is whole on the board for which it was begun, however long that takes to open', async () => {
  await page.keyboard.type('for the kiln');
  await choose();
  await page.keyboard.type('Thin');
  await page.keyboard.press('Enter');
  expect(await page.locator('.bc-status').innerText()).toContain('Not sent: the board is still opening.');
  await page.keyboard.type('ner ');
  await show(glaze);
  await page.keyboard.type('rim');
  expect(await input.innerText()).toBe('Thinner rim');
  expect(await sent()).toBe(0);
  await page.keyboard.press('Enter');
  await expect.poll(() => page.locator('.bc-text').allInnerTexts()).toEqual(['Thinner rim']);
  await show(kiln);
  expect(await input.innerText()).toBe('for the kiln');
  // What was half written there comes first.
  await choose();
  await page.keyboard.type('Tue');
  await show(kiln);
  // The caret stood at 3, after `Tue`. `setChatBoard` shifts it by the length of what now precedes
  // these words; left at 3, `sday` would land inside `for the kiln`.
  await page.keyboard.type('sday');
  expect((await input.innerText()).split(/\n+/)).toEqual(['for the kiln', 'Tuesday']);
  expect(await sent()).toBe(1);
});

test('what was written for a board that has no chat stays where the chat was', async () => {
  await choose();
  await page.keyboard.type('Thinner');
  // With no next board, `leftBoard` is the draft's home, so the words move to the kiln.
  await show(undefined);
  await show(kiln);
  expect(await input.innerText()).toBe('Thinner');
});
