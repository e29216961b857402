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
      const ends = await Promise.allSettled(['a', 'b', 'c'].map((name) => run(change(name))));
      return [...log, ...ends.map(({ status }) => status)];
    });
    expect(made).toEqual(['a', 'a done', 'b', 'c', 'c done', 'fulfilled', 'rejected', 'fulfilled']);
  },
);
