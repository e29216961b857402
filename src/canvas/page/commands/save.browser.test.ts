import { expect, test } from 'vitest';
import { pressAtOnce } from '../../../../tests/at-once.ts';
import { openBoard } from '../../../../tests/board.ts';
import { prepare } from '../../../../tests/page.ts';
import { item } from '../../../../tests/small-scene.ts';
import { holdWaits } from '../../../../tests/waits.ts';
import type { SaveChoice } from '../../../boards/board-files.ts';
import type { Item, Scene } from '../../../model/scene.ts';

declare const boardEdits: typeof import('../board/edits.ts');
declare const boardScene: typeof import('../board/scene.ts');
declare const notation: typeof import('../../../../tests/notation.ts');
declare const autosaves: typeof import('./autosave.ts');

const canvas = await openBoard({ autosaves: '../src/canvas/page/commands/autosave.ts' });
const { page } = canvas;

declare const chosen: (SaveChoice | undefined)[];
declare const asked: string[];
declare const delay: Promise<void> | undefined;
declare const answer: () => void;
/** Happens while a board is being saved. */
declare const during: (() => void) | undefined;

// A core whose account may have boards of its own: a first save to it answers the board as it is there.
await prepare(page, () => {
  const last = board;
  const cloud = {
    async saveBoardOptions() {
      await delay;
      return { ok: true, value: { needsName: true, cloud: true, accountId: 'me', workspace: 'Studio' } };
    },
    async copyImage() {
      await delay;
      asked.push('copied');
      return { ok: true, value: null };
    },
    async paste() {
      asked.push('pasted');
      await delay;
      return { ok: true, value: { text: 'Pasted', assets: [], errors: [] } };
    },
    save: async (text: Blob, _: boolean, choice?: SaveChoice) => {
      chosen.push(choice);
      // What belongs to this computer goes nowhere.
      const { items, ...scene } = JSON.parse(await text.text()) as Scene;
      during?.();
      const opened = {
        scene: { ...scene, colorLibraryId: 'b', items: items.map(({ page, playback, ...item }) => item) },
        assets: [],
        name: choice?.name,
        cloud: true,
        boardId: 'b',
        access: 'owner',
      };
      return { ok: true, value: { name: choice?.name, cloud: true, opened } };
    },
  };
  const bridge = new Proxy(last, { get: (target, name) => Reflect.get(name in cloud ? cloud : target, name) });
  Object.assign(globalThis, { chosen: [], asked: [], board: bridge, delay: undefined, during: undefined });
});
// However busy the computer is, no key waits for too long.
await holdWaits(page, 1000);

/** The core answers what it is asked from now on when the test says so. */
async function delayAnswers(): Promise<() => Promise<void>> {
  await page.evaluate(() => {
    const delay = new Promise((answer) => Object.assign(globalThis, { answer }));
    Object.assign(globalThis, { delay });
  });
  return () => page.evaluate(() => answer());
}
const text = (selector: string) => page.locator(selector).textContent();

test('a board that is first saved to the cloud keeps its history', async () => {
  await canvas.show('a0 b200');
  await canvas.drag('a', 40, 0);
  await page.keyboard.press('Control+s');
  await page.locator('#save-board-name').waitFor();
  expect(await page.inputValue('#save-board-name')).toBe('Board');
  expect(await text('#save-board-hint')).toBe('Saved privately to My boards on Home. Syncs with your account.');
  expect(await page.locator('#save-board-place option').allTextContents()).toEqual([
    'Cloud · Studio',
    'On this device',
  ]);
  await page.fill('#save-board-name', '  ');
  await page.keyboard.press('Enter');
  await page.fill('#save-board-name', ' Salt & Clay ');
  await page.keyboard.press('Enter');
  await expect.poll(() => text('#toast')).toBe('Saved to My boards on Home.');
  expect(await page.evaluate(() => chosen)).toEqual([{ name: 'Salt & Clay', destination: 'cloud', accountId: 'me' }]);
  expect(await page.title()).toBe('Salt & Clay - Quillfen');
  await page.keyboard.press('Control+z');
  expect(await canvas.text()).toBe('a0 b200');
});

test('what comes onto a board on its way to the cloud stays on it, and so does what was read for it', async () => {
  await canvas.show('a0');
  await page.evaluate(() => {
    const isHere = boardScene.thisBoard();
    const add = (id: string, x: number) =>
      boardEdits.edit(() => void boardScene.scene.items.push({ ...boardScene.scene.items[0]!, id, x }));
    Object.assign(globalThis, { during: () => add('b', 200), later: () => isHere() && add('c', 400) });
  });
  await page.keyboard.press('Control+s');
  await page.fill('#save-board-name', 'Films');
  await page.keyboard.press('Enter');
  await expect.poll(() => page.title()).toBe('Films - Quillfen');
  await page.evaluate('later(); during = undefined');
  expect(await canvas.text()).toBe('a0 b200 c400');
});

