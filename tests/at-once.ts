// Keys of somebody who doesn't wait: all of them come while the page is busy, and it hears them one right after the other,
// with no frame, no timer and no late event in between.
//
//   await pressAtOnce(page, 'Enter', 'Control+z', 'a');

import type { Page } from 'playwright-core';

/** What the browser has to know of keys that are no letters: their number, and what they write. */
const named: Readonly<Record<string, readonly [code: number, text?: string]>> = {
  Backspace: [8],
  Tab: [9],
  Enter: [13, '\r'],
  Escape: [27],
  ArrowLeft: [37],
  ArrowRight: [39],
  ArrowDown: [40],
  Delete: [46],
};
const modifiers: Readonly<Record<string, number>> = { Alt: 1, Control: 2, Shift: 8 };

/** In milliseconds. On a slow computer some keys may come later: then the test sees less, and doesn't fail. */
const busy = 300;

export async function pressAtOnce(page: Page, ...keys: string[]): Promise<void> {
  const browser = await page.context().newCDPSession(page);
  const work = `{ const end = performance.now() + ${busy}; while (performance.now() < end); }`;
  const all: Promise<unknown>[] = [browser.send('Runtime.evaluate', { expression: work })];
  for (const chord of keys) {
    const held = chord.split('+');
    const key = held.pop()!;
    const [code, written] = named[key] ?? [key.toUpperCase().charCodeAt(0), key];
    const press = {
      key,
      code: named[key] ? key : `Key${key.toUpperCase()}`,
      windowsVirtualKeyCode: code,
      modifiers: held.reduce((sum, name) => sum + modifiers[name]!, 0),
    };
    const text = held.length ? undefined : written;
    all.push(browser.send('Input.dispatchKeyEvent', { ...press, type: text ? 'keyDown' : 'rawKeyDown', text }));
    all.push(browser.send('Input.dispatchKeyEvent', { ...press, type: 'keyUp' }));
  }
  await Promise.all(all);
  await browser.detach();
}
