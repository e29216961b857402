/*
 * Runs the colour mode's cross-fade in a real browser: first the order of overlapping changes,
 * with and without motion, then a press made while the window is still fading.
 */
import { expect, test } from 'vitest';
import { openPage } from '../../../tests/page.ts';

declare const fade: typeof import('./color-mode-transition.ts');

const page = await openPage(import.meta.url, { fade: './color-mode-transition.ts' });

test.each(['no-preference', 'reduce'] as const)(
  'quick changes of the colour mode are made one after another, past any that fails (motion: %s)',
  async (reducedMotion) => {
    await page.emulateMedia({ reducedMotion });
    const made = await page.evaluate(async () => {
      const run = fade.colorModeTransition();
      const log: string[] = [];
      const change = (name: string) => async () => {
        log.push(name);
        await new Promise((resolve) => setTimeout(resolve, 20));
        if (name === 'b') throw new Error('refused');
        log.push(`${name} done`);
      };
      // All three are asked for at once, so b and c are waiting while a takes its 20 ms.
      const ends = await Promise.allSettled(['a', 'b', 'c'].map((name) => run(change(name))));
      return [...log, ...ends.map(({ status }) => status)];
    });
    // No "b done": b fails halfway, only its own promise rejects, and c still runs.
    expect(made).toEqual(['a', 'a done', 'b', 'c', 'c done', 'fulfilled', 'rejected', 'fulfilled']);
  },
);

test('a click during the fade reaches what lies under it', async () => {
  await page.emulateMedia({ reducedMotion: 'no-preference' });
  await page.evaluate(async () => {
    const slow = new CSSStyleSheet();
    // A minute is long enough for the click to land well within the fade.
    slow.replaceSync('::view-transition-group(root), ::view-transition-new(root) { animation-duration: 60s }');
    document.adoptedStyleSheets.push(slow);
    const heard: string[] = [];
    const button = document.createElement('button');
    button.textContent = 'Select';
    for (const type of ['pointerdown', 'click']) button.addEventListener(type, () => heard.push(type));
    document.body.append(button);
    Object.assign(globalThis, { heard });
    // Resolves once the change is applied, with the fade still to come.
    await fade.colorModeTransition()(() => {});
  });
  const { x, y } = (await page.locator('button').boundingBox())!;
  // Without a running animation the click would reach the button by itself and prove nothing.
  await expect.poll(() => page.evaluate(() => document.getAnimations().length)).toBeGreaterThan(0);
  await page.mouse.click(x + 5, y + 5);
  // Each type once: the press caught by the fade is made again on the button, not doubled.
  expect(await page.evaluate('heard')).toEqual(['pointerdown', 'click']);
});