test('films, PDFs, the selection and colours are as before once a board is in the cloud', async () => {
  const film = {
    type: 'video',
    assetId: 'film',
    playback: { time: 4, muted: false, loop: true, paused: true, volume: 1 },
  };
  const plan = { type: 'pdf', assetId: 'plan', page: 3 };
  await canvas.show({
    colorLibraryId: 'local',
    items: [item('film', film as Partial<Item>), item('plan', plan as Partial<Item>)],
  });
  const look = () =>
    page.evaluate(() => ({
      pages: boardScene.scene.items.map((item) => item.page),
      films: boardScene.scene.items.map(({ playback }) => playback?.time),
      chosen: document.querySelectorAll('.reference.selected').length,
      colors: localStorage.getItem(`vq-color-library:${boardScene.scene.colorLibraryId}`),
    }));
  await page.evaluate(() => localStorage.setItem('vq-color-library:local', '{"swatches":["#112233"]}'));
  await page.keyboard.press('Control+a');
  await canvas.frame();
  const before = await look();
  expect(before).toMatchObject({ pages: [undefined, 3], films: [4, undefined], chosen: 2 });
  await page.keyboard.press('Control+s');
  await page.fill('#save-board-name', 'Salt & Clay');
  await page.keyboard.press('Enter');
  await expect.poll(() => page.evaluate(() => boardScene.scene.colorLibraryId)).toBe('b');
  await expect.poll(look).toEqual(before);
});

test('a board that is saved while one asset is in view opens as a whole', async () => {
  await canvas.show('a300,300 b600,300');
  const before = (await canvas.scene()).camera;
  const { x, y } = await canvas.at(310, 310);
  await page.mouse.dblclick(x, y);
  await expect.poll(() => page.isVisible('#asset-focus')).toBe(true);
  expect((await canvas.scene()).camera).not.toEqual(before);
  expect(await page.evaluate(() => autosaves.snapshot()['camera'])).toEqual(before);
  await page.keyboard.press('Escape');
  expect((await canvas.scene()).camera).toEqual(before);
});

test.each([
  ['Untitled board', ''],
  ['Untitled.PELLITON', ''],
  ['Trip.pelliton', 'Trip'],
  ['x'.repeat(200), 'x'.repeat(150)],
])('a board named %s is offered as "%s"', async (name, offered) => {
  await page.evaluate((name) => boardScene.replaceScene(notation.scene(''), name), name);
  await page.keyboard.press('Control+s');
  await page.locator('#save-board-name').waitFor();
  expect(await page.inputValue('#save-board-name')).toBe(offered);
  await page.keyboard.press('Escape');
  await expect.poll(() => page.isDisabled('#save')).toBe(false);
});

test.each([
  ['on this device', 'Tab o Tab Tab Enter', 'local', false],
  ['where boards usually go', 'Enter', 'cloud', true],
])('a board is named and saved %s at once, while the account is still asked', async (_, keys, destination, waits) => {
  await canvas.show('a300,300 b600,300');
  await canvas.click('a');
  const answer = await delayAnswers();
  await pressAtOnce(page, 'Control+s', ...'S a x Backspace l t'.split(' '), ...keys.split(' '));
  if (waits) await answer();
  await expect.poll(() => page.evaluate(() => chosen.at(-1))).toMatchObject({ name: 'Salt', destination });
  await answer();
  await expect.poll(() => page.isDisabled('#save')).toBe(false);
});

test('keys that come too early wait for what they are meant for', async () => {
  await canvas.show('a300,300 b600,300');
  await canvas.click('a');
  const answer = await delayAnswers();
  await page.evaluate(() => document.getElementById('paste')!.click());
  await page.keyboard.press('Delete');
  await page.keyboard.press('Control+a');
  await answer();
  await expect.poll(() => text('#toast')).toBe('Text pasted as a note.');
  await expect.poll(() => page.locator('.reference.selected').count()).toBe(2);
  expect(await canvas.text()).toBe('b600,300 a300,300');
});

test('what is pasted is what was copied last, however soon', async () => {
  await canvas.show({ items: [item('a', { assetId: 'a', x: 300, y: 300 })] });
  await canvas.click('a');
  const answer = await delayAnswers();
  await page.keyboard.press('Control+c');
  await page.evaluate(() => {
    asked.length = 0;
    document.getElementById('paste')!.click();
  });
  await answer();
  await expect.poll(() => page.evaluate(() => asked)).toEqual(['copied', 'pasted']);
});
