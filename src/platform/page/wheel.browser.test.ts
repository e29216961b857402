/*
 * Turns a real wheel over the page with and without Control, and reads from the console whether
 * each turn was cancelled.
 */
import { expect, test } from 'vitest';
import { openPage } from '../../../tests/page.ts';

declare const wheel: typeof import('./wheel.ts');

const page = await openPage(
  import.meta.url,
  { wheel: './wheel.ts' },
  {
    markup: '<main style="height: 200px">Board</main>',
  },
);

test('the wheel is kept from magnifying the page, and left alone otherwise', async () => {
  await page.evaluate(() => {
    wheel.guardWheel();
    // The guard lays its mat only on this event, which a loaded page doesn't fire again.
    dispatchEvent(new Event('DOMContentLoaded'));
    addEventListener('wheel', (event) => setTimeout(() => console.log(event.defaultPrevented)));
  });
  const isCancelled = async () => {
    const told = page.waitForEvent('console');
    await page.mouse.wheel(0, 100);
    return (await told).text();
  };
  // On something, and where the page has nothing.
  for (const y of [100, 500]) {
    await page.mouse.move(100, y);
    const seen = [await isCancelled()];
    await page.keyboard.down('Control');
    // Two turns, since over `main` the cancelling listener is `once` and has to be added anew for
    // the second.
    seen.push(await isCancelled(), await isCancelled());
    await page.keyboard.up('Control');
    seen.push(await isCancelled());
    expect(seen).toEqual(['false', 'true', 'true', 'false']);
  }
});
