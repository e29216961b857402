/*
 * Drives the chat in one real browser page that all tests share, against a service in that page,
 * `core`, which they let speak, fail or wait. Before each test `open` moves on to a board with a
 * new id, so that messages of earlier tests don't show. The tests act with mouse and keyboard or
 * through `page.evaluate`, then poll the page, because reading and drawing come later than the
 * act. `open` resets `core.failing` but not `core.waiting`, so a test that holds answers back has
 * to let them go itself.
 */
import { beforeEach, expect, test } from 'vitest';
import { pressAtOnce } from '../../../../tests/at-once.ts';
import { openChatPage } from '../../../../tests/chat-page.ts';

/**
 * Only the type is known here. The module lives in the browser page under this name, so it can be
 * used inside `page.evaluate` and nowhere else.
 */
declare const jump: typeof import('./jump.ts');

const page = await openChatPage({ jump: '../src/chat/page/messages/jump.ts' });

/**
 * The child selector leaves out the replies of an open thread, whose list stands deeper.
 * `textContent` has no line breaks where the page merely shows a new line, which is why some
 * expected texts below run together.
 */
const texts = () => page.locator('.bc-feed > .bc-list .bc-text').allTextContents();
const composer = page.locator('.bc-rich-input');
/**
 * Pixels hidden below the visible part: 0 at the very end, more the further up the user is.
 * Rounded, as `scrollTop` may be a fraction.
 */
const fromEnd = () =>
  page.evaluate(() => {
    const list = document.querySelector('.bc-list')!;
    return Math.round(list.scrollHeight - list.scrollTop - list.clientHeight);
  });

/** What has been read is drawn in the next frame. */
const drawn = () =>
  page.evaluate(() => new Promise((done) => requestAnimationFrame(() => requestAnimationFrame(done))));

/**
 * Counts on through all tests, so no board id comes twice and no remembered page or draft of an
 * earlier test turns up.
 */
let places = 0;
/** Opens a board with so many messages, each a number. */
async function open(count = 0): Promise<void> {
  await page.evaluate(
    async ([count, place]) => {
      // The messages are said while the panel is closed and without a ring, so that opening it
      // finds them all there. With 120 of them, the first answer holds 71 to 120.
      panel.closeBoardChat(true);
      core.failing.clear();
      core.boardPlace.id = `board${place}`;
      for (let i = 1; i <= count!; i++) core.say('Ilse', String(i));
      panel.setChatBoard({ id: core.boardPlace.id, name: 'Salt & Clay' });
      panel.openPanel({ isInstant: true });
      await loaded.refresh();
    },
    [count, ++places],
  );
  // The refresh only promises that the messages have been read; the rows come with the next frame.
  await drawn();
}
/**
 * Rings after speaking, so that the page looks for news. It returns before the message is drawn,
 * so callers have to poll for it.
 */
const say = (text: string, author = 'Ilse') =>
  page.evaluate(
    ([text, author]) => {
      core.say(author!, text!);
      core.ring();
    },
    [text, author],
  );

beforeEach(() => open());

test('a message is there in the next frame, and stays when the service has it', async () => {
  await composer.click();
  await page.keyboard.type('The rim goes **thinner**');
  await page.evaluate(() => {
    // A timeout set within a frame runs after that frame has been drawn. The title carries the
    // result out, so the time that a call from the test takes doesn't blur which frame it was.
    const shown = () => setTimeout(() => (document.title = document.querySelector('.bc-text')?.innerHTML ?? 'nothing'));
    // Added after the typing, so the one keydown it hears is Enter. In the capture phase it runs
    // before the handlers of the field.
    addEventListener('keydown', () => requestAnimationFrame(shown), { once: true, capture: true });
  });
  await page.keyboard.press('Enter');
  await expect.poll(() => page.title()).toContain('<strong>thinner</strong>');
  // Holds this very element. Had the answer of the service built a new row, the old one would no
  // longer be connected, though the text looked the same.
  const row = await page.locator('.bc-message').elementHandle();
  await page.waitForFunction(() => !document.querySelector('.bc-message.sending'));
  await page.evaluate(() => loaded.refresh());
  expect(await row!.evaluate((element) => element.isConnected)).toBe(true);
  expect(await texts()).toEqual(['The rim goes thinner']);
});

