import { expect, test } from 'vitest';
import { serveMedia } from '../../../tests/media.ts';
import { openPage } from '../../../tests/page.ts';

declare const gifs: typeof import('./gif-playback.ts');
declare let playback: import('./gif-playback.ts').GifPlayback;
declare let image: HTMLImageElement;
declare const states: import('./gif-playback.ts').GifState[];

const page = await openPage(import.meta.url, { gifs: './gif-playback.ts' }, { markup: '<div id="item"></div>' });
await serveMedia(page);

/** Starts anew with one GIF on the board. */
const start = () =>
  page.evaluate(() => {
    Object.assign(globalThis, { states: [], image: new Image() });
    playback = new gifs.GifPlayback((state) => states.push(state));
    image.className = 'media';
    document.getElementById('item')!.replaceChildren(image);
    playback.track(image, 'pelmedia://asset/three-colors.gif');
    playback.setActive(false);
    image.src = 'http://pelmedia.localhost/test/three-colors.gif';
  });
const shown = () =>
  page.evaluate(() => {
    const element = document.getElementById('item')!.firstElementChild as HTMLCanvasElement | HTMLImageElement;
    return [element.localName, element.className, element.width, image.hasAttribute('src')];
  });

test('a GIF rests as a still in the background and runs again in front', async () => {
  await start();
  await expect.poll(shown).toEqual(['canvas', 'media', 8, false]);
  expect(await page.evaluate(() => states.at(-1))).toEqual({ active: false, paused: 1, total: 1 });
  await page.evaluate(() => playback.setActive(true));
  await expect.poll(shown).toEqual(['img', 'media', 8, true]);
  expect(await page.evaluate(() => states.at(-1))).toEqual({ active: true, paused: 0, total: 1 });
});

test('the still of a GIF out of view is one pixel, and a picture again once it is in view', async () => {
  await start();
  await expect.poll(shown).toEqual(['canvas', 'media', 8, false]);
  await page.evaluate(() => {
    image.dataset['saverOffscreen'] = 'yes';
    playback.refresh();
  });
  expect(await shown()).toEqual(['canvas', 'media', 1, false]);
  await page.evaluate(() => {
    image.dataset['saverOffscreen'] = 'no';
    playback.refresh();
  });
  await expect.poll(shown).toEqual(['canvas', 'media', 8, false]);
});

test('a GIF that left the board is forgotten', async () => {
  await start();
  await page.evaluate(() => {
    document.getElementById('item')!.replaceChildren();
    playback.setActive(true);
  });
  expect(await page.evaluate(() => states.at(-1))).toEqual({ active: true, paused: 0, total: 0 });
});
