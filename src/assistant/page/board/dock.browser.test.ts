/*
 * Drives the mounted dock in a real browser page, with the core's answers and the conversation's
 * page both faked. Tests play the core through `tell`, `detached` and `refusal`, and the page in
 * the frame through `say`; `heard` gives back what the dock has posted to it. All tests share one
 * browser page, so each begins with the dock mounted anew. What crosses between frame and board
 * arrives later and is polled for, while what `tell` changes directly can be read at once.
 */
import { beforeEach, expect, test } from 'vitest';
import { openBoard } from '../../../../tests/board.ts';
import { prepare } from '../../../../tests/page.ts';
import type { SurfaceNews, WorkNews } from '../../bridge.ts';

/**
 * These and the variables below are globals of the browser page: only functions that run there may
 * use them.
 */
declare const dock: typeof import('./dock.ts');
declare const notices: typeof import('../../../page/toast.ts');
declare const boardScene: typeof import('../../../canvas/page/board/scene.ts');
/** What the core tells, and whether the conversation has a window of its own. */
declare let tell: (news: SurfaceNews | WorkNews | { stage: string }) => void;
/**
 * The faked core reads both at each call, so a change counts from the next question on.
 */
declare let detached: boolean;
declare let refusal: string;

const view = await openBoard({ dock: '../src/assistant/page/board/dock.ts', notices: '../src/page/toast.ts' });
const { page } = view;
/**
 * Nothing has to listen at this address, as the route below answers for it. It has to match the
 * url that the faked core gives, from which the dock takes the only origin it posts to and hears.
 */
const origin = 'http://127.0.0.1:9';
// The conversation's page: it keeps what it hears.
await page.route(`${origin}/**`, (route) =>
  route.fulfill({
    contentType: 'text/html',
    body: `<!doctype html><textarea></textarea><script>
      heard = []; onmessage = ({ data }) => heard.push(data);
      say = (type, more) => parent.postMessage({ type: 'quillfen-' + type, ...more }, '*');
    </script>`,
  }),
);
await prepare(page, () => {
  const rest = board;
  Object.assign(globalThis, { detached: false, refusal: '' });
  // Has to be in place before the dock mounts, which asks for the conversation's page and
  // subscribes to progress straight away.
  const own: Partial<typeof board> = {
    ai: (async () =>
      refusal
        ? { ok: false, error: refusal }
        : {
            ok: true,
            value: { url: 'http://127.0.0.1:9/#secret', detached, work: { busy: false, waits: false } },
          }) as unknown as typeof board.ai,
    kestleEntitlement: async () => ({ ok: true, value: true }),
    onAssistantProgress(listener) {
      tell = listener as typeof tell;
      return () => {};
    },
  };
  // What `own` lacks still comes from the board as it was, so the rest of the page keeps working.
  const both = new Proxy(rest, { get: (_, name) => Reflect.get(own, name) ?? Reflect.get(rest, name) });
  Object.assign(globalThis, { board: both });
  document.body.classList.add('controls-pinned');
  // A load event doesn't bubble, so only a capturing listener on the document sees that of the
  // frame.
  document.addEventListener('load', ({ target }) => (target as Element).classList.add('loaded'), true);
});

beforeEach(async () => {
  await view.show('a300,300');
  // The flags are reset before mounting, since mounting already asks the core. Unmounting comes
  // first because a panel that exists would just be answered again, with its old frame and queue.
  await page.evaluate(() => {
    dock.unmountAssistant();
    [detached, refusal] = [false, ''];
    document.documentElement.dataset['kestleAccess'] = 'true';
    dock.mountAssistant();
  });
});

/**
 * Waits for the loaded mark, as `say` and `heard` don't exist before the frame's script has run.
 * Attached is enough, for the frame is built while the conversation is still closed. Call it again
 * after a move: the frame is another one then.
 */
