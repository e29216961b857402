import { expect, test } from 'vitest';
import { serveMedia } from '../../../tests/media.ts';
import { openPage } from '../../../tests/page.ts';

declare const gifs: typeof import('./gif-playback.ts');
declare let playback: import('./gif-playback.ts').GifPlayback;
declare let image: HTMLImageElement;
declare const states: import('./gif-playback.ts').GifState[];
/** Every source that the image was given. */
declare const sources: (string | null)[];

const page = await openPage(import.meta.url, { gifs: './gif-playback.ts' }, { markup: '<div id="item"></div>' });
await serveMedia(page);

/** Starts anew with one GIF on the board, 100 pixels large. */
const start = (active = true) =>
  page.evaluate((active) => {
    Object.assign(globalThis, { states: [], image: new Image(100, 100), sources: [] });
    new MutationObserver(() => sources.push(image.getAttribute('src'))).observe(image, { attributeFilter: ['src'] });
    playback = new gifs.GifPlayback((state) => states.push(state));
    playback.active = active;
    image.className = 'media';
    image.onload = () => (image.title = 'loaded');
    document.getElementById('item')!.replaceChildren(image);
    playback.track(image, 'pelmedia://asset/three-colors.gif');
    playback.fit(image, 200);
  }, active);
/** What is to be seen, and what the image itself loads. */
const shown = () =>
  page.evaluate(() => {
    const element = document.getElementById('item')!.firstElementChild as HTMLImageElement;
    return [element, image].map((each) => each.getAttribute('src')?.replace(/^.*\//, ''));
  });
const running = ['three-colors.gif', 'three-colors.gif'];
const frozen = [expect.stringMatching(/^three-colors.gif\?fit=200&time=\d+$/), undefined];

test('a GIF stops at the frame that shows in the background, and runs again in front', async () => {
  await start();
  await page.waitForFunction(() => image.title === 'loaded');
  await page.waitForTimeout(500);
  await page.evaluate(() => playback.setActive(false));
  await expect.poll(shown).toEqual(frozen);
  expect(Number(/\d+$/.exec((await shown())[0]!))).toBeGreaterThan(500);
  expect(await page.evaluate(() => states.at(-1))).toEqual({ active: false, paused: 1, total: 1 });
  await page.evaluate(() => playback.setActive(true));
  await expect.poll(shown).toEqual(running);
  expect(await page.evaluate(() => states.at(-1))).toEqual({ active: true, paused: 0, total: 1 });
});

test('a GIF that is still loading stops as soon as it has loaded', async () => {
  await start();
  await page.evaluate(() => playback.setActive(false));
  await expect.poll(shown).toEqual(frozen);
});

test('a GIF that may not run loads as a still, and one that may not even load shows nothing', async () => {
  await start(false);
  await expect.poll(shown).toEqual(Array(2).fill('three-colors.gif?fit=200'));
  await page.evaluate(() => {
    playback.fit(image, 0);
    playback.refresh();
  });
  expect(await shown()).toEqual([undefined, undefined]);
  expect(await page.evaluate(() => sources.some((source) => source?.endsWith('.gif')))).toBe(false);
});

test('a GIF that left the board is forgotten', async () => {
  await start();
  await page.evaluate(() => {
    document.getElementById('item')!.replaceChildren();
    playback.setActive(true);
  });
  expect(await page.evaluate(() => states.at(-1))).toEqual({ active: true, paused: 0, total: 0 });
});