test('a new message builds one row, and news of nothing builds none', async () => {
  await open(40);
  /** The service tells of something new, though it may be nothing. */
  const builtBy = (text = '') =>
    page.evaluate(async (text) => {
      // Collects what is put into the list. A row arrives with its parts already inside, so it is
      // reported as one node; text nodes have no class and are listed by their node name.
      const added: string[] = [];
      const watch = new MutationObserver((changes) => {
        for (const { addedNodes } of changes)
          for (const node of addedNodes) added.push((node as Element).className || node.nodeName);
      });
      watch.observe(document.querySelector('.bc-list')!, { childList: true, subtree: true });
      if (text) core.say('Ilse', text);
      // Emptied before the ring, so that the loop below waits for a request that this ring has
      // caused and not for an earlier one.
      core.asked.length = 0;
      core.ring();
      while (!core.asked.includes('list')) await new Promise((later) => setTimeout(later, 10));
      await new Promise((done) => requestAnimationFrame(() => requestAnimationFrame(done)));
      watch.disconnect();
      return added;
    }, text);
  // The page asks again and gets the same messages. They keep their old objects and rows, so
  // nothing is added.
  expect(await builtBy()).toEqual([]);
  expect(await builtBy('41')).toEqual(['bc-message']);
});

test('whoever reads above stays there, and whoever is at the end follows', async () => {
  // Enough messages that the list has something to scroll.
  await open(40);
  expect(await fromEnd()).toBe(0);
  await say('Another one\n\n\n\nof several lines');
  await expect.poll(texts).toContain('Another one\n\n\n\nof several lines'.replaceAll('\n', ''));
  expect(await fromEnd()).toBe(0);

  await page.locator('.bc-list').hover();
  await page.mouse.wheel(0, -400);
  await page.getByText('↓ Latest messages').waitFor();
  const before = await fromEnd();
  await say('Below');
  await expect.poll(texts).toContain('Below');
  // The new message makes the list longer below while the view stays where it is, so the distance
  // to the end grows.
  expect(await fromEnd()).toBeGreaterThan(before);
  await page.getByText('↓ Latest messages').click();
  expect(await fromEnd()).toBe(0);
});

test('a scroll counts as the user’s however long the page is busy with its frame', async () => {
  await open(40);
  await page.hover('.bc-list');
  await page.evaluate(() => {
    const work = () => {
      // Keeps the page busy for 800 ms as soon as the wheel turns. The listener is passive, so the
      // browser needn't wait for it to scroll, and the page learns of the scroll late.
      for (const end = performance.now() + 800; performance.now() < end; );
    };
    addEventListener('wheel', work, { once: true, passive: true });
  });
  await page.mouse.wheel(0, -400);
  await page.getByText('↓ Latest messages').waitFor();
  await expect.poll(fromEnd).toBeGreaterThan(300);
});

test('earlier messages come above, and stay with the next ones', async () => {
  await open(120);
  await expect.poll(async () => (await texts())[0]).toBe('71');
  await page.locator('.bc-list').hover();
  // Far more than the list is high, so it ends at the top, where the button stands.
  await page.mouse.wheel(0, -9999);
  await page.getByText('Load earlier messages').click();
  await expect.poll(async () => (await texts())[0]).toBe('21');
  await say('121');
  // The 50 of the first answer, the 50 loaded above them and the new one: 21 to 121.
  await expect.poll(texts).toHaveLength(101);
});

