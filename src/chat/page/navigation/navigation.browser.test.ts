/*
 * Walks through the chat's navigation in a browser: the two tabs, the list of conversations with
 * its search and renaming, the dialog for a new conversation, and messages that could not be sent.
 * The `core` object in the page answers for the service and can be told to fail a request or hold
 * back its answer. Each test starts at the board with two freshly met conversations. The page
 * itself is shared, so the search text and sent messages carry over, and the order of the tests
 * matters.
 */
import { beforeEach, expect, test } from 'vitest';
import { openChatPage } from '../../../../tests/chat-page.ts';

const page = await openChatPage();
const title = () => page.locator('.bc-title > strong').textContent();
const rows = () => page.locator('.bc-conversation > .bc-name').allInnerTexts();
const dms = page.getByRole('tab', { name: 'DMs' });

// Ilse has 3 unread messages and the group 120. The page is handed a clone, so later changes in
// `core` don't reach its conversations by themselves.
beforeEach(async () => {
  await page.evaluate(() => {
    panel.closeBoardChat(true);
    core.failing.clear();
    core.conversations.length = 0;
    core.meet(['Ilse'], '', 3);
    core.meet(['Ilse', 'Matteo'], 'Kiln crew', 120);
    core.tell('onDirectInbox', { me: core.me, conversations: structuredClone(core.conversations), online: ['Ilse'] });
    chat.setContext(undefined);
    panel.setChatBoard(core.boardPlace);
    panel.openPanel({ isInstant: true });
  });
});

test('what is unread is counted but where one is, and a search finds conversations by name', async () => {
  // 3 and 120 make 123, which is shown as 99+.
  expect(await dms.innerText()).toMatch(/99\+/);
  await dms.click();
  expect(await title()).toBe('Ilse');
  // Ilse's 3 no longer count while her conversation is open, but the group's 120 still exceed 99.
  expect(await dms.innerText()).toMatch(/99\+/);
  // The first click brought up a conversation; the second opens the list over it.
  await dms.click();
  expect(await rows()).toEqual(['Ilse', 'Kiln crew']);
  await page.getByLabel('Find a conversation').fill('kiln');
  await expect.poll(rows).toEqual(['Kiln crew']);
  await page.locator('.bc-conversation').click();
  // Now the group's 120 are left out and Ilse's 3 remain. Whitespace is dropped because only label
  // and number matter.
  expect([await title(), (await dms.innerText()).replace(/\s/g, '')]).toEqual(['Kiln crew', 'DMs3']);
  await page.getByRole('tab', { name: 'Board' }).click();
  expect(await title()).toBe('Salt & Clay');
});

test('whoever looked for somebody to write to, and found nobody, gets back to the board', async () => {
  await page.evaluate(() => core.tell('onDirectInbox', { me: core.me, conversations: [], online: [] }));
  await dms.click();
  await page.keyboard.press('Escape');
  const toBoard = page.getByRole('tab', { name: 'Board' });
  // Without a conversation, tab() goes by the last choice alone, so this click has to undo the
  // choice of DMs.
  await toBoard.click();
  expect(await toBoard.getAttribute('aria-selected')).toBe('true');
  expect(await page.locator('.bc-over').isVisible()).toBe(false);
});

test('a group gets another name where its name stands, once the service has taken it', async () => {
  await page.evaluate(() => chat.conversationWanted.tell(core.conversations[1]!));
  await dms.click();
  // The search for "kiln" from the first test would otherwise still narrow the list, as a change
  // of conversation doesn't reset the query.
  await page.getByLabel('Find a conversation').fill('');
  await page.locator('.bc-conversation.active .bc-name').click();
  const field = page.getByLabel('Group chat name');
  await field.fill(' ');
  await field.press('Enter');
  expect(await page.locator('.bc-rename').innerText()).toBe('Enter a group name.');
  // After the refusal the field must still be there with its text, since the second Enter sends
  // the same name without filling it in again.
  await page.evaluate(() => core.failing.set('rename', 'No connection.'));
  await field.fill('Glaze crew');
  await field.press('Enter');
  await page.getByText('No connection.').waitFor();
  await page.evaluate(() => core.failing.clear());
  await field.press('Enter');
  await expect.poll(title).toBe('Glaze crew');
  expect(await rows()).toEqual(['Ilse', 'Glaze crew']);
});

