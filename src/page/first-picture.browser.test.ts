/*
 * Loads the module with frames and timers stubbed, so that only a press can end its wait. Then it
 * makes each kind of press and reads from the body whether `rest` was there by then.
 */
import { expect, test } from 'vitest';
import { openPage } from '../../tests/page.ts';

const page = await openPage(
  import.meta.url,
  { rest: './first-picture.ts' },
  {
    before: () => {
      // The picture never comes.
      window.requestAnimationFrame = () => 0;
      window.setTimeout = (() => 0) as unknown as typeof setTimeout;
      // The module listens on the window, which captures before the document, so its wait has
      // ended when this writes.
      for (const type of ['keydown', 'pointerdown', 'wheel'])
        document.addEventListener(type, () => document.body.append(`${type}: ${'rest' in window} `), true);
    },
  },
);

test('whoever presses something before the first picture finds the rest of the script at work', async () => {
  const presses = {
    keydown: () => page.keyboard.press('n'),
    pointerdown: () => page.mouse.click(10, 10),
    wheel: () => page.mouse.wheel(0, 10),
  };
  for (const [type, press] of Object.entries(presses)) {
    expect(await page.evaluate(() => 'rest' in window)).toBe(false);
    await press();
    await expect.poll(() => page.locator('body').textContent()).toBe(`${type}: true `);
    await page.reload();
  }
});