const conversation = async () => {
  const element = await page.waitForSelector('#ai-panel iframe.loaded', { state: 'attached' });
  const frame = (await element.contentFrame())!;
  return {
    say: (type: string, more = {}) => frame.evaluate(`say('${type}', ${JSON.stringify(more)})`),
    heard: () => frame.evaluate('heard') as Promise<{ type: string }[]>,
  };
};
const types = (messages: { type: string }[]) => messages.map(({ type }) => type.replace('quillfen-', ''));
/**
 * Leaves out the two classes the panel is built with. The others come in the order they were
 * added, which the expected lists depend on.
 */
const classes = () => page.evaluate(() => [...document.getElementById('ai-panel')!.classList].slice(2));
const status = () => page.textContent('.assistant-bar-copy');

test('accounts that may not use the assistant have none', async () => {
  const opened = page.evaluate(() => {
    // Access is checked before an existing panel is answered, so opening would fail without this
    // too; but the panel mounted before the test would still be found below.
    dock.unmountAssistant();
    document.documentElement.dataset['kestleAccess'] = 'false';
    return dock.openWorkbench();
  });
  await expect(opened).rejects.toThrow('Kestle is not enabled for this account.');
  expect(await page.$('#ai-panel')).toBeNull();
});

test('the page hears what was said before it listened, short of what is long past', async () => {
  const { say, heard } = await conversation();
  await page.evaluate(() => {
    // Each call posts, even when closed. With the layout from the frame's loading that makes 41
    // messages, of which the queue keeps the last 30; the layout at the end is a new one, posted
    // on ready.
    for (let time = 0; time < 40; time++) dock.collapseWorkbench();
  });
  expect(await heard()).toEqual([]);
  await say('ready');
  await expect
    .poll(heard)
    .toEqual([
      ...Array.from({ length: 30 }, () => ({ type: 'quillfen-collapsed' })),
      { type: 'quillfen-layout', embedded: true, expanded: false },
    ]);
});

test('what is typed before the page listens waits for it', async () => {
  const { say, heard } = await conversation();
  // Resolves only after the dock's 700 ms, as the page hasn't said it is ready. The keyboard is
  // then on the section around the frame, which puts the keys in the queue.
  await page.evaluate(() => dock.openWorkbench());
  await page.keyboard.type('First');
  await say('ready');
  // On ready the queue goes out first, then the layout, then this, so by now all the keys have
  // arrived.
  await expect.poll(async () => types(await heard()).at(-1)).toBe('show');
  const keys = (await heard()) as { type: string; key?: string }[];
  expect(keys.map(({ key = '' }) => key).join('')).toBe('First');
});

test('the bar shows what the page tells of itself, in colours that can be read', async () => {
  const { say } = await conversation();
  // Just one of the four may pass: a fill has to be at least 72%, a colour needs six digits, and
  // other names are left out.
  const theme = { '--assistant-fill': '71%', '--assistant-text': '#fff', '--assistant-ink': '#ffffff', color: 'red' };
  await say('state', { state: { busy: true, progress: 'Looking', gmail: { linked: true, email: 'a@b.se' }, theme } });
  await expect.poll(status).toBe('Looking');
  const { style, title } = await page.evaluate(() => ({
    style: document.getElementById('ai-panel')!.style.cssText,
    title: document.querySelector<HTMLElement>('[data-source=gmail]')!.title,
  }));
  // Looks for these names alone, since the dock's place is written to the same style.
  expect([title, style.match(/--assistant-(?:fill|text|ink): [^;]+/g)]).toEqual([
    'Gmail: a@b.se',
    ['--assistant-ink: #ffffff'],
  ]);
  // Merged into the state before, so progress is still 'Looking'; the draft shows because it is no
  // longer busy.
  await say('state', { state: { busy: false, draft: 'Sort the' } });
  await expect.poll(status).toBe('Sort the');
});

