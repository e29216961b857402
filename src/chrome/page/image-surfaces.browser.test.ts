/*
 * Checks images in the page and in the large viewer, with one address that loads and one that
 * fails. The module under test starts itself on import and watches the document, so the tests only
 * add or change images and read the outcome. `opacity` tells whether the page's image shows,
 * `status` what the viewer says, or undefined while its line is hidden.
 */
import { beforeEach, expect, test } from 'vitest';
import { serveMedia } from '../../../tests/media.ts';
import { openPage, prepare } from '../../../tests/page.ts';
import type { RetryImage } from './image-surfaces.ts';

const good = 'http://pelmedia.localhost/test/three-colors.gif';
const bad = 'http://pelmedia.localhost/test/missing.png';

declare const dialogs: typeof import('./dialogs.ts');

const modules = { surfaces: './image-surfaces.ts', dialogs: './dialogs.ts' };
const page = await openPage(import.meta.url, modules, { markup: '<main></main>' });
await prepare(page, () => dialogs.installDialogDismiss());
await serveMedia(page);
beforeEach(() => page.evaluate(() => document.querySelector('main')!.replaceChildren()));

/** Puts an image on the page, in a button. */
const add = (address: string) =>
  page.evaluate((src) => {
    const button = document.createElement('button');
    const image: RetryImage = new Image();
    button.append(image);
    document.querySelector('main')!.append(button);
    image.src = src;
  }, address);
const opacity = () => page.evaluate(() => getComputedStyle(document.querySelector('main img')!).opacity);
const status = () =>
  page.evaluate(() => document.querySelector<HTMLElement>('.image-viewer > p:not([hidden])')?.textContent);

test('an image shows once it has loaded, and again after another source failed and was retried', async () => {
  await add(bad);
  expect(await opacity()).toBe('0');
  await page.getByText('Image unavailable.').waitFor();
  await page.evaluate((src) => {
    const image = document.querySelector<RetryImage>('main img')!;
    // Retry removes the failed source before it calls this, so the image starts over with the good
    // one.
    image._retry = () => (image.src = src);
  }, good);
  await page.click('text=Retry');
  await expect.poll(opacity).toBe('1');
  expect(await page.locator('.image-notice').count()).toBe(0);
});

test('an image without a source, and one that was unloaded, get no notice', async () => {
  await add(good);
  await expect.poll(opacity).toBe('1');
  await page.evaluate(() => document.querySelector('main img')!.removeAttribute('src'));
  await page.evaluate(() => document.querySelector('main')!.append(new Image()));
  // A missing notice can't be waited for, so the observer and the events get a moment in which
  // they could wrongly add one.
  await page.waitForTimeout(50);
  expect(await page.locator('.image-notice').count()).toBe(0);
});

test('the viewer says what is wrong, and tries again', async () => {
  await page.evaluate((src) => {
    // One answer for each attempt: the empty address counts as unavailable, and Retry gets the
    // real one.
    const answers = ['', src];
    quillfenImages.open({
      load: async () => answers.shift()!,
      download: () => Promise.reject(new Error('The disk is full.')),
    });
  }, good);
  expect(await status()).toBe('Could not open this image. Image is unavailable.');
  await page.click('text=Retry');
  await expect.poll(status).toBeUndefined();
  await page.click('text=Download');
  expect(await status()).toBe('The disk is full.');
  await page.click('text=Full size');
  await page.click('text=Fit image');
  // This point lies on the backdrop, outside the dialog. The dismissal installed above closes the
  // viewer, which then removes itself from the page.
  await page.mouse.click(5, 5);
  await page.waitForSelector('dialog', { state: 'detached' });
});

test('an answer that comes after the viewer was closed is dropped', async () => {
  const source = await page.evaluate(async (src) => {
    // The answer comes after 30 ms, when closing has already raised the viewer's run number, so it
    // no longer matches. The wait of 60 ms lets it arrive before the source is read.
    const load = () => new Promise<string>((resolve) => setTimeout(() => resolve(src), 30));
    const viewer = quillfenImages.open({ load });
    viewer.close();
    await new Promise((resolve) => setTimeout(resolve, 60));
    return viewer.querySelector('img')!.getAttribute('src');
  }, good);
  expect(source).toBeNull();
});
