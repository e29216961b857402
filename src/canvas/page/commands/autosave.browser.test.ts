/*
 * Drives the autosave in a browser page whose bridge records each save and leaves it open until
 * the test answers. A test changes the board, lets time pass, compares what was sent, and then
 * settles the save with success or an error. What the page told the core about unsaved changes is
 * gathered beside it. The tests share one page, so each has to answer its saves and put back the
 * tool and the access it changed.
 */
import { beforeEach, expect, test } from 'vitest';
import { openBoard } from '../../../../tests/board.ts';
import { prepare } from '../../../../tests/page.ts';
import { holdWaits } from '../../../../tests/waits.ts';
import type { Result } from '../../../bridge/bridge.ts';
import type { Scene } from '../../../model/scene.ts';

declare const autosaves: typeof import('./autosave.ts');
declare const boardAccess: typeof import('../board/access.ts');
declare const boardCamera: typeof import('../board/camera.ts');
declare const boardLoad: typeof import('./load.ts');
declare const notation: typeof import('../../../../tests/notation.ts');

const canvas = await openBoard({
  autosaves: '../src/canvas/page/commands/autosave.ts',
  boardAccess: '../src/canvas/page/board/access.ts',
  boardLoad: '../src/canvas/page/commands/load.ts',
});
const { page } = canvas;

/**
 * These live in the page. The saves helper empties sent at each question, while heard is emptied
 * before each test and so tells the whole story of one.
 */
declare const sent: string[];
declare const heard: (boolean | 'view')[];
declare let settle: (result: Result<unknown>) => void;
declare let bring: ((result: Result<unknown>) => void) | undefined;

// A core that answers saves when the test says so.
await prepare(page, () => {
  const last = board;
  const saving = {
    // Boards with few drawings come whole, so the blob parses as one scene. Items become notation
    // and the drawings add their texts, as in “b200 a10 Glaze”. The promise stays open until
    // settle is called, which keeps the save in flight.
    autosave: async (text: Blob) => {
      const scene = JSON.parse(await text.text()) as Scene;
      sent.push([notation.text({ ...scene, annotations: [] }), ...scene.annotations.map(({ text }) => text)].join(' '));
      return new Promise((resolve) => Object.assign(globalThis, { settle: resolve }));
    },
    dirty: (unsaved: boolean | 'view') => void heard.push(unsaved),
    nextDrawings: () => new Promise((resolve) => Object.assign(globalThis, { bring: resolve })),
  };
  // Replaces just the members in saving; all else still reaches the bridge that was there before.
  const bridge = new Proxy(last, { get: (target, name) => Reflect.get(name in saving ? saving : target, name) });
  Object.assign(globalThis, { sent: [], heard: [], board: bridge });
});
const wait = await holdWaits(page, 1000);
/**
 * Takes seconds: pass(2) goes beyond the 1.8 s that a local board waits before it saves, pass(1)
 * doesn't.
 */
const pass = (seconds: number) => wait(seconds * 1000);
/** The boards that were sent since the last question, as notation. */
async function saves(...boards: string[]): Promise<void> {
  await expect.poll(() => page.evaluate(() => sent)).toEqual(boards);
  await page.evaluate(() => void sent.splice(0));
}
/**
 * Success comes without “again”, so no further save is planned unless something new has come
 * meanwhile.
 */
const answer = (error?: string) =>
  page.evaluate((error) => settle(error ? { ok: false, error } : { ok: true, value: { path: null } }), error);
const toast = () => page.evaluate(() => document.getElementById('toast')!.textContent);
/** What the board's tab says beside the name, and its tooltip. */
const tab = () =>
  page.evaluate(() => {
    const tab = document.getElementById('scene-name')!;
    return [tab.lastElementChild!.textContent, tab.title];
  });

beforeEach(async () => {
  await canvas.show('a0 b200');
  await page.evaluate(() => {
    // The title bar comes to a pointer that stays at the upper edge.
    boardCamera.moveCamera({ x: 0, y: 200, z: 1 });
    // Has to come last, or what was told while the board was set up would count as the test's own.
    heard.splice(0);
  });
});

test('the first change decides when the board is saved, and one made meanwhile is saved next', async () => {
  await canvas.drag('a', 10, 0);
  await pass(1);
  // This doesn't restart the timer, which still runs out 1.8 s after the first drag. The save at 2
  // s therefore holds both moves, a20.
  await canvas.drag('a', 10, 0);
  await saves();
  await pass(1);
  await saves('b200 a20');
  await canvas.drag('a', 10, 0);
  await answer();
  await pass(2);
  await saves('b200 a30');
  await answer();
  await pass(60);
  await saves();
  // The first answer brings no false, as a was moved again while that save was under way.
  await expect.poll(() => page.evaluate(() => heard)).toEqual([true, false]);
});