test('whoever follows for weeks has the last messages in the page, and the others above them', async () => {
  await open(1);
  // Fewer than the 50 that the service answers at once, so each round joins the one before without
  // a gap.
  for (let day = 0; day < 8; day++) {
    await page.evaluate(() => {
      for (let i = 1; i <= 40; i++) core.say('Ilse', String(i));
      return loaded.refresh();
    });
    await drawn();
  }
  // At 201 messages the list passes its limit of 200 and goes back to the last 50. Three more
  // rounds of 40 make 170.
  expect((await texts()).length).toBeLessThan(200);
  expect(await fromEnd()).toBeLessThan(2);
  await page.locator('.bc-list').hover();
  await page.mouse.wheel(0, -99_999);
  // Near the top the list puts 50 more in the page from what is loaded, without the button: 170
  // become 220.
  await expect.poll(async () => (await texts()).length).toBeGreaterThan(200);
});

test('nothing is missing after a long absence', async () => {
  await open(60);
  await page.evaluate(() => {
    panel.closeBoardChat(true);
    // 140 messages are missed, more than one answer holds. Joining 11 to 60 with 151 to 200 would
    // leave a hole between them.
    for (let i = 61; i <= 200; i++) core.say('Ilse', String(i));
    panel.openPanel();
    return loaded.refresh();
  });
  await drawn();
  const shown = (await texts()).map(Number);
  // Each number has to be one more than the number before it, wherever the list begins.
  expect(shown).toEqual(Array.from(shown, (_, at) => shown[0]! + at));
  expect(shown.at(-1)).toBe(200);
  expect(await page.getByText('Load earlier messages').isVisible()).toBe(true);
});

test('a draft waits in its conversation while another one is open', async () => {
  await composer.click();
  await page.keyboard.type('Half a sen');
  const other = { id: 'ilse', name: 'Ilse', kind: 'direct' as const };
  await page.evaluate((other) => chat.conversationWanted.tell(other), other);
  await expect.poll(() => composer.textContent()).toBe('');
  await page.evaluate(() => chat.conversationWanted.tell(chat.canvasBoard!));
  await expect.poll(() => composer.textContent()).toBe('Half a sen');
});

test('what a message is to say instead waits, too, until it is saved or given up', async () => {
  await say('Tuesday', 'Noor');
  const field = page.getByRole('textbox', { name: 'Edit message' });
  await page.locator('.bc-message').hover();
  await page.getByTitle('Edit message').click();
  await field.fill('Wednesday');
  // Goes to another conversation and straight back. The list drops rows with an open form when a
  // conversation begins, so the form that is seen afterwards has been built anew from the draft.
  const lookAway = () =>
    page.evaluate(() => {
      chat.conversationWanted.tell({ id: 'ilse', name: 'Ilse', kind: 'direct' });
      chat.conversationWanted.tell(chat.canvasBoard!);
    });
  await lookAway();
  await expect.poll(() => field.inputValue()).toBe('Wednesday');
  await field.focus();
  // Holds the answer to the edit back, so that the keys after Enter are typed while it is still
  // being saved.
  await page.evaluate(() => core.waiting.add('edit'));
  await pressAtOnce(page, 'Enter', 'n', 'o', 'w');
  expect([await field.inputValue(), await composer.textContent()]).toEqual(['Wednesday', 'now']);
  await page.evaluate(() => core.waiting.clear());
  await expect.poll(texts).toEqual(['Wednesday']);
  await lookAway();
  await expect.poll(texts).toEqual(['Wednesday']);
  // Once saved, the draft must be gone, or coming back would open the form again.
  expect(await field.count()).toBe(0);
});

