/*
 * Runs the script of the pages on a single link that only changes the hash, so `location.hash`
 * shows whether a click got through.
 */
import { expect, test } from 'vitest';
import { openPage } from '../../../tests/page.ts';

const markup = '<a href="#gone">Remove</a>';
const page = await openPage(import.meta.url, { pages: './pages.ts' }, { markup });

test('the second press of a double click does nothing on the page to which the first has led', async () => {
  await page.hover('a');
  const press = async (clickCount: number) => {
    await page.mouse.down({ clickCount });
    await page.mouse.up({ clickCount });
    return page.evaluate(() => location.hash);
  };
  // Count 2 without a 1 before it is a leftover.
  expect(await press(2)).toBe('');
  expect(await press(1)).toBe('#gone');
});