test('a message that shows already makes way for the bar', async () => {
  await page.evaluate(() => {
    dock.unmountAssistant();
    notices.toast('Saved. '.repeat(20));
  });
  const below = () => page.evaluate(() => parseFloat(document.getElementById('toast')!.style.bottom));
  await expect.poll(below).toBe(24);
  await page.evaluate(() => dock.mountAssistant());
  await expect.poll(below).toBe(76);
  // As in a table, where the bar stands higher.
  await page.evaluate(() => {
    const bar = Object.assign(document.createElement('div'), { id: 'bar' });
    bar.style.cssText = 'position: fixed; bottom: 0; left: 0; width: 100%; height: 90px';
    document.body.append(bar);
    notices.bottomBars.add(() => document.getElementById('bar'));
  });
  // The bar spans the window, so the dock can't stand beside it and rises from 20 to 90 + 12 =
  // 102. The message rises by the same 82, from 76 to 158.
  await expect.poll(below).toBe(158);
  // Its function stays registered for the tests that follow, but finds no element then and no
  // longer moves the dock.
  await page.evaluate(() => document.getElementById('bar')!.remove());
});

test('it opens, and makes way for the board', async () => {
  const { say, heard } = await conversation();
  await say('ready');
  await page.click('#assistant-bar-open');
  await expect.poll(classes).toEqual(['is-open']);
  await expect.poll(async () => types(await heard())).toContain('show');
  // Typed before the browser has handed over the keyboard.
  const isLeft = await page.evaluate(() => {
    // It has to bubble to reach the section around the frame, and to be cancelable, or
    // dispatchEvent would answer true even though the dock took the key.
    const press = new KeyboardEvent('keydown', { key: 'e', bubbles: true, cancelable: true });
    return document.querySelector('#ai-panel iframe')!.dispatchEvent(press);
  });
  expect(isLeft).toBe(false);
  await expect.poll(heard).toContainEqual({ type: 'quillfen-key', key: 'e', shiftKey: false });
  await page.evaluate(() => {
    const dialog = document.createElement('dialog');
    document.body.append(dialog);
    dialog.show();
    // A press beside the panel closes the conversation, except in a dialog. The listener runs
    // within dispatchEvent, so the classes can be read without polling.
    dialog.dispatchEvent(new PointerEvent('pointerdown', { bubbles: true }));
    dialog.remove();
  });
  expect(await classes()).toEqual(['is-open']);
  // What is being written isn't covered.
  await page.evaluate(() => notices.toast('Saved. '.repeat(20)));
  const edges = ['#toast', '#assistant-conversation'].map((each) => page.locator(each).boundingBox());
  const [notice, talk] = await Promise.all(edges);
  expect(notice!.y + notice!.height).toBeLessThan(talk!.y);
  await say('expand', { expanded: true });
  await expect.poll(classes).toEqual(['is-open', 'is-expanded']);
  // Without a value it toggles, here back to false. The dock remembers this across unmounting, so
  // left on it would show in later tests as well.
  await say('expand');
  await page.mouse.click(200, 700);
  await expect.poll(classes).toEqual(['is-minimized']);
  await page.click('#assistant-bar-open');
  await expect.poll(classes).toEqual(['is-open']);
  await say('collapse');
  await expect.poll(classes).toEqual([]);

  // With the keyboard in the conversation, its page alone hears the keys that close it.
  await page.keyboard.press('Control+Shift+M');
  await expect.poll(heard).toContainEqual({ type: 'quillfen-show', chord: 'Ctrl+Shift+M' });
  // Until the browser has handed the keyboard back, it hears what is meant for the board, too.
  const pen = { press: { type: 'keydown', key: 'b', code: 'KeyB' } };
  // Dropped, as the conversation is open. Messages arrive in order, so once the collapse after it
  // shows, this one has been dealt with and the tool can be checked without polling.
  await say('key', pen);
  await say('collapse');
  await expect.poll(classes).toEqual([]);
  expect(await page.evaluate(() => document.body.dataset['tool'])).not.toBe('pen');
  await say('key', pen);
  await expect.poll(() => page.evaluate(() => document.body.dataset['tool'])).toBe('pen');
});