test('the keyboard stays in the chat when what had the focus is gone, and never goes to the board behind it', async () => {
  await say('Tuesday', 'Noor');
  const focused = () => page.evaluate(() => document.activeElement?.className);
  const keys = () => page.evaluate(() => document.title);
  await page.evaluate(() => {
    document.title = '';
    // Gathers each key that bubbles up as far as the document, where the board behind would hear
    // it. The title has to be empty in the end.
    document.addEventListener('keydown', ({ key }) => (document.title += key));
  });
  await composer.click();
  await page.keyboard.type('Then');
  const edit = async (): Promise<void> => {
    await page.locator('.bc-message').hover();
    await page.getByTitle('Edit message').click();
  };
  // In each of these, the element that had the focus leaves the page: a form that is saved, a form
  // that is given up, a question that is answered.
  const ways: Record<string, () => Promise<unknown>> = {
    async saved() {
      await edit();
      await page.keyboard.type('!');
      await page.keyboard.press('Enter');
      await expect.poll(texts).toEqual(['Tuesday!']);
    },
    async 'given up'() {
      await edit();
      await page.keyboard.press('Escape');
    },
    async 'not deleted'() {
      await page.locator('.bc-message').hover();
      await page.getByTitle('Delete message').click();
      await page.keyboard.press('Enter');
    },
  };
  for (const [way, go] of Object.entries(ways)) {
    await go();
    await expect.poll(focused, { message: way }).toContain('bc-rich-input');
    // Shows that keys really arrive in the field, beyond its having the focus. Three times one
    // letter less turns "Then" into "T", and the last key makes it "T!".
    await page.keyboard.press('Backspace');
  }
  await page.keyboard.type('!');
  expect([await composer.innerText(), await keys()]).toEqual(['T!', '']);
});

test('Escape closes what stands in the chat before the chat itself', async () => {
  await page.getByRole('button', { name: /GIF/ }).click();
  const picker = page.getByLabel('GIPHY GIF picker');
  await picker.waitFor();
  await page.keyboard.press('Escape');
  expect([await picker.count(), await page.isVisible('#board-chat')]).toEqual([0, true]);
  await page.keyboard.press('Escape');
  await expect.poll(() => page.locator('#board-chat').count()).toBe(0);
});

test('what the service refuses goes back to where it was written', async () => {
  // An error with a status is an answer of the service, and so a refusal. The plain text further
  // down stands for a connection that broke.
  await page.evaluate(() => core.failing.set('send', { error: 'A file of this message is missing.', status: 409 }));
  await composer.click();
  await page.keyboard.type('**See** this');
  await page.keyboard.press('Enter');
  await page.getByText('Not sent - Retry').waitFor();
  await page.keyboard.type('And');
  await page.getByText('Take back').click();
  // What is taken back goes behind what has been written meanwhile, with its bold type instead of
  // the asterisks.
  await expect.poll(() => composer.innerText()).toBe('And\nSee this');
  await expect.poll(texts).toEqual([]);
  await page.evaluate(() => core.failing.clear());
  await composer.click();
  await page.keyboard.press('Enter');
  await expect.poll(texts).toEqual(['AndSee this']);
  // The message has to be through before sending is made to fail again for the next part.
  await page.waitForFunction(() => !document.querySelector('.bc-message.sending'));

  // After a broken connection, the service may have it.
  await page.evaluate(() => core.failing.set('send', 'No connection.'));
  await page.keyboard.type('Later');
  await page.keyboard.press('Enter');
  await page.getByText('Not sent - Retry').waitFor();
  expect(await page.getByText('Take back').count()).toBe(0);
});

test('the picture of a person leads to the profile', async () => {
  await say('Hello');
  await page.getByTitle('View profile').click();
  await page.getByRole('dialog', { name: 'Profile' }).waitFor();
  // Off the picture, so that a card which shows afterwards can't come from the mouse but from the
  // focus that returned.
  await page.mouse.move(10, 10);
  await page.keyboard.press('Escape');
  // A card may come with a delay. Without the wait, the count could be 0 merely because it was too
  // early.
  await page.waitForTimeout(400);
  await expect.poll(() => page.locator('.person-card, dialog').count()).toBe(0);
});