test('people are chosen for a new conversation, which then opens', async () => {
  await dms.click();
  await dms.click();
  await page.getByText('+ New message').click();
  const start = page.locator('dialog button[type=submit]');
  expect(await start.isDisabled()).toBe(true);
  await page.getByRole('checkbox', { name: 'Matteo' }).check();
  // One person makes a direct message, which has no name; the name field appears with the second.
  expect([await start.innerText(), await page.getByPlaceholder('Group name (optional)').isVisible()]).toEqual([
    'Start direct message',
    false,
  ]);
  await page.getByRole('checkbox', { name: 'Ilse' }).check();
  await page.getByPlaceholder('Group name (optional)').fill('Crates');
  await start.click();
  await expect.poll(title).toBe('Crates');
  // The dialog must leave the document, not merely be closed.
  await expect.poll(() => page.locator('dialog').count()).toBe(0);
});

test('whoever closes the dialog before the conversation has come stays where he is', async () => {
  await page.evaluate(() => {
    // Holds back the answer to `create`, so that Escape comes while the request is still under
    // way.
    core.waiting.add('create');
    chat.conversationWanted.tell(core.conversations[1]!);
  });
  await dms.click();
  await page.getByText('+ New message').click();
  await page.getByRole('checkbox', { name: 'Matteo' }).check();
  await page.locator('dialog button[type=submit]').click();
  await page.keyboard.press('Escape');
  // Counted before the answer is released, so that an earlier inbox request can't satisfy the
  // poll.
  const before = await page.evaluate(() => core.asked.length);
  await page.evaluate(() => core.waiting.clear());
  // It finds out about the new conversation, and leaves it at that.
  await expect.poll(() => page.evaluate((before) => core.asked.slice(before), before)).toContain('inbox');
  // Lets whatever follows the inbox answer run first; otherwise the title might be checked before
  // a wrong switch could happen.
  await page.evaluate(() => new Promise((done) => setTimeout(done)));
  expect(await title()).toBe('Kiln crew');
});

test('nothing is written to somebody whom the user hasn’t chosen', async () => {
  const input = page.locator('.bc-rich-input');
  await dms.click();
  expect(await title()).toBe('Ilse');
  // Ilse's conversation was only offered by the tab, not picked, so the keys must not reach the
  // input and focus stays on the tab. Picking her row in the list makes the same typing count.
  await page.keyboard.type('late');
  expect(await input.innerText()).not.toContain('late');
  await expect.poll(() => dms.evaluate((tab) => tab === document.activeElement)).toBe(true);
  await dms.click();
  await page.locator('.bc-conversation').first().click();
  await page.keyboard.type('Late?');
  await expect.poll(() => input.innerText()).toBe('Late?');
  // This message stays in Ilse's conversation, and the next test expects it there.
  await page.keyboard.press('Enter');
});

test('what wasn’t sent can be found from anywhere, and each message goes again by itself', async () => {
  await page.evaluate(() => {
    core.failing.set('send', 'No connection.');
    chat.conversationWanted.tell(core.conversations[0]!);
  });
  for (const text of ['first', 'second']) {
    await page.keyboard.type(text);
    await page.keyboard.press('Enter');
  }
  await expect.poll(() => page.getByText('Not sent - Retry').count()).toBe(2);
  await page.evaluate(() => chat.conversationWanted.tell(core.conversations[1]!));
  await dms.click();
  const row = page.locator('.bc-conversation').first();
  await row.getByText('Not sent').waitFor();
  await page.evaluate(() => core.failing.clear());
  await row.click();
  // One retry must leave the other message unsent: the count goes from 2 to 1, then to 0.
  for (const left of [1, 0]) {
    await page.getByText('Not sent - Retry').first().click();
    await expect.poll(() => page.locator('.bc-unsent').count()).toBe(left);
  }
  // "Late?" comes from the test before; the two retried messages follow in the order in which they
  // were written.
  await expect.poll(() => page.locator('.bc-text').allInnerTexts()).toEqual(['Late?', 'first', 'second']);
});