test('the keyboard goes back to where it was when the conversation closes', async () => {
  const { say } = await conversation();
  await say('ready');
  const focused = () => page.evaluate(() => document.activeElement?.id);
  // The two places the dock tells apart: the bar's own button gets the keyboard back if it had it,
  // otherwise the board does.
  for (const from of ['viewport', 'assistant-bar-open']) {
    await page.focus(`#${from}`);
    await page.keyboard.press('Control+Shift+M');
    await expect.poll(classes).toEqual(['is-open']);
    await expect.poll(() => page.evaluate(() => document.activeElement?.localName)).toBe('iframe');
    await say('collapse');
    await expect.poll(classes).toEqual([]);
    expect(await focused()).toBe(from);
  }
});

test('the page hears once of boards that change quickly', async () => {
  const { say, heard } = await conversation();
  await say('ready');
  await page.evaluate(() => {
    for (const name of ['One', 'Two', 'Three']) boardScene.replaceScene(boardScene.emptyScene(), name);
    // Well beyond the dock's pause of 120 ms, which starts again with each change; a second
    // message would have come by then.
    return new Promise((resolve) => setTimeout(resolve, 400));
  });
  await expect.poll(async () => types(await heard()).filter((type) => type !== 'layout')).toEqual(['context-changed']);
});

test('the conversation leaves for a window of its own, and comes back as a new page', async () => {
  await (await conversation()).say('ready');
  await page.evaluate(() => {
    detached = true;
    tell({ surface: 'popout' });
  });
  expect([await status(), await page.$('#ai-panel iframe')]).toEqual(['Conversation open in its own window', null]);
  // That brings its window to the front.
  await page.click('#assistant-bar-open');
  expect(await classes()).toEqual(['is-detached']);
  await page.evaluate(() => {
    // The answer to this press still says where the conversation was.
    document.getElementById('assistant-bar-open')!.click();
    // The move counted by `tell` makes the dock throw away the answer still under way and ask
    // again. Taken as it is, that answer would mark the conversation as detached and no frame
    // would be built.
    detached = false;
    tell({ surface: 'dock' });
  });
  await (await conversation()).say('ready');
  await expect.poll(classes).toEqual(['is-open']);
});

test('what waits for the user shows on the mark as well, and work also while it goes on in the other window', async () => {
  const { say } = await conversation();
  await say('ready');
  await say('state', { state: { busy: true, progress: 'Looking' } });
  await page.click('#assistant-bar-open');
  // Comes from the core, not the frame, and waiting takes the place of working although the page
  // is still busy.
  await page.evaluate(() => tell({ work: { busy: true, waits: true } }));
  await page.mouse.click(200, 700);
  await expect.poll(classes).toEqual(['is-waiting', 'is-minimized']);
  expect(await page.locator('.assistant-bar-copy').isVisible()).toBe(true);
  expect(await status()).toBe('Needs your input');

  await page.evaluate(() => {
    detached = true;
    tell({ surface: 'popout' });
    tell({ work: { busy: true, waits: false } });
  });
  // Once detached, being busy is read from the core's news, as the frame that told of it is gone.
  expect(await classes()).toEqual(['is-detached', 'is-working']);
  await page.evaluate(() => tell({ work: { busy: false, waits: false } }));
  expect(await classes()).toEqual(['is-detached']);
});

test('why it can not be opened stands in the bar, until it can', async () => {
  await page.evaluate(() => {
    dock.unmountAssistant();
    // Set between the two, because mounting asks at once and its failure is what the bar shows.
    refusal = 'The disk is full.';
    dock.mountAssistant();
  });
  await expect.poll(status).toBe('The disk is full.');
  await page.evaluate(() => (refusal = ''));
  // The failed attempt left no frame, so the press asks again. This page never says it is ready,
  // so the conversation opens only after the 700 ms.
  await page.click('#assistant-bar-open');
  await expect.poll(classes).toEqual(['is-open']);
});
