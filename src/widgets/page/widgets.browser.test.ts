/*
 * Drives the board's page in a real browser, with widgets that run in real frames. The actions and
 * the page handler come from the widget service itself: calls to `board.widgets` cross over
 * through `askService`, and a frame's page comes from the handler that the service gives to
 * `serve`. All tests share one page, one service and one profile folder, and each puts its own
 * items on the board with `board.show`. What a test leaves behind, such as a picture, a library
 * entry or an open dialog, is still there for the next.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, afterEach, expect, test } from 'vitest';
import { asPage } from '../../../tests/as-page.ts';
import { openBoard } from '../../../tests/board.ts';
import { prepare } from '../../../tests/page.ts';
import { item } from '../../../tests/small-scene.ts';
import type { Item, Widget } from '../../model/scene.ts';
import { privateAddress } from '../../platform/frames.ts';
import type { Host, HostWindow, SchemeRequest } from '../../platform/host.ts';
import { setup } from '../core/widgets.ts';

/**
 * These three exist only in the page. The names must match the keys given to `openBoard`, because
 * functions sent with `page.evaluate` use them as globals there.
 */
declare const steps: typeof import('../../canvas/page/board/steps.ts');
declare const undoing: typeof import('../../canvas/page/board/history.ts');
declare const camera: typeof import('../../canvas/page/board/camera.ts');

const folder = '../src/canvas/page/board';
const board = await openBoard({
  steps: `${folder}/steps.ts`,
  undoing: `${folder}/history.ts`,
  camera: `${folder}/camera.ts`,
});
const { page } = board;

// The core's own service behind the page.
const profile = mkdtempSync(join(tmpdir(), 'widgets-'));
afterAll(() => rmSync(profile, { recursive: true }));
/**
 * Gets its value when the service calls `serve`. The route below reads it only once a frame asks
 * for its page.
 */
let load: (request: SchemeRequest) => Promise<{ status: number; headers: object; body?: unknown }>;
const serve: Host['serve'] = (_, handler) => (load = handler);
const service = setup({ serve }, profile);
const ask = asPage(service.actions);
// A window with just the members given here, hence the cast. A picture of a widget is taken from a
// screenshot of the test page, so anything that covers the widget would be in it.
service.attach({
  on: () => () => {},
  evaluate: async () => [1360, 900],
  capture: () => page.screenshot(),
} as Partial<HostWindow> as HostWindow);
// A rejected action crosses to the page as data, with only the message of its error, and not as a
// rejection of the exposed function.
await page.exposeFunction('askService', (action: string, data: unknown) =>
  ask(action, data).then(
    (value) => ({ ok: true, value }),
    (error) => ({ ok: false, error: error.message }),
  ),
);
// A frame's page is answered from here and not from the network. The address is first turned into
// the form that the service's handler takes.
await page.route('http://vqwidget-*/**', async (route) => {
  const { status, headers, body } = await load({ method: 'GET', url: privateAddress(route.request().url()) });
  await route.fulfill({ status, headers: headers as Record<string, string>, body: String(body) });
});
// This function runs in the page, so it can use nothing of this file; its own `page` is the global
// object there. Only `widgets` is replaced, and every other name still reaches the board that was
// there before.
await prepare(page, () => {
  const page = globalThis as unknown as { askService: unknown; board: object };
  const others = page.board;
  const get = (_: object, name: string) => (name === 'widgets' ? page.askService : Reflect.get(others, name));
  Object.assign(page, { __quillfenSecret: 'test', board: new Proxy(others, { get }) });
});

/**
 * `code` changes parts of the widget and `fields` parts of the item. The fields are spread last
 * and win, so `{ id: 'other', x: 800 }` gives a second widget beside the first.
 */
const widget = (code: Partial<Widget> = {}, fields: Partial<Item> = {}): Item =>
  item('w', {
    ...{ type: 'note', name: 'Tally', x: 300, y: 200, w: 480, h: 360 },
    widget: { version: 1, html: '', css: '', js: '', ...code },
    ...fields,
  });
