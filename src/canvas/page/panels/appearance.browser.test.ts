/*
 * Changes the colour mode once with success, then makes the page's own call for keeping it fail,
 * and expects the document's mark and the stored preferences to stay as they were.
 */
import { expect, test } from 'vitest';
import { openBoard } from '../../../../tests/board.ts';

const { page } = await openBoard();
const shown = () =>
  page.evaluate(() => [document.documentElement.dataset['colorMode'], localStorage.getItem('canvas-preferences')]);

test('a colour mode that cannot be kept changes nothing, and the user is told', async () => {
  await page.evaluate(() => document.dispatchEvent(new CustomEvent('color-mode-request', { detail: 'warm-dark' })));
  await expect.poll(async () => (await shown())[0]).toBe('warm-dark');
  const before = await shown();
  await page.evaluate(() => {
    Object.assign(window, { board: { theme: () => Promise.reject(new Error('No space left.')) } });
    document.dispatchEvent(new CustomEvent('color-mode-request', { detail: 'light' }));
  });
  // The message comes once the request has failed. Comparing sooner could pass before anything was
  // tried.
  await expect.poll(() => page.locator('#toast').textContent()).toBe('Could not change color mode. Please try again.');
  expect(await shown()).toEqual(before);
});
