import { expect, test } from 'vitest';
// @ts-expect-error: the build is plain JavaScript, so that a fresh clone can run it.
import { pageMarkup } from '../../../scripts/build.mjs';
import { standInBridge } from '../../../tests/board.ts';
import { openPage } from '../../../tests/page.ts';

const page = await openPage(
  import.meta.url,
  { pageBegin: './board.ts' },
  { markup: await pageMarkup('board'), style: './board.css', before: standInBridge },
);
test.each(['key', 'press'])('a %s counts that comes with the first picture of the board', async (first) => {
  await page.reload();
  if (first === 'key') await page.keyboard.press('b');
  else {
    // The button stays down until the marquee was looked at.
    await page.mouse.move(500, 400);
    await page.mouse.down();
    await page.mouse.move(700, 600);
  }
  const seen = () => page.evaluate(() => [document.body.dataset['tool'], document.getElementById('marquee')!.hidden]);
  // Polled, since the page may still be putting its parts in place.
  await expect.poll(seen).toEqual(first === 'key' ? ['pen', true] : ['select', false]);
  await page.mouse.up();
});
