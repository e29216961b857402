/*
 * Drives the composer in a real page and checks what reaches the `board` object that the page is
 * given. Keys typed into the field pass through drafts, uploads and outgoing messages to
 * `board.chat`, which notes each request in `asked` and takes its answer from `answers`. Tests
 * read `asked` back, or look at the field, to see the outcome. All of them share one page, so
 * `beforeEach` has to clear its state and build a new composer before each.
 */
import { beforeEach, expect, test } from 'vitest';
import { openPage } from '../../../../tests/page.ts';

/**
 * These names exist inside the page alone: use them in callbacks given to `page.evaluate`, not in
 * the test's own scope.
 */
declare const state: typeof import('../state.ts');
declare const composer: typeof import('./composer.ts');
declare const drafts: typeof import('./drafts.ts');
declare const outgoing: typeof import('./outgoing.ts');
declare const uploads: typeof import('./uploads.ts');
type Asked = { action: string; data: { [field: string]: unknown } };
type Answers = Record<string, ((data: object) => unknown) | undefined>;
/** What the page has asked, and how it is answered where the usual won't do. */
declare const asked: Asked[];
declare const answers: Answers;

const page = await openPage(
  import.meta.url,
  {
    state: '../state.ts',
    composer: './composer.ts',
    drafts: './drafts.ts',
    outgoing: './outgoing.ts',
    uploads: './uploads.ts',
  },
  {
    // `chat` closes over these two objects, and the tests reach the same ones through
    // `globalThis`. They must be emptied in place, since a new array or object would go unnoticed
    // by `chat`.
    before: () => {
      const asked: Asked[] = [];
      const answers: Answers = {};
      // Gives Mara m0, who is also `me`, Matteo m1 and Ilse m2.
      const members = ['Mara', 'Matteo', 'Ilse'].map((name, at) => ({ id: `m${at}`, name, avatar: '' }));
      const chat = async (action: string, data: Asked['data']) => {
        // Noted before it is answered, so attempts that fail are counted too.
        asked.push({ action, data });
        try {
          const value = await answers[action]?.(data);
          return { ok: true, value: value ?? (action === 'members' ? { members, me: 'm0' } : {}) };
        } catch (error) {
          // An answer that throws becomes a refusal with its message, which is how a test plays a
          // failing service.
          return { ok: false, error: (error as Error).message };
        }
      };
      Object.assign(globalThis, { asked, answers, board: { chat, direct: chat, filePath: async () => '' } });
    },
  },
);
const input = page.locator('[contenteditable]');
const messages = () => page.evaluate(() => asked.filter(({ action }) => action === 'send').map(({ data }) => data));
const open = (id: string, thread?: string) =>
  page.evaluate(
    ([id, thread]) => {
      state.setContext({ id: id!, name: id! });
      state.setThread(thread);
    },
    [id, thread] as const,
  );

beforeEach(async () => {
  await page.evaluate(() => {
    asked.length = 0;
    for (const action of Object.keys(answers)) delete answers[action];
    drafts.clearDrafts();
    outgoing.clearOutgoing();
    document.body.replaceChildren(composer.makeComposer().element);
    state.setContext(undefined);
  });
  await open('kiln');
  // The keyboard writes to whatever has the focus, and the field has just been made anew.
  await input.click();
});

test('Enter sends what was styled as markup, and Shift+Enter goes on below', async () => {
  await page.keyboard.type('so ');
  await page.keyboard.press('Control+b');
  await page.keyboard.type('soft');
  await page.keyboard.press('Shift+Enter');
  await page.keyboard.type('now');
  await page.keyboard.press('Enter');
  // Bold stays on across the line break, but the marks close and open again on each line.
  await expect.poll(messages).toMatchObject([{ boardId: 'kiln', text: 'so **soft**\n**now**', files: [], gif: null }]);
  expect(await input.textContent()).toBe('');
  // An empty draft and one of mere spaces both count as unwritten, so the count stays at one.
  await page.keyboard.press('Enter');
  await page.keyboard.type('  ');
  await page.keyboard.press('Enter');
  expect(await messages()).toHaveLength(1);
});

test('what could not be sent keeps its words, and goes again under the same id', async () => {
  await page.evaluate(() => {
    answers['send'] = () => {
      throw new Error('No connection.');
    };
  });
  await page.keyboard.type('Friday at ten');
  await page.keyboard.press('Enter');
  const waiting = () => page.evaluate(() => outgoing.outgoingIn('kiln', undefined));
  await expect.poll(waiting).toMatchObject([{ text: 'Friday at ten', failed: true, inFlight: false }]);
  await page.evaluate(async () => {
    delete answers['send'];
    const [message] = outgoing.allOutgoing();
    // The first call marks the message as in flight before it waits for anything, so the second
    // returns at once. The call after them finds it already sent.
    await Promise.all([outgoing.deliver(message!), outgoing.deliver(message!)]);
    await outgoing.deliver(message!);
  });
  const sent = await messages();
  // One request that failed and one that went through; the three calls above add just one.
  expect(sent).toHaveLength(2);
  expect(sent[1]).toEqual(sent[0]);
  // A sent message stays among the outgoing ones until its id is reported as arrived.
  await page.evaluate((id) => outgoing.arrived([id as string]), sent[0]!['id']);
  expect(await waiting()).toEqual([]);
});