/**
 * The last item of the scene, which is where a newly made one is found.
 */
const record = async () => (await board.scene()).items.at(-1)!;
const undoSteps = () => page.evaluate(() => steps.past.length);
/**
 * Needs exactly one match: with two widgets on the board that both offer the button, the click
 * would fail.
 */
const press = (label: string) =>
  page.locator('.widget-reference').getByRole('button', { name: label, exact: true }).click();
/**
 * Looked up anew at each use, so it may be made before any widget runs and also finds the frame of
 * a later one.
 */
const frame = page.frameLocator('.widget-body iframe');
const isRunning = async () => (await page.locator('.widget-body iframe').count()) === 1;

// Emptying the list keeps a fault from failing the next test too. A test that expects a fault must
// take it out itself before it ends.
afterEach(() => expect(board.faults.splice(0)).toEqual([]));

test('a widget is drawn, written, run and finished', async () => {
  await board.show({});
  await page.dispatchEvent('#widgets-open', 'click');
  await board.drag({ x: 300, y: 200 }, 50, 40);
  expect(await record()).toMatchObject({ x: 300, y: 200, w: 100, h: 80, name: 'Widget', text: 'Widget: Widget' });
  // Nothing was clicked after the drag: a new widget is ready for typing at once.
  await page.keyboard.type('hello');
  // Whoever closes the window now keeps it, and has one step to undo.
  expect([(await record()).widget!.html, await undoSteps()]).toEqual(['hello', 1]);
  await page.keyboard.press('Tab');
  expect(await undoSteps()).toBe(2);
  // The card is larger than the widget, and has the place of its handles until it is done.
  const handle = page.locator('.item-handles > .resize-handle[data-corner="se"]');
  await handle.waitFor({ state: 'hidden' });
  await press('Preview');
  await handle.waitFor();
  await press('Code');
  await handle.waitFor({ state: 'hidden' });

  await board.show({ items: [widget()] });
  await page.getByLabel('HTML code').fill('<b>0</b>');
  // Leaving one text stores it, and the press that leaves it still counts.
  await press('JavaScript');
  // Typed without a click into the editor, because the press on its tab has already put the cursor
  // there.
  await page.keyboard.type("onclick = () => document.querySelector('b').textContent++");
  await press('Preview');
  // One step for the HTML and one for the JavaScript. Preview adds none and leaves the appearance
  // unset; only Done writes it.
  expect([await undoSteps(), (await record()).widget!.presentation]).toEqual([2, undefined]);
  await frame.locator('b').click();
  await press('Done');
  expect((await record()).widget).toMatchObject({ html: '<b>0</b>', presentation: 'frame' });
  // Still 1 and not 0: Done keeps the frame that was running, as a new one would have started to
  // count again.
  expect(await frame.locator('b').textContent()).toBe('1');
});

test('a finished widget waits to be resumed, and stops when it is out of view', async () => {
  await board.show({ items: [widget({ html: 'Hello', presentation: 'frame' })] });
  expect(await isRunning()).toBe(false);
  await page.hover('.widget-body');
  await press('Resume');
  await frame.getByText('Hello').waitFor();
  // The card spans 300 to 780 across, so a move of 2000 takes it out of the window, and the
  // observer of its element stops it. Moving back doesn't start it again.
  await page.evaluate(() => camera.moveCamera({ x: 2000, y: 0, z: 1 }));
  await expect.poll(isRunning).toBe(false);
  await page.evaluate(() => camera.moveCamera({ x: 0, y: 0, z: 1 }));
  await page.getByText('Resume').waitFor();
});

test('the picture that the user has set shows until the widget runs again', async () => {
  const items = [widget({ html: 'Hello', presentation: 'frame' })];
  await board.show({ items });
  await press('Resume');
  await frame.getByText('Hello').waitFor();
  await page.locator('.widget-reference > header').getByLabel('Set thumbnail').click();
  // The message comes only after the picture is stored. Showing the items any sooner could take
  // the frame off the page, and then the picture is dropped.
  await page.getByText('Widget thumbnail saved.').waitFor();
  await board.show({ items });
  await page.getByAltText('Last widget preview').waitFor();
  expect(await isRunning()).toBe(false);
});

