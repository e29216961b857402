/*
 * Loads the built board markup with its stylesheet and compares what is visible before and after
 * the scripts start. A snapshot is taken once the opening animations have finished, then the start
 * and the later parts are run, and a second snapshot has to equal the first. The order matters: a
 * snapshot taken during an animation would hold places that don't last.
 */
import { expect, test } from 'vitest';
// @ts-expect-error: the build is plain JavaScript, so that a fresh clone can run it.
import { pageMarkup } from '../../../scripts/build.mjs';
import { standInBridge } from '../../../tests/board.ts';
import { openPage } from '../../../tests/page.ts';

declare const pageStart: typeof import('../../shell/page/start.ts');
declare const pageParts: typeof import('../../page/later.ts');

const page = await openPage(
  import.meta.url,
  { pageStart: '../../shell/page/start.ts', pageParts: '../../page/later.ts' },
  { markup: await pageMarkup('board'), style: '../../shell/page/board.css', before: standInBridge },
);

test('what is seen before the page’s script runs stays where and as it is', async () => {
  await page.evaluate(() => {
    document.body.className = 'controls-pinned';
    // The bars slide in for this test alone: the page's own body begins with that class.
    return Promise.all(document.getAnimations().map(({ finished }) => finished));
  });
  // Each visible part becomes one string of id, words, link, colour and box, so a changed label or
  // a small shift is enough to differ.
  const seen = (): Promise<string[]> =>
    page.evaluate(() =>
      [...document.querySelectorAll('#titlebar button, #collection-tabs, #toolbox button, #welcome kbd, use')]
        .filter((part) => part.checkVisibility() && part.closest('#titlebar, #collection-tabs, #toolbox, #welcome'))
        .map((part) => {
          const { x, y, width, height } = part.getBoundingClientRect();
          const { backgroundColor } = getComputedStyle(part);
          const words = [part.id, part.textContent.trim(), part.getAttribute('href'), backgroundColor];
          return [...words, x, y, width, height].join(' ');
        }),
    );
  const first = await seen();
  await page.evaluate(() => {
    pageStart.start();
    return pageParts.loadRest();
  });
  await expect.poll(seen).toEqual(first);
});
