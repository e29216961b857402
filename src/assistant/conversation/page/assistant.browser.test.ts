/*
 * Drives the assistant page in a real browser through playwright, against a core that the tests
 * steer: they queue the model's replies, publish events and change what it holds in `core.now`.
 * `start` opens the page and keeps it in `open`, which the small helpers read and `afterEach`
 * stops, so a test has to call `start` before any helper, and two tests can't run side by side in
 * this module. The page follows the core with a delay, which is why many expectations poll instead
 * of reading once.
 */
import type { Route } from 'playwright-core';
import { afterEach, expect, test } from 'vitest';
import { type AssistantPage, openAssistant } from '../../../../tests/assistant-page.ts';
import { call } from '../../../../tests/model.ts';
import { walk } from '../../../../tests/walk.ts';
import type { Attachment, Message, StoredConversation } from '../conversation.ts';
import type { Approval } from '../requests.ts';

let open: AssistantPage;
afterEach(() => open.stop());
const start = async (options?: Parameters<typeof openAssistant>[0]): Promise<AssistantPage> => {
  open = await openAssistant(options);
  return open;
};

/**
 * A message needs to name only what matters to its test: without a role it is the assistant's, and
 * its id is the title with its place, so the second one in `Lamps` is `Lamps1`. `more` is spread
 * last and can replace any default, such as `updated`.
 */
const conversationOf = (title: string, messages: Partial<Message>[], more = {}): StoredConversation => ({
  ...{ id: title, title, boardKey: 'halden', created: 0, updated: 0 },
  messages: messages.map((message, at) => ({ id: `${title}${at}`, role: 'assistant', text: '', ...message })),
  ...more,
});
/**
 * Reads at once, without waiting for a match, so it belongs in a poll wherever the page may still
 * change. `open.assistant` is looked up at each call, so a test can point the helpers elsewhere.
 */
const texts = (selector: string) => open.assistant.locator(selector).allInnerTexts();
const field = () => open.assistant.locator('#prompt');
const written = () => field().inputValue();

test('a request is asked, watched, read, copied and taken back', async () => {
  const { core, assistant } = await start();
  // Two answers are queued for a single request: the model first calls the tool, and speaks once
  // it has the result.
  core.model.next(call('edit_board', { plan: { summary: 'Add a note', actions: [{ kind: 'note', text: 'Brass' }] } }));
  core.model.next('**There** it is.');
  await field().fill('  Add a note about brass ');
  await field().press('Enter');
  // The click waits for its button, and so for the change to the board.
  await assistant.click('text=Undo last app change');
  await expect.poll(() => texts('.message.assistant button')).toEqual(['Copy reply']);
  await assistant.click('text=Copy reply');
  await expect
    .poll(() => core.now.clipboard)
    .toMatchObject({ text: '**There** it is.', html: '<p><strong>There</strong> it is.</p>' });
  // The text of a closed `details` is not part of `innerText`, so the step has to be opened before
  // its line can be read.
  await assistant.click('summary');
  await expect
    .poll(() => texts('#messages > *'))
    .toEqual([
      'Add a note about brass',
      expect.stringMatching(/^Activity\n.*completed/),
      expect.stringMatching(/^There it is\./),
    ]);
  expect(await written()).toBe('');
  // Whoever sends at once has had no draft.
  const [{ title, draft = '' } = {}] = await core.conversations();
  // The default above makes a missing draft and an empty one count as the same.
  expect([title, draft]).toEqual(['Add a note about brass', '']);
});