test('what lies over the board is in no picture of a widget', async () => {
  const cover = await page.evaluateHandle(() => document.createElement('aside'));
  await cover.evaluate((panel) => {
    // The panel begins at 700 and the card ends at 780, so the rightmost points that are probed
    // hit the panel and no picture is taken. The middle of the header, near 540, stays free for
    // the right click.
    Object.assign(panel.style, { position: 'fixed', inset: '0 0 0 700px', zIndex: '1000' });
    document.body.append(panel);
  });
  // An id of its own keeps this widget apart from "w", which got a picture in the test above.
  await board.show({ items: [widget({ html: 'Hello', presentation: 'frame' }, { id: 'covered' })] });
  await press('Resume');
  await frame.getByText('Hello').waitFor();
  await page.click('.widget-reference > header', { button: 'right' });
  await page.getByRole('menuitem', { name: 'Pause' }).click();
  await page.getByText('Resume').waitFor();
  expect(await page.getByAltText('Last widget preview').count()).toBe(0);
  await cover.evaluate((panel) => panel.remove());
});

test('undo leaves a running widget alone unless it changes its code', async () => {
  await board.show({ items: [widget({ html: 'One', presentation: 'frame' })] });
  await page.hover('.widget-body');
  await press('Resume');
  await frame.getByText('One').waitFor();
  await board.drag({ x: 400, y: 215 }, 50, 0);
  await page.evaluate(() => undoing.undo());
  // The drag by the header made one step and undo took it back. The code was the same throughout,
  // so the frame stays.
  expect([await undoSteps(), await isRunning()]).toEqual([0, true]);
});

test('a widget is finished again when that is redone, or done by a colleague', async () => {
  await board.show({ items: [widget({ html: 'One' })] });
  await press('Done');
  await frame.getByText('One').waitFor();
  await page.evaluate(() => undoing.undo());
  await page.getByLabel('HTML code').waitFor();
  await page.evaluate(() => undoing.redo());
  // Done runs the widget straight away, but the same change arriving through redo only finishes
  // it, and it waits for Resume.
  await page.getByText('Resume').waitFor();
});

test('another widget of the library takes the place of this one, in one step', async () => {
  const code: Widget = { version: 1, html: 'Other', css: '', js: '', presentation: 'content' };
  await ask('saveToLibrary', { name: 'Other', group: '', code });
  await board.show({ items: [widget({ html: 'Mine' })] });
  await press('My widgets');
  await page.click('dialog[open] >> text=Other');
  const appearance = () => page.getByLabel('Finished appearance').inputValue();
  await expect.poll(() => page.getByLabel('HTML code').inputValue()).toBe('Other');
  expect(await record()).toMatchObject({ name: 'Other', widget: code });
  expect(await appearance()).toBe('content');
  await page.evaluate(() => undoing.undo());
  // "Mine" has no appearance stored, and the field shows "frame" for that. Code, appearance and
  // name all come back with the one undo.
  expect([await page.getByLabel('HTML code').inputValue(), await appearance()]).toEqual(['Mine', 'frame']);
  expect([await undoSteps(), await page.textContent('.widget-name')]).toEqual([0, 'Tally']);
});

test('a widget is renamed at its title, and not while it is locked', async () => {
  await board.show({ items: [widget()] });
  await page.dblclick('.widget-name');
  await page.keyboard.type('Counter');
  await page.keyboard.press('Enter');
  expect(await record()).toMatchObject({ name: 'Counter', text: 'Widget: Counter' });
  await board.show({ items: [widget({}, { locked: true })] });
  await page.getByLabel('HTML code').click();
  await page.keyboard.type('x');
  expect(await page.getByLabel('HTML code').inputValue()).toBe('');
  await press('Done');
  expect(await page.textContent('#toast')).toBe('Unlock this widget to edit it.');
  // The refusal counts as a fault, so it is taken out here before the check after the test.
  expect(board.faults.splice(0)).toHaveLength(1);
});

