/*
 * Sends cancelable events to plain text, an input and an element inside a `contenteditable`
 * paragraph, and collects the ids where the guard left them uncancelled. Both tests share one
 * page, and each installs the guard it needs.
 */
import { expect, test } from 'vitest';
import { openPage } from '../../../tests/page.ts';

declare const guards: typeof import('./guards.ts');

const markup = '<p id="words">Words</p><input id="field"><p contenteditable="true"><b id="bold">Bold</b></p>';
const page = await openPage(import.meta.url, { guards: './guards.ts' }, { markup });

test("the browser's own menu opens only where something is written", async () => {
  const opens = await page.evaluate(() => {
    guards.guardMenu();
    const press = () => new MouseEvent('contextmenu', { bubbles: true, cancelable: true });
    // `dispatchEvent` returns false once a listener has called `preventDefault`, so the filter
    // keeps the ids whose menu would open.
    return ['words', 'field', 'bold'].filter((id) => document.getElementById(id)!.dispatchEvent(press()));
  });
  expect(opens).toEqual(['field', 'bold']);
});

test('what is dropped is left to the browser only where something is written', async () => {
  const left = await page.evaluate(() => {
    guards.guardDrops();
    const over = () => new DragEvent('dragover', { dataTransfer: new DataTransfer(), bubbles: true, cancelable: true });
    return ['words', 'field', 'bold'].filter((id) => document.getElementById(id)!.dispatchEvent(over()));
  });
  expect(left).toEqual(['field', 'bold']);
});
