import { expect, test } from 'vitest';
import { openPage } from '../../../tests/page.ts';

declare const wheel: typeof import('./wheel.ts');

const page = await openPage(import.meta.url, { wheel: './wheel.ts' });

test('the wheel is kept from magnifying the page, and left alone otherwise', async () => {
  await page.evaluate(() => {
    wheel.guardWheel();
    addEventListener('wheel', (event) => setTimeout(() => console.log(event.defaultPrevented)));
  });
  await page.mouse.move(100, 100);
  const isCancelled = async () => {
    const told = page.waitForEvent('console');
    await page.mouse.wheel(0, 100);
    return (await told).text();
  };
  const seen = [await isCancelled()];
  await page.keyboard.down('Control');
  seen.push(await isCancelled());
  await page.keyboard.up('Control');
  seen.push(await isCancelled());
  expect(seen).toEqual(['false', 'true', 'false']);

  // The key goes down while another program has the keyboard.
  const turn = (ctrlKey: boolean) =>
    page.evaluate((ctrlKey) => dispatchEvent(new WheelEvent('wheel', { ctrlKey, cancelable: true })), ctrlKey);
  await page.evaluate(() => dispatchEvent(new Event('blur')));
  expect([await turn(true), await turn(false)]).toEqual([false, true]);
  await page.evaluate(() => dispatchEvent(new Event('focus')));
  expect(await turn(true)).toBe(true);
});