test('nothing that came from elsewhere runs, loads or leads anywhere', async () => {
  // Both ways to run would leave a global `evil` behind, and a loaded picture would show as a
  // request to another host. The test looks for both.
  const evil = '<img src="http://evil.example/1" onerror="evil=1"><script>evil=1</script>';
  const attachment: Attachment = { kind: 'image', name: evil, url: 'http://evil.example/2' };
  const { core, page } = await start({
    // All of it is in view: else the list would go back to its end while playwright scrolls to what it presses.
    viewport: { width: 560, height: 1400 },
    prepare: async (core) =>
      (await core.conversations()).push(
        conversationOf(evil, [
          { role: 'user', text: evil, attachments: [attachment, { kind: 'text', name: evil, text: '' }] },
          { role: 'tool', text: evil, status: 'failed', result: JSON.stringify({ error: evil }) },
          {
            text: `${evil}\n\n# ${evil}\n- ${evil}\n\n\`\`\`${evil}\n${evil}\n\`\`\` [a](javascript:evil=1) [b](http://a.example)`,
          },
        ]),
      ),
  });
  // Listens before the reload, so that the requests made while the stored messages are first drawn
  // are caught as well.
  const asked: string[] = [];
  page.on('request', (request) => asked.push(new URL(request.url()).hostname));
  await page.reload();
  await page.click('summary');
  for (const link of await page.locator('#messages a').all()) {
    await link.click();
    await link.click({ button: 'middle' });
  }
  // The same address twice, once for the left button and once for the middle one. The
  // `javascript:` address must not turn up here.
  await expect.poll(() => core.now.opened).toEqual(['http://a.example/', 'http://a.example/']);
  expect(await page.evaluate(() => 'evil' in globalThis)).toBe(false);
  expect(new Set(asked)).toEqual(new Set(['127.0.0.1']));
  // A middle click would open a tab if the browser handled it itself.
  expect(page.context().pages()).toHaveLength(1);
});

test('what is half written survives a reload, and each conversation has its own', async () => {
  const { core, page } = await start({
    prepare: async (core) => (await core.conversations()).push(conversationOf('Lamps', []), conversationOf('Oak', [])),
  });
  // Typed key by key and followed at once by the reload, so the draft can't count on a quiet
  // moment to be kept.
  await field().pressSequentially('Which lamp');
  await page.reload();
  await expect.poll(written).toBe('Which lamp');
  await page.click('#toggleSidebar');
  await page.click('text=Oak');
  expect(await written()).toBe('');
  await field().fill('What oak');
  await page.click('#toggleSidebar');
  await page.click('text=Lamps');
  expect(await written()).toBe('Which lamp');
  // Both drafts have to reach the core too, in the order in which the conversations were stored.
  // This polls because they may arrive after the field has changed.
  await expect
    .poll(async () => (await core.conversations()).map(({ draft }) => draft))
    .toEqual(['Which lamp', 'What oak']);
});

test('what is written while a message goes out stays, and a widget that asks leaves it alone', async () => {
  const { core, page, assistant, tell } = await start({ framed: true });
  core.model.next('One.');
  core.model.next('Two.');
  // Holds the request back until `Second` has been typed, so those letters certainly fall between
  // sending and the answer. With `times: 1`, what the widget sends later passes freely.
  const sending = async (route: Route): Promise<void> => {
    await field().pressSequentially('Second');
    await route.continue();
  };
  await page.route('**/api/send', sending, { times: 1 });
  await field().fill('First');
  await field().press('Enter');
  await expect.poll(() => texts('.message.assistant')).toEqual([expect.stringContaining('One.')]);
  await expect.poll(written).toBe('Second');
  // The send button shows again only when the work is over. Before that, the widget would be told
  // that the assistant is still working, as in the next test.
  await assistant.waitForSelector('#send:not([hidden])');
  await tell({ type: 'quillfen-compose', prompt: 'From a widget' });
  await expect.poll(() => texts('.message.user')).toEqual(['First', 'From a widget']);
  expect(await written()).toBe('Second');
});

test('what a widget asks while the assistant works never becomes the user’s own words', async () => {
  const { core, assistant, tell } = await start({ framed: true });
  let finish = () => {};
  // The model's answer hangs on this promise, so the assistant stays at work until the test calls
  // `finish`.
  const work = new Promise<void>((resolve) => (finish = resolve));
  core.model.next(async () => {
    await work;
    return ['Done.'];
  });
  await field().fill('First');
  await field().press('Enter');
  await assistant.waitForSelector('#stop:not([hidden])');
  // The field has to be seen empty before the widget asks. Otherwise the later check could not
  // tell the widget's words from the user's own.
  await expect.poll(written).toBe('');
  await tell({ type: 'quillfen-compose', prompt: 'From a widget' });
  await assistant.waitForSelector('text=Kestle is still working.');
  expect(await written()).toBe('');
  finish();
  await expect.poll(() => texts('.message.assistant')).toEqual([expect.stringContaining('Done.')]);
});

