/*
 * Presses real keys in a page under `guardKeys` and notes whether each was cancelled before and
 * after the page's listeners ran. The field's text then shows whether typing and select-all still
 * worked.
 */
import { expect, test } from 'vitest';
import { openPage } from '../../../tests/page.ts';

declare const keys: typeof import('./keys.ts');

const page = await openPage(import.meta.url, { keys: './keys.ts' }, { markup: '<input id="field">' });

test('a browser chord is cancelled after the page had its turn, and text editing is left alone', async () => {
  await page.evaluate(() => {
    keys.guardKeys();
    const seen: { event: KeyboardEvent; cancelledBefore: boolean }[] = [];
    Object.assign(window, { seen });
    addEventListener('keydown', (event) => seen.push({ event, cancelledBefore: event.defaultPrevented }));
    document.addEventListener('keydown', (event) => {
      if (event.key !== 'F5') return;
      seen.push({ event, cancelledBefore: event.defaultPrevented });
      // The press doesn't get as far as the window, where `cancel` waits, so the guard's
      // replacement of this method has to cancel it.
      event.stopPropagation();
    });
  });
  await page.focus('#field');
  for (const key of ['Control+w', 'x', 'Control+a', 'Control+Shift+C', 'F5', 'y']) await page.keyboard.press(key);
  // Read after the dispatch is over, `defaultPrevented` gives the final outcome.
  const seen = await page.evaluate(() =>
    (window as unknown as { seen: { event: KeyboardEvent; cancelledBefore: boolean }[] }).seen
      .filter(({ event }) => !/Control|Shift/.test(event.key))
      .map(({ event, cancelledBefore }) => `${event.key} ${cancelledBefore} ${event.defaultPrevented}`),
  );
  expect(seen).toEqual([
    'w false true',
    'x false false',
    'a false false',
    'C false true',
    'F5 false true',
    'y false false',
  ]);
  // Ctrl+A selected the `x`, so `y` replaced it; with that chord cancelled, the field would hold
  // `xy`.
  expect(await page.inputValue('#field')).toBe('y');

  const devtools = await page.context().newCDPSession(page);
  // Key code 65 is `A`, which `editing.plain` contains, so the chord passes although `key` is
  // Greek.
  const greek = { key: 'α', code: 'KeyA', windowsVirtualKeyCode: 65, modifiers: 2, commands: ['selectAll'] };
  await devtools.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', ...greek });
  await page.keyboard.press('x');
  expect(await page.inputValue('#field'), 'what Ctrl+A does on a Greek keyboard').toBe('x');
  const isCancelled = await page.evaluate(() => {
    const accent = { key: 'Dead', code: 'Equal', ctrlKey: true, bubbles: true, cancelable: true };
    return !document.activeElement!.dispatchEvent(new KeyboardEvent('keydown', accent));
  });
  expect(isCancelled, 'what would zoom the page on a German keyboard').toBe(true);
});
