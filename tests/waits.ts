// The longer waits of a page end when the test says so, however fast or busy the computer is.
//
//   const pass = await holdWaits(page, 200);   // each `setTimeout` of 200 ms and more
//   await page.mouse.move(300, 300);
//   await pass(700);

import type { Page } from 'playwright-core';
import { prepare } from './page.ts';

declare const waits: { pass(milliseconds: number): void };

export async function holdWaits(page: Page, least: number): Promise<(milliseconds: number) => Promise<void>> {
  await prepare(
    page,
    (least) => {
      const [setReal, clearReal] = [setTimeout, clearTimeout];
      const waiting = new Map<number, { at: number; work(): void }>();
      let [now, last] = [0, 0];
      Object.assign(globalThis, {
        setTimeout(work: (...given: unknown[]) => void, delay = 0, ...given: unknown[]) {
          if (delay < least) return setReal(work, delay, ...given);
          waiting.set(--last, { at: now + delay, work: () => work(...given) });
          return last;
        },
        clearTimeout: (id: number) => waiting.delete(id) || clearReal(id),
        waits: {
          pass(milliseconds: number) {
            now += milliseconds;
            for (const [id, { at, work }] of waiting) if (at <= now && waiting.delete(id)) work();
          },
        },
      });
    },
    least,
  );
  return (milliseconds) => page.evaluate((passed) => waits.pass(passed), milliseconds);
}
