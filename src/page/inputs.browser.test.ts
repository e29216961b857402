/*
 * Clicks a read-only field in a browser page and reads what is selected there.
 */
import { expect, test } from 'vitest';
import { openPage } from '../../tests/page.ts';

declare const inputs: typeof import('./inputs.ts');

test('a field that is there to be copied is selected as a whole by each click', async () => {
  const page = await openPage(
    import.meta.url,
    { inputs: './inputs.ts' },
    { markup: '<input readonly value="a b c" />' },
  );
  await page.evaluate(() => inputs.installCopiedFields());
  const selected = () => page.evaluate(() => String(getSelection()));
  // Twice, because a plain click into text that is already selected would put the caret there and
  // undo the selection.
  for (let click = 0; click < 2; click++) {
    await page.click('input');
    expect(await selected()).toBe('a b c');
  }
});