test('the second press of a double click, on a button that has just appeared, agrees to nothing', async () => {
  const js = "onclick = () => quillfen.request({ prompt: 'Sort my files' });";
  await board.show({ items: [widget({ html: 'Press', js, presentation: 'frame' })] });
  await page.hover('.widget-body');
  await press('Resume');
  await page.evaluate(() => {
    // Presses the button in the same moment that the dialog opens, sooner than a hand could. It
    // stops watching first, so there is just one press. Attributes are watched because a dialog
    // opens by its `open` attribute.
    const watch = new MutationObserver(() => {
      const agree = document.querySelector<HTMLElement>('dialog[open] .primary');
      if (!agree) return;
      watch.disconnect();
      agree.click();
      Object.assign(globalThis, { hasPressed: true });
    });
    watch.observe(document.body, { childList: true, subtree: true, attributes: true });
  });
  await frame.getByText('Press').click();
  await page.waitForFunction(() => 'hasPressed' in globalThis);
  expect(await page.locator('dialog[open]').count()).toBe(1);
  await page.keyboard.press('Escape');
});

test('a double click answers the request of one widget, not that of the next one beneath it', async () => {
  const js = "quillfen.request({ prompt: 'Sort my files' });";
  const code = { html: 'Press', js, presentation: 'frame' } as const;
  await board.show({ items: [widget(code), widget(code, { id: 'other', x: 800 })] });
  // Sent straight to each element, since the dialog of the first widget may already lie over the
  // second.
  for (const id of ['w', 'other']) await page.locator(`[data-id=${id}]`).getByText('Resume').dispatchEvent('click');
  await expect.poll(() => page.locator('dialog[open]').count()).toBe(2);
  // Gives the buttons time to accept a press; right after they appear they ignore it, and the
  // double click would prove nothing.
  await page.waitForTimeout(500);
  await page.getByText('Cancel').last().dblclick();
  expect(await page.locator('dialog[open]').count()).toBe(1);
  await page.keyboard.press('Escape');
  // The widget's own script doesn't catch it.
  await expect.poll(() => board.faults.splice(0)).toEqual(['Request cancelled.']);
});

test('the assistant hears of a widget only what the user has agreed to', async () => {
  // Acts only on messages with `ask`, so the board's results pass it by. The body then shows the
  // answer or the error's message, which is how the test reads it.
  const js = `onmessage = ({ data }) => data.ask !== undefined && quillfen.request({ prompt: data.ask, email: 1, board: true })
    .then((value) => JSON.stringify(value), (error) => error.message).then((text) => (document.body.textContent = text));`;
  await board.show({ items: [widget({ html: 'Ready', js, presentation: 'frame' })] });
  await page.hover('.widget-body');
  await press('Resume');
  await frame.getByText('Ready').waitFor();
  const ask = (prompt: string) =>
    page.evaluate((ask) => document.querySelector('iframe')!.contentWindow!.postMessage({ ask }, '*'), prompt);
  const answer = (text: string) => frame.getByText(text, { exact: true }).waitFor();

  for (const prompt of [' ', 'x'.repeat(12_001)]) {
    await ask(prompt);
    await answer('Invalid Assistant request.');
  }
  await ask('Sort my files');
  await page.getByText('Tally wants to use Assistant').waitFor();
  const uses = 'Includes this board as context. Linked services may be read to prepare a proposal.';
  expect(await page.textContent('dialog[open] p')).toContain(uses);
  // The first request is still waiting for the user. The second is refused at once and leaves the
  // dialog of the first open, to be agreed to below.
  await ask('Again');
  await answer('Wait before starting another request.');
  await page.waitForTimeout(500);
  await page.click('text=Run request');
  await answer('Kestle is not enabled for this account.');
});
