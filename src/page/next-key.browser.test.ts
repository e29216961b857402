/*
 * Checks in a browser page that keys pressed without a pause go where the focus has just moved,
 * not to a closed dialog or the board. The tests share one page: listeners there write into
 * `said`, and `heard` fetches that and empties it, so each check sees only what is new.
 */
import { expect, test } from 'vitest';
import { pressAtOnce } from '../../tests/at-once.ts';
import { openPage, prepare } from '../../tests/page.ts';

declare const dialogs: typeof import('./dialog.ts');
declare const keyboard: typeof import('./keyboard.ts');
declare const said: string[];

const page = await openPage(
  import.meta.url,
  { dialogs: './dialog.ts', keyboard: './keyboard.ts' },
  { markup: '<section id="panel"><textarea id="last"></textarea><input id="first"></section><dialog></dialog>' },
);
await prepare(page, () => {
  Object.assign(globalThis, { said: [] });
  document.addEventListener('keydown', ({ key, target }) => {
    if (target === document.body) said.push(`the board hears ${key}`);
  });
  keyboard.keepKeyboard(document.getElementById('panel')!, () => document.getElementById('last')!.focus());
});
const heard = () => page.evaluate(() => said.splice(0));

test('whoever presses the next key at once finds that a dialog has closed, once for each time', async () => {
  await page.evaluate(() => {
    const dialog = document.querySelector('dialog')!;
    dialog.addEventListener('close', () => said.push('closed'));
    dialog.addEventListener('keydown', ({ key }) => {
      dialog.close();
      if (key === 'a') dialogs.showDialog(dialog);
    });
    dialogs.showDialog(dialog);
  });
  await pressAtOnce(page, 'a', 'b', 'c');
  // `a` closes the dialog and opens it again, `b` closes it for good. Both closings are told
  // before `c`, which finds no dialog and goes to the body.
  expect(await heard()).toEqual(['closed', 'closed', 'the board hears c']);
  await page.evaluate(() => new Promise((done) => setTimeout(done)));
  expect(await heard()).toEqual([]);
});

test.each(['removed', 'hidden', 'disabled', 'inert'])(
  'the next key stays in a panel whose field was %s',
  async (how) => {
    await page.evaluate((how) => {
      const field = Object.assign(document.createElement('input'), { id: 'first' });
      document.getElementById('first')?.remove();
      document.getElementById('panel')!.append(field);
      field.focus();
      // Meant for one key only: a second one that reached the field would toggle the attribute off
      // again.
      field.addEventListener('keydown', () => (how === 'removed' ? field.remove() : field.toggleAttribute(how)));
    }, how);
    await page.fill('#last', '');
    await page.focus('#first');
    await pressAtOnce(page, 'Escape', 'a', 'b', 'Backspace', 'c');
    // Escape only puts the field away; then `ab` loses its `b` to Backspace and gets `c`, all in
    // `#last`.
    expect([await page.inputValue('#last'), await heard()]).toEqual(['ac', []]);
  },
);