test('a save waits until the hand lets go, but not until the typing ends', async () => {
  await canvas.drag('a', 10, 0);
  await canvas.page.keyboard.press('t');
  const { x, y } = await canvas.at(300, 300);
  await page.mouse.move(x, y);
  await page.mouse.down();
  await page.mouse.move(x + 100, y + 50);
  // The timer runs out at about 1.8 s and 3.6 s, finds the gesture unfinished and starts anew each
  // time.
  await pass(5);
  await saves();
  await page.mouse.up();
  await page.keyboard.type('Glaze');
  await pass(2);
  await saves('b200 a10 Glaze');
  await answer();
  expect(await page.evaluate(() => !!document.querySelector('.inline-text-editor'))).toBe(true);
  // What was given up must not come back with the file.
  await page.keyboard.press('Escape');
  await pass(2);
  await saves('b200 a10');
  await answer();
  await page.keyboard.press('v');
});

test('a team board has something to save as long as a new text is being written', async () => {
  await page.evaluate(() => boardAccess.setAccess('editor'));
  await page.keyboard.press('t');
  await canvas.drag({ x: 300, y: 300 }, 100, 50);
  await page.keyboard.type('Glaze');
  // With access set, the delay is 12 s instead of 1.8 s.
  await pass(13);
  await saves('a0 b200 Glaze');
  await answer();
  await expect.poll(() => page.evaluate(() => heard)).toEqual([true, false, true]);
  await page.keyboard.press('Escape');
  await page.keyboard.press('v');
  // The next tests count on the short delay of a local board.
  await page.evaluate(() => boardAccess.setAccess(undefined));
});

// The waits after a failure are 15 s times a power of two: 15, 30, 60 and 120, and then 120 again,
// since 240 is above the limit. Each round looks half a second before the time and just after it.
// The toast keeps the first sentence, while the tab's tooltip follows the latest.
test('a save that fails is tried again, ever more seldom, and told of once', async () => {
  await canvas.drag('a', 10, 0);
  for (const [seconds, sentence] of [
    [1.8, 'The disk is full.'],
    [15, 'Something else.'],
    [30, 'The disk is full.'],
    [60, 'The disk is full.'],
    [120, 'The disk is full.'],
  ] as const) {
    await pass(seconds - 0.5);
    await saves();
    await pass(0.6);
    await saves('b200 a10');
    await answer(sentence);
    await expect.poll(toast).toBe('The disk is full.');
    await expect.poll(tab).toEqual(['Not saved yet', sentence]);
  }
  await pass(120);
  await saves('b200 a10');
  await answer();
  await expect.poll(async () => (await tab())[0]).toBe(' •');
  await expect.poll(() => page.evaluate(() => heard)).toEqual([true, false]);
});

test('what is new after a failed save is not kept waiting', async () => {
  await canvas.drag('a', 10, 0);
  await pass(2);
  await saves('b200 a10');
  await answer('The disk is full.');
  await expect.poll(toast).toBe('The disk is full.');
  // The first drag replaces the 15 s retry with the usual 1.8 s, and the second doesn't put that
  // off. So nothing is sent after 1 s, and a30 after 2 s.
  for (const x of [20, 30]) {
    await canvas.drag('a', 10, 0);
    await pass(1);
    if (x === 20) await saves();
  }
  await saves('b200 a30');
  await answer();
});

test('what is new is not kept waiting either when a save on the way out has failed as well', async () => {
  await canvas.drag('a', 10, 0);
  await pass(2);
  await saves('b200 a10');
  await answer('No.');
  await expect.poll(() => page.evaluate(() => autosaves.problem)).toBe('No.');
  // Not awaited, since it ends only with the answer below. The retry's timer is still running at
  // this point, and it must go on counting as a retry, or the next drag couldn't cut it short.
  await page.evaluate(() => void autosaves.saveAll().catch(() => {}));
  await saves('b200 a10');
  await answer('Not now.');
  await expect.poll(() => page.evaluate(() => autosaves.problem)).toBe('Not now.');
  await canvas.drag('a', 10, 0);
  await pass(2);
  await saves('b200 a20');
  await answer();
});

test('a board whose view was fitted is saved with it, although nothing else has changed', async () => {
  await page.keyboard.press('f');
  await pass(2);
  await saves('a0 b200');
  // Moved while the save of the view is in flight, so “view” rises to true and a second save
  // follows.
  await canvas.drag('a', 10, 0);
  await answer();
  await pass(2);
  await saves('b200 a10');
  await answer();
  await expect.poll(() => page.evaluate(() => heard)).toEqual(['view', true, false]);
});