test('a picture is shown once it has been sent, and what is none says so', async () => {
  const { core, page } = await start();
  core.model.next('Orange.');
  // An untouched canvas is 300 × 150 pixels. What follows the comma of its data address is the PNG
  // in base64, and the width of 300 is looked for again below.
  const orange = await page.evaluate(() => document.createElement('canvas').toDataURL().split(',')[1]!);
  const file = { name: 'Chair.png', mimeType: 'image/png', buffer: Buffer.from(orange, 'base64') };
  await field().fill('Which colour?');
  // Name and type are those of a picture and only the bytes are not, so the page has to find out
  // by opening it.
  await page.setInputFiles('#files', { ...file, buffer: Buffer.from('no picture') });
  await page.waitForSelector('text=Could not open image.');
  await page.setInputFiles('#files', file);
  await expect.poll(() => page.isVisible('text=Could not open image.')).toBe(false);
  await field().press('Enter');
  const shown = page.locator('.message.user img');
  // `naturalWidth` is 0 until a picture has loaded, so 300 proves that the sent one can really be
  // fetched and decoded.
  await expect.poll(() => shown.evaluate((image: HTMLImageElement) => image.naturalWidth)).toBe(300);
  // Megabytes would come again with each step.
  expect(await shown.getAttribute('src')).toMatch(/^\/pictures\//);
  expect(await texts('.attachment')).toEqual([]);
});

test('after another account has signed in, nothing of the one before is left', async () => {
  const { core, page } = await start({
    prepare: async (core) => (await core.conversations('mara')).push(conversationOf('Secret', [{ text: 'Secret' }])),
  });
  await field().fill('Secret draft');
  await page.setInputFiles('#files', { name: 'secret.txt', mimeType: 'text/plain', buffer: Buffer.from('Secret') });
  await page.waitForSelector('.attachment');
  // No event tells of the new account, so the page has to notice by itself. Hence the patience of
  // 30 seconds below.
  core.now.owner = 'jonas';
  await expect.poll(() => page.locator('body').innerText(), { timeout: 30_000 }).not.toMatch(/secret/i);
  // What stands in a textarea is not part of the body's `innerText`, so the draft needs a check of
  // its own.
  expect(await written()).toBe('');
  expect(JSON.stringify(await core.conversations('jonas'))).not.toMatch(/secret/i);
});

test('in its own window, the conversation is as it was above the board', async () => {
  const steps = Array.from({ length: 40 }, (_, at): Partial<Message>[] => [
    { role: 'user', text: `Question ${at}` },
    { role: 'tool', text: `Step ${at}`, status: 'completed' },
    { text: 'A long answer. '.repeat(40) },
  ]).flat();
  const { core, assistant, page } = await start({
    framed: true,
    // `Lamps` is neither first in the store nor last updated, so finding it in the window later
    // means that the choice itself was carried over.
    prepare: async (core) =>
      (await core.conversations()).push(conversationOf('Oak', [], { updated: 1 }), conversationOf('Lamps', steps)),
  });
  await assistant.click('#toggleSidebar');
  await assistant.click('text=Lamps');
  // The last question has to be there before the wheel turns. Otherwise a list still going to its
  // end could undo the scrolling.
  await assistant.locator('text="Question 39"').waitFor();
  await page.mouse.move(200, 200);
  await page.mouse.wheel(0, -200);
  await assistant.locator('text="Question 20"').scrollIntoViewIfNeeded();
  // There is one step to a question and counting starts at 0, so this opens `Step 20`, right below
  // the question just scrolled to.
  await assistant.locator('summary').nth(20).click();
  await field().fill('Half written');
  await field().evaluate((field: HTMLTextAreaElement) => field.setSelectionRange(2, 5));
  await assistant.setInputFiles('#files', { name: 'rail.md', mimeType: '', buffer: Buffer.from('22 mm') });
  await assistant.waitForSelector('.attachment');
  await assistant.click('#popoutAssistant');
  await expect.poll(() => core.now.isDetached).toBe(true);
  await page.goto(core.url);
  // The page itself now holds the conversation, no longer a frame in it, so the helpers have to
  // look there.
  open.assistant = page;
  await expect.poll(written).toBe('Half written');
  await expect.poll(() => page.locator('text="Question 20"').isVisible()).toBe(true);
  // The step opened by hand has to be found below the upper edge of the window, which tells that
  // the place in the list was kept.
  await expect
    .poll(() => page.locator('text="Step 20 · completed"').evaluate((step) => step.getBoundingClientRect().top))
    .toBeGreaterThan(0);
  expect(await texts('.attachment')).toEqual(['rail.md']);
  expect(await field().evaluate((field: HTMLTextAreaElement) => [field.selectionStart, field.selectionEnd])).toEqual([
    2, 5,
  ]);
});

test('nothing is missed or shown twice that happens while the page starts', async () => {
  const { core, page } = await start({
    prepare: async (core) => (await core.conversations()).push(conversationOf('Lamps', [{ text: 'Brass, oak' }])),
  });
  // `at` is where the piece begins in the text. `Brass` has 5 letters, so `, oak` at 5 is already
  // in the stored text, whose 10 characters are followed by ` and glass` at 10.
  const say = (at: number, delta: string) =>
    core.publish('mara', 'delta', { id: 'Lamps', messageId: 'Lamps0', at, delta });
  const reading = async (route: Route): Promise<void> => {
    say(5, ', oak');
    // The state is read between the two pieces: the first is in both the state and the events and
    // must not show twice, the second is only in the events and must not be lost.
    const response = await route.fetch();
    say(10, ' and glass');
    core.publish('mara', 'approval', { id: 'a', title: 'Kestle asks', kind: 'codex', details: {} });
    await route.fulfill({ response });
  };
  await page.route('**/api/state', reading, { times: 1 });
  await page.reload();
  // The approval was published last, so once its card shows, the pieces before it have arrived too
  // and the text can be read without polling.
  await expect.poll(() => texts('.approval > strong')).toEqual(['Kestle asks']);
  expect(await texts('.message.assistant')).toEqual([expect.stringMatching(/^Brass, oak and glass\n/)]);
});

test('a reply that comes in is followed only while the reader is at its end', async () => {
  const { core, page } = await start({
    prepare: async (core) =>
      (await core.conversations()).push(conversationOf('Lamps', [{ text: 'Before. '.repeat(400) }, { text: 'Now' }])),
  });
  const more = `\n\n${'More. '.repeat(60)}`;
  // Each delta has to begin where the text ends so far: at 3 for the first, then further on by the
  // length of `more` each time.
  let at = 'Now'.length;
  let said = 0;
  const say = async () => {
    core.publish('mara', 'delta', { id: 'Lamps', messageId: 'Lamps1', at, delta: more });
    at += more.length;
    // Each delta brings 60 times `More.`, so the count has to reach 60, 120 and 180. Waiting for
    // it makes sure the text is drawn before the place is read.
    const seen = async () => (await page.innerText('#transcript')).split('More.').length - 1;
    await expect.poll(seen).toBe(60 * ++said);
  };
  // Two numbers: how far the list is scrolled from its top, and how many pixels are left to its
  // end. Scroll places can be fractions, so less than 2 counts as the end.
  const place = () =>
    page
      .locator('#transcript')
      .evaluate((list) => [list.scrollTop, list.scrollHeight - list.clientHeight - list.scrollTop]);
  await say();
  await expect.poll(async () => (await place())[1]).toBeLessThan(2);
  await page.mouse.move(200, 200);
  await page.mouse.wheel(0, -60);
  await expect.poll(async () => (await place())[1]).toBeGreaterThan(50);
  const [before] = await place();
  await say();
  // The text has grown below, but what the reader looks at must not move by a pixel.
  expect((await place())[0]).toBe(before);
  await page.mouse.wheel(0, 5000);
  await expect.poll(async () => (await place())[1]).toBeLessThan(2);
  await say();
  await expect.poll(async () => (await place())[1]).toBeLessThan(2);
});

// Each row gives a name, what differs from a plain approval, the button to press and the answer
// expected. An untouched question is answered with an empty text. The untouched form sends its
// defaults: `true` for the switch, the number 3 as the text `3`, and `x`, the first of the
// choices.
test.each<[string, Partial<Approval>, string, Record<string, unknown>]>([
  [
    'a change',
    { kind: 'permissions', details: { _meta: { tool_params: { a: 1 } } } },
    'Allow once',
    { allow: true, answers: {} },
  ],
  [
    'a refusal',
    { kind: 'toolInput', details: { questions: [{ id: 'q', question: 'Size?' }] } },
    'Decline',
    { allow: false, answers: {} },
  ],
  [
    'a question',
    { kind: 'input', details: { questions: [{ id: 'q', question: 'Size?', options: [{ label: 'S' }] }] } },
    'Send answer',
    { allow: true, answers: { q: '' } },
  ],
  [
    'a form',
    {
      kind: 'elicitation',
      details: {
        requestedSchema: {
          properties: {
            on: { type: 'boolean', default: true },
            n: { type: 'integer', default: 3 },
            s: { enum: ['x', 'y'] },
          },
        },
      },
    },
    'Allow once',
    { allow: true, answers: { on: true, n: '3', s: 'x' } },
  ],
])('%s is answered on its card', async (_, approval, button, answer) => {
  const { core, page } = await start();
  // Waits from before the card exists, so that the request can't slip by between the press and the
  // listening.
  const sent = page.waitForRequest('**/api/approval');
  core.publish('mara', 'approval', { id: 'a', title: 'Kestle asks', kind: 'codex', details: {}, ...approval });
  core.publish('mara', 'approval', { id: 'b', sessionId: 'another', title: 'Not here', kind: 'codex', details: {} });
  // What was meant for something else agrees to nothing.
  await page.click(`text="${button}"`);
  // The delay lies between pressing and releasing, so the button is held for 600 ms. By then the
  // card has stood long enough for the press to be meant for it.
  await page.click(`text="${button}"`, { delay: 600 });
  expect((await sent).postDataJSON()).toEqual({ id: 'a', ...answer });
  // The approval of the other conversation must not have made a card here.
  expect(await texts('.approval > strong')).toEqual(['Kestle asks']);
});

test('the board hears what its bar has to show', async () => {
  const { core, assistant, told } = await start({ framed: true });
  await expect.poll(() => told('ready')).toHaveLength(1);
  await field().fill('Half written');
  const last = async () => (await told('state')).at(-1)?.state;
  await expect.poll(last).toMatchObject({ busy: false, draft: 'Half written', progress: '' });
  core.publish('mara', 'approval', { id: 'a', title: 'May I?', kind: 'codex', details: {} });
  await expect.poll(last).toMatchObject({ progress: 'Needs your input' });
  await assistant.click('#attach');
  await assistant.press('#attachMenu', 'Escape');
  // The first Escape belongs to the open menu and must go no further. Only the one pressed in the
  // field closes the assistant.
  expect(await told('collapse')).toEqual([]);
  await field().press('Escape');
  await expect.poll(() => told('collapse')).toHaveLength(1);
});

test('what is typed after it was closed is the board’s, and stands in no draft', async () => {
  const { assistant, page, told } = await start({ framed: true });
  // Plays a message from the board: the page can tell by `source` who speaks, so it has to be the
  // parent window.
  const hear = (data: object) =>
    assistant.evaluate((data) => void dispatchEvent(new MessageEvent('message', { source: parent, data })), data);
  // Joins the keys handed to the board into one text. Releases are handed over as well and would
  // double the letters, so only `keydown` counts.
  const passedOn = async () =>
    (await told('key')).flatMap(({ press }) => (press?.type === 'keydown' ? press.key : [])).join('');
  await hear({ type: 'quillfen-show', chord: 'Ctrl+Shift+M' });
  await field().click();
  // What was passed on adds up over both rounds, so the second expects `abcd` while only its last
  // two letters are typed.
  for (const [close, keys] of [
    ['Escape', 'ab'],
    ['Control+Shift+M', 'abcd'],
  ] as const) {
    await page.keyboard.type('Hi');
    await page.keyboard.press(close);
    await page.keyboard.type(keys.slice(-2));
    await expect.poll(passedOn).toBe(keys);
    await hear({ type: 'quillfen-show', chord: 'Ctrl+Shift+M' });
    await page.keyboard.type('!');
    await expect.poll(written).toMatch(/Hi!$/);
  }
  expect(await told('collapse')).toHaveLength(2);

  // The board takes the keyboard, and keeps it.
  await field().click();
  await page.evaluate(() => {
    document.body.append(document.createElement('button'));
    document.querySelector('button')!.focus();
  });
  // Gives the frame 50 ms in which it could wrongly take the keyboard back.
  await assistant.evaluate(() => new Promise((done) => setTimeout(done, 50)));
  expect(await page.evaluate(() => document.activeElement?.localName)).toBe('button');

  // What is typed counts from when the board gives it back, also before this page hears of that.
  await hear({ type: 'quillfen-collapsed' });
  await page.evaluate(() => document.querySelector('iframe')!.focus());
  await page.keyboard.type('?');
  // Each of the two rounds left `Hi!`, and the letters typed while closed are missing, as they
  // went to the board.
  await expect.poll(written).toBe('Hi!Hi!?');
});

test('a right press offers what can be done with the text there', async () => {
  const { core, page, assistant } = await start({
    framed: true,
    prepare: async (core) => (await core.conversations()).push(conversationOf('Lamps', [{ text: 'Take **brass**.' }])),
  });
  const offered = () => texts('[aria-label=Text] button:enabled');
  const choose = (entry: string) => assistant.click(`[aria-label=Text] >> text=${entry}`);
  // A double click selects the word, so the menu has something to copy. In a reply there is
  // nothing to cut or paste.
  await assistant.locator('strong', { hasText: 'brass' }).dblclick();
  await assistant.locator('strong', { hasText: 'brass' }).click({ button: 'right' });
  expect(await offered()).toEqual(['Copy', 'Select All']);
  await choose('Copy');
  await expect.poll(() => core.now.clipboard).toMatchObject({ text: 'brass', html: expect.stringContaining('brass') });

  await field().fill('Thin rim');
  await field().click({ button: 'right' });
  // `fill` leaves nothing selected, so neither Cut nor Copy is offered. After Select All the menu
  // has to be opened again to reach Cut.
  expect(await offered()).toEqual(['Paste', 'Select All']);
  await choose('Select All');
  await field().click({ button: 'right' });
  await choose('Cut');
  await expect.poll(written).toBe('');
  expect(core.now.clipboard).toMatchObject({ text: 'Thin rim' });
  await field().click({ button: 'right' });
  await choose('Paste');
  await expect.poll(written).toBe('Thin rim');
  // Pasting from the menu has to be a step the browser can undo, as if it had been typed.
  await page.keyboard.press('Control+z');
  expect(await written()).toBe('');
});

test('a conversation that is too large to move stays, and says why', async () => {
  const { page } = await start({
    prepare: ({ now }) => {
      const attachments = [{ kind: 'text', name: 'rail.md', text: 'x'.repeat(32_000_000) }];
      // Set before the page opens, as the view a window of its own takes over, so the 32,000,000
      // characters needn't go through the file field.
      Object.assign(now, { view: { attachments }, isDetached: true });
    },
  });
  await page.waitForSelector('.attachment');
  const sentence = 'Assistant view is too large to move. Remove an attachment first.';
  // As the core asks when the window is to close.
  await expect(page.evaluate('assistantSurface.snapshot()')).rejects.toThrow(sentence);
  // The refusal has to reach the user as well as whoever asked for the snapshot.
  await expect.poll(() => texts('#banner')).toEqual([sentence]);
});

test.each([1, 2, 3])(
  'whatever was pressed, the next word is written whole (%i of 3)',
  { timeout: 300_000 },
  async (at) => {
    const { assistant, page, core } = await start();
    core.now.clipboard = { text: 'brass' };
    const all = await core.conversations();
    // The walk is divided over three tests, each with its own page and time limit. Entries whose
    // names begin with the words in `leaveOut` are not pressed.
    const faults = await walk({
      ...{ page, frame: assistant, within: 'body', isWritten: true, leaveOut: /^(Pop out|Dock|Collapse|Link)/ },
      part: [at, 3],
      async reset() {
        const said = [{ role: 'user', text: 'Hi' }, { text: 'The bowl' }] as const;
        // Emptied and filled in place, because the core goes on using this very array. A new one
        // would change nothing for the page.
        all.splice(0, all.length, conversationOf('Halden', [...said]), conversationOf('Oak', []));
        await page.reload();
        await assistant.click('#prompt:enabled');
      },
    });
    expect(faults).toEqual([]);
  },
);

test('whoever waits for the user is in the list, and a way leads there', async () => {
  const { core, assistant } = await start({ viewport: { width: 900, height: 640 } });
  const sessions = await core.conversations();
  await field().fill('One');
  await expect.poll(() => sessions.length).toBe(1);
  await assistant.click('#toggleSidebar');
  await assistant.click('#new');
  await expect.poll(() => sessions.length).toBe(2);
  // A new conversation is put before the older ones, so the one begun first is now the second.
  const [, first] = sessions;
  first!.title = 'Lamps';
  // Changing the stored object tells the page nothing. The event brings it the new title, which
  // the button below has to name.
  core.publish('mara', 'session', { session: first! });
  core.publish('mara', 'approval', {
    id: 'a',
    sessionId: first!.id,
    title: 'Delete 3 notes',
    kind: 'permissions',
    details: {},
  });
  await assistant.locator('#sessions > .waiting', { hasText: 'Needs your input' }).waitFor();
  await assistant.getByRole('button', { name: '“Lamps” needs your input' }).click();
  await assistant.locator('.approval', { hasText: 'Delete 3 notes' }).waitFor();
});

test('new colours show as soon as the board tells of them', async () => {
  const { core, page } = await start();
  core.now.theme = { '--canvas-surface': '#202122', '--canvas-bg': '#17191e' };
  // The event carries no colours. It only makes the page ask for them, and both being dark has to
  // turn the whole page to the dark scheme.
  core.publish('mara', 'account', {});
  const ground = () => page.evaluate(() => getComputedStyle(document.documentElement).colorScheme);
  await expect.poll(ground).toBe('dark');
});

test('a history that can’t be read leaves the choice to begin anew', async () => {
  const { core, assistant, page } = await start();
  // Damaged only after a good start, so it is the reload that meets the unreadable history.
  core.now.isDamaged = true;
  await page.reload();
  await assistant.getByRole('button', { name: 'Begin anew' }).click();
  await assistant.waitForSelector('#prompt:enabled');
  await expect.poll(() => assistant.locator('#banner').isVisible()).toBe(false);
});

test('Escape closes the list that lies over the conversation, and then the assistant', async () => {
  const { assistant, page, told } = await start({ framed: true });
  await assistant.click('#toggleSidebar');
  // Typed without a click before it: opening the list has to put the keyboard in its search field,
  // and closing it has to give it back to the prompt.
  await page.keyboard.type('oak');
  await expect.poll(() => assistant.inputValue('#search')).toBe('oak');
  await page.keyboard.press('Escape');
  expect(await assistant.isVisible('#search')).toBe(false);
  expect(await told('collapse')).toEqual([]);
  await page.keyboard.type('Hi');
  await expect.poll(written).toBe('Hi');
  await page.keyboard.press('Escape');
  await expect.poll(() => told('collapse')).toHaveLength(1);
});