test('a thread opens below its message', async () => {
  await page.evaluate(() => {
    const { id } = core.say('Ilse', 'Bowl on the wheel');
    core.say('Matteo', 'Thinner?', { parentId: id });
    core.say('Ilse', 'After it');
    core.ring();
  });
  await page.getByText('1 reply →').click();
  const order = () =>
    page.locator('.bc-feed > .bc-list > .bc-rows > *').evaluateAll((all) => all.map((each) => each.className));
  // The thread stands between its message and the next one, not at the end of the list.
  await expect.poll(order).toEqual(['bc-day', 'bc-message', 'bc-thread', 'bc-message']);
  await expect.poll(() => page.locator('.bc-thread .bc-text').allTextContents()).toEqual(['Thinner?']);
  await composer.click();
  await page.keyboard.type('Thinner.');
  await page.keyboard.press('Enter');
  await expect.poll(() => page.locator('.bc-thread .bc-text').allTextContents()).toEqual(['Thinner?', 'Thinner.']);
  // However many there are, the last one is in view above the field.
  for (const word of ['One', 'Two', 'Three', 'Four', 'Five', 'Six', 'Seven']) {
    await page.keyboard.type(word);
    await page.keyboard.press('Enter');
  }
  const field = (await composer.boundingBox())!;
  const last = page.locator('.bc-thread .bc-text', { hasText: 'Seven' });
  // Without a box the answer is infinity, so the poll goes on until the reply is there.
  const end = async () => last.boundingBox().then((box) => (box ? box.y + box.height : Number.POSITIVE_INFINITY));
  await expect.poll(end).toBeLessThan(field.y);
  await page.keyboard.press('Escape');
  await expect.poll(order).toEqual(['bc-day', 'bc-message', 'bc-message']);
  // The first two replies and the seven words.
  await page.getByText('9 replies →').waitFor();
});

test('replies of another day than their message say so', async () => {
  await page.evaluate(() => {
    // Five days back, so that the message and the first reply share a day that isn't today.
    const createdAt = Date.now() - 5 * 24 * 60 * 60 * 1000;
    const { id } = core.say('Ilse', 'Bowl on the wheel', { createdAt });
    core.say('Matteo', 'Thinner?', { parentId: id, createdAt });
    core.say('Ilse', 'It cracked', { parentId: id });
    core.ring();
  });
  await page.getByText('2 replies →').click();
  const rows = page.locator('.bc-thread .bc-rows > *');
  await expect
    .poll(() => rows.evaluateAll((all) => all.map((each) => each.className)))
    .toEqual(['bc-day', 'bc-message', 'bc-day', 'bc-message']);
});

test('what is refused is taken back, and says so', async () => {
  await say('Mine', 'Noor');
  await page.locator('.bc-message').hover();
  await page.evaluate(() => core.failing.set('delete', 'No connection.'));
  await page.getByTitle('Delete message').click();
  await page.getByRole('button', { name: 'Delete', exact: true }).click();
  await page.getByText('Delete failed: No connection.').waitFor();
  // The failed delete leaves the message with its text.
  await expect.poll(texts).toEqual(['Mine']);
  await page.evaluate(() => core.failing.clear());
  await page.getByText('Retry delete').click();
  await expect.poll(texts).toEqual(['Message deleted']);
});

test('the message that was chosen last is deleted', async () => {
  await say('stays', 'Noor');
  await say('goes', 'Noor');
  // The second message is chosen while the question about the first is still open. The one press
  // on Delete that follows must go to the second.
  for (const text of ['stays', 'goes']) {
    await page.getByText(text, { exact: true }).hover();
    await page.getByTitle('Delete message').click();
  }
  await page.getByRole('button', { name: 'Delete', exact: true }).click();
  await expect.poll(texts).toEqual(['stays', 'Message deleted']);
});

test('a message of long ago is found', async () => {
  await open(180);
  // Ids count on over all boards, so the wanted one is reckoned back from the newest. That is the
  // 182nd message here, and 150 before it is the 32nd. With 131 and later loaded, two older pages
  // are read on the way.
  const id = await page.evaluate(() => core.say('Ilse', 'x') && `m${Number(core.say('Ilse', 'y').id.slice(1)) - 150}`);
  expect(await page.evaluate((messageId) => jump.showMessage({ messageId }), id)).toBe(true);
  const row = page.locator('.bc-message.found');
  expect(await row.isVisible()).toBe(true);
  expect((await row.boundingBox())!.y).toBeGreaterThan(150);
});