test('a file that is behind is written once it is time, and nothing that is new waits for that', async () => {
  await canvas.drag('a', 10, 0);
  await pass(2);
  await saves('b200 a10');
  // The save counts as done, yet another is planned in 100 s. The drag below cancels that wait and
  // is saved after 1.8 s. The second such answer is left to run: nothing at 90 s, a save by 101 s.
  await page.evaluate(() => settle({ ok: true, value: { path: 'a', again: 100_000 } }));
  await expect.poll(async () => (await tab())[0]).toBe(' •');
  await canvas.drag('a', 10, 0);
  await pass(2);
  await saves('b200 a20');
  await page.evaluate(() => settle({ ok: true, value: { path: 'a', again: 100_000 } }));
  await expect.poll(() => page.evaluate(() => heard)).toEqual([true, false, true, false]);
  await pass(90);
  await saves();
  await pass(11);
  await saves('b200 a20');
  await answer();
  await pass(200);
  await saves();
});

test('a board that was only looked at may stay as it is on disk', async () => {
  // Nothing has changed, so the failure is dropped before any sentence is set or retry planned.
  await page.evaluate(() => autosaves.scheduleAutosave());
  await pass(2);
  await saves('a0 b200');
  await answer('This folder is read-only.');
  await pass(60);
  await saves();
  expect(await toast()).not.toBe('This folder is read-only.');
});

test('another board drops what the hand and the keyboard were doing, and the answer that was still to come', async () => {
  await canvas.drag('a', 10, 0);
  await pass(2);
  await saves('b200 a10');
  const { x, y } = await canvas.at(205, 5);
  await page.mouse.move(x, y);
  await page.mouse.down();
  await page.mouse.move(x + 50, y);
  await page.evaluate(() => boardLoad.loadScene({ scene: notation.scene('c0'), assets: [], name: 'Next' }));
  // This answers a save of the board that has left, so its error must neither show nor start a
  // retry.
  await answer('Board changed before saving.');
  await page.mouse.up();
  await pass(60);
  await saves();
  expect(await canvas.text()).toBe('c0');
  expect(await page.evaluate(() => heard)).toEqual([true, false]);
  await expect.poll(() => page.title()).toBe('Next - Quillfen');
});

test('a board whose drawings are still to come is neither edited nor saved', async () => {
  await page.evaluate(() => {
    const scene = notation.scene('a300,300 b500,300');
    boardLoad.loadScene({ scene, assets: [], name: 'Large', drawings: 'large' });
    // Another one could not be opened.
    boardAccess.setOpening(true);
    boardAccess.setOpening(false);
  });
  await canvas.drag('b', 10, 0);
  await page.evaluate(async () => {
    // Called directly, it merely sets the timer again while the board is opening, and the cancel
    // clears that.
    await autosaves.autosave();
    autosaves.cancelAutosave();
  });
  await saves();
  expect(await canvas.text()).toBe('a300,300 b500,300');
  const text = { id: 't', type: 'text', text: 'oak', width: 3, points: [{ x: 300, y: 600 }] };
  // Hands over one drawing and then null as the end. Clearing bring makes each value wait until
  // the page has asked anew.
  for (const value of [[text], null])
    await expect
      .poll(() =>
        page.evaluate((value) => {
          const isAsked = !!bring;
          bring?.({ ok: true, value });
          bring = undefined;
          return isAsked;
        }, value),
      )
      .toBe(true);
  await expect.poll(() => page.evaluate(() => boardAccess.canEdit())).toBe(true);
  await canvas.drag('a', 10, 0);
  await pass(2);
  await saves('b500,300 a310,300 oak');
  await page.keyboard.press('Control+z');
  expect(await canvas.text()).toContain('a300,300 b500,300');
  await answer();
  // The undo came after the save was sent, so its answer leaves the board unsaved and no false
  // follows.
  expect(await page.evaluate(() => heard)).toEqual([false, true]);
});

test('a scene of another version opens with all that a board needs, and keeps what is unknown here', async () => {
  const old = { version: 1, later: ['field'], items: [], annotations: [], camera: { x: 0, y: 0, z: 0 } };
  await page.evaluate((scene) => boardLoad.loadScene({ scene: scene as never, assets: [], name: 'Old' }), old);
  // The old scene has no colorLibraryId to compare with, so it is taken out and checked by its
  // length alone.
  const { colorLibraryId, ...scene } = await page.evaluate(() => autosaves.snapshot());
  expect(scene).toEqual({ ...old, groups: [], layers: [], camera: { x: 0, y: 0, z: 1 } });
  expect(colorLibraryId).toHaveLength(36);
});