test('a list goes on with the next line, and what is too long for a message stays in the draft', async () => {
  await page.keyboard.type('• rim');
  await page.keyboard.press('Shift+Enter');
  await page.keyboard.type('foot');
  await page.keyboard.press('Enter');
  await expect.poll(messages).toMatchObject([{ text: '• rim\n• foot' }]);
  // 4 × 10,001 makes 40,004 characters, four more than a message may have.
  await page.keyboard.insertText('long'.repeat(10_001));
  await page.keyboard.press('Enter');
  expect(await page.evaluate(() => state.status)).toEqual({
    text: 'A message has at most 40,000 characters.',
    isError: true,
  });
  // `send` returns before it empties the draft, so nothing of the text is lost.
  expect((await input.textContent())?.length).toBe(40_004);
  expect(await messages()).toHaveLength(1);
});

test('each conversation and each thread has a draft of its own', async () => {
  await page.keyboard.type('for all');
  await open('kiln', 'root');
  await input.click();
  await page.keyboard.type('for the thread');
  await open('glaze');
  expect(await input.textContent()).toBe('');
  await open('kiln', 'root');
  expect(await input.textContent()).toBe('for the thread');
  await open('kiln');
  expect(await input.textContent()).toBe('for all');
});

test('a name behind an @ is chosen with the keys, and reaches that person', async () => {
  await page.keyboard.type('ask @ma');
  const names = page.locator('.mention-list button');
  await expect.poll(() => names.allTextContents()).toEqual(['Mara', 'Matteo']);
  await page.keyboard.press('ArrowDown');
  // While the list is open, Enter picks a name instead of sending.
  await page.keyboard.press('Enter');
  expect(await input.textContent()).toBe('ask @Matteo ');
  expect(await names.count()).toBe(0);
  await page.keyboard.type('and @Ilse');
  // Closes the list without a choice, so that the next Enter sends. Ilse's m2 is therefore found
  // in the text alone, while Matteo was chosen.
  await page.keyboard.press('Escape');
  await page.keyboard.press('Enter');
  await expect.poll(messages).toMatchObject([{ text: 'ask @Matteo and @Ilse', mentions: ['m1', 'm2'] }]);
});

const file = (id: string, more: object = {}) => ({ id, name: `${id}.pdf`, size: 10, ...more });

test('a file that is taken out while it is on its way stays out, and the rest goes along', async () => {
  const done = page.evaluate(
    async (files) => {
      const [pending, arrived, other] = files;
      answers['upload'] = (data) => {
        const { requestId } = data as { requestId: string };
        const tell = (record: object) => uploads.heardProgress({ boardId: 'kiln', requestId, ...record } as never);
        // Progress is told while the request is still unanswered, so both files are in the draft
        // when the first is removed.
        tell({ pending });
        tell({ pending: other });
        document.querySelector<HTMLElement>('[aria-label="Remove a.pdf"]')!.click();
        // The file comes back under another id, `served` in place of `a`. Its removal has to hold
        // for the new id as well, and for the final answer, which lists it again.
        tell({ pending: { ...arrived, uploading: true }, replaces: pending!.id });
        tell({ completed: arrived });
        return [arrived, { ...other, uploading: undefined }];
      };
      await uploads.upload(['/a.pdf', '/b.pdf']);
    },
    [file('a', { uploading: true }), file('served'), file('b', { uploading: true })],
  );
  await done;
  expect(await page.locator('.bc-tag').allTextContents()).toEqual(['b.pdf10 B']);
  await input.click();
  await page.keyboard.press('Enter');
  // A file is enough for a message, even without text.
  await expect.poll(messages).toMatchObject([{ text: '', files: ['b'] }]);
});

test('nothing is sent before its files have arrived; when they can not, the draft goes on without them', async () => {
  await page.keyboard.type('see');
  await page.evaluate(
    (pending) => {
      answers['upload'] = async (data) => {
        const { requestId } = data as { requestId: string };
        uploads.heardProgress({ boardId: 'kiln', requestId, pending });
        // Keeps the upload under way until the test sends `fail`.
        await new Promise((done) => addEventListener('fail', done, { once: true }));
        throw new Error('Could not attach a.pdf: The disk is full.');
      };
      // Not awaited: `evaluate` would otherwise wait for an event that comes only later.
      void uploads.upload(['/a.pdf']);
    },
    file('a', { uploading: true }),
  );
  await expect.poll(() => page.locator('.bc-uploading').count()).toBe(1);
  await page.keyboard.press('Enter');
  // Meanwhile the user looks elsewhere.
  await open('glaze');
  // The upload fails while glaze is shown, yet it is kiln's draft that must lose the file.
  await page.evaluate(() => dispatchEvent(new Event('fail')));
  await open('kiln');
  await expect.poll(() => page.locator('.bc-tag').count()).toBe(0);
  // The early Enter was turned down, not put off: nothing goes out by itself once the upload has
  // ended.
  expect(await messages()).toEqual([]);
  await input.click();
  await page.keyboard.press('Enter');
  await expect.poll(messages).toMatchObject([{ text: 'see', files: [] }]);
});

test('with its first letter the field no longer says what it is for, and does so again once it is empty', async () => {
  const isEmpty = () => input.getAttribute('data-empty');
  await page.keyboard.type('F');
  // The attribute holds a word, written anew from the draft's text at each drawing.
  expect(await isEmpty()).toBe('false');
  await page.keyboard.press('Backspace');
  expect(await isEmpty()).toBe('true');
});