test('a message that was looked for stays in view while the others get their height', async () => {
  await open();
  const id = await page.evaluate(async () => {
    // Closed first, so that the messages are unread and `showMessage` has to open the panel
    // itself.
    panel.closeBoardChat(true);
    const { id } = core.say('Ilse', 'Here');
    // Tall messages below the wanted one, which would push it out of view if the list went to its
    // end.
    for (let i = 0; i < 6; i++) core.say('Ilse', 'and\nso\non\n'.repeat(6));
    return id;
  });
  expect(await page.evaluate((messageId) => jump.showMessage({ messageId }), id)).toBe(true);
  await page.waitForTimeout(500);
  const [row, list] = await Promise.all(
    ['.bc-message.found', '.bc-list'].map((part) => page.locator(part).first().boundingBox()),
  );
  expect(row!.y).toBeGreaterThanOrEqual(list!.y);
  expect(row!.y).toBeLessThan(list!.y + list!.height);
  // Also after another conversation.
  await page.evaluate(async () => {
    panel.setChatBoard({ id: 'another', name: 'Another' });
    panel.openPanel({ isInstant: true });
    panel.setChatBoard({ id: core.boardPlace.id, name: 'Salt & Clay' });
    panel.openPanel({ isInstant: true });
  });
  await page.waitForTimeout(500);
  // How far the message now stands from where it was found; a little shift is allowed.
  const way = async () => (await page.locator('.bc-text', { hasText: 'Here' }).boundingBox())!.y - row!.y;
  await expect.poll(async () => Math.abs(await way())).toBeLessThan(60);
  // Whoever goes on from there stays where he went.
  await page.mouse.move(row!.x + 50, row!.y + 10);
  // The place is held only until the user scrolls; after that the list must not pull back.
  await page.mouse.wheel(0, 5000);
  await expect.poll(fromEnd).toBeLessThan(2);
});

test('nothing of one account is left for the next one', async () => {
  await say('For Noor alone');
  await composer.click();
  await page.keyboard.type('Half a sen');
  const inbox = (me: string) =>
    page.evaluate((me) => core.tell('onDirectInbox', { me, conversations: [], online: [] }), me);
  // Tells the page which account is signed in. The same one again changes nothing; another one has
  // to empty the chat.
  await inbox('Noor');
  await expect.poll(texts).toEqual(['For Noor alone']);
  // With no answer coming, an empty list can only mean that the old messages were dropped, and not
  // that others took their place.
  await page.evaluate(() => core.waiting.add('list'));
  await inbox('Ilse');
  await expect.poll(texts).toEqual([]);
  expect(await composer.textContent()).toBe('');
  await page.evaluate(() => core.waiting.clear());
  // The page is shared, so the account is put back for the tests that follow.
  await inbox('Noor');
});

test('thousands of emoji and names in a message don’t become as many elements', async () => {
  await say('😀'.repeat(10_000) + '@Ilse '.repeat(3000));
  await expect.poll(() => page.locator('.bc-text').count()).toBe(1);
  expect(await page.locator('.bc-text *').count()).toBeLessThan(1500);
  expect((await texts())[0]).toHaveLength(10_000 * 2 + 3000 * 6);
});

test('a message shows while news of others never ends', async () => {
  await page.evaluate(() => {
    // Rings faster than a read may take, so another one may be wanted each time. Every round puts
    // its answer in the page before the next begins, so the message shows. The interval isn't
    // stopped, so a test placed after this one would run with it.
    setInterval(() => core.ring(), 20);
    core.say('Ilse', 'Can you hear me?');
  });
  await expect.poll(texts).toEqual(['Can you hear me?']);
});
