/*
 * Checks in a real browser how dialogs are answered and left, and how a form names its first wrong
 * field. The dismissing handlers are installed once for the shared page and serve all the tests.
 * `ask` opens a question and leaves its outcome in the global `answer`, which the tests poll,
 * because the answer arrives some time after the key or press.
 */
import { expect, test } from 'vitest';
import { openPage, prepare } from '../../../tests/page.ts';

declare const dialogs: typeof import('./dialogs.ts');
declare const fieldErrors: typeof import('./field-errors.ts');
declare let answer: boolean | undefined;

const page = await openPage(import.meta.url, { dialogs: './dialogs.ts', fieldErrors: './field-errors.ts' });
await prepare(page, () => {
  // Twice, since a second call must change nothing. With two sets of handlers one press would
  // cancel twice, and a dialog that refuses only the first time would close after all.
  dialogs.installDialogDismiss();
  dialogs.installDialogDismiss();
});

const ask = () =>
  page.evaluate(() => {
    Object.assign(globalThis, { answer: undefined });
    // Not waited for: `evaluate` would otherwise return only once the question is answered, and
    // nothing could answer it.
    void dialogs.confirmDialog('All of it?').then((given) => (answer = given));
  });

// Enter declines because the cancel button has the focus from the start. The point 5, 5 lies
// outside the dialog's box, on its backdrop.
test.each([
  ['Enter at once', () => page.keyboard.press('Enter'), false],
  ['Escape', () => page.keyboard.press('Escape'), false],
  ['a press beside the dialog', () => page.mouse.click(5, 5), false],
  ['the confirming button', () => page.click('text=Delete'), true],
])('%s answers the question', async (_, act, expected) => {
  await ask();
  await act();
  await expect.poll(() => page.evaluate(() => answer)).toBe(expected);
  expect(await page.locator('dialog').count()).toBe(0);
});

test('a drag out of a dialog leaves it open, and so does a dialog that refuses to be cancelled', async () => {
  await ask();
  const box = (await page.locator('dialog').boundingBox())!;
  // The press starts within the box, so it is not remembered as one on the backdrop, and the click
  // that follows the release there cancels nothing.
  await page.mouse.move(box.x + 20, box.y + 20);
  await page.mouse.down();
  await page.mouse.move(5, 5);
  await page.mouse.up();
  expect(await page.isVisible('dialog')).toBe(true);
  await page.evaluate(() => {
    // Refuses a single time: the first press beside the dialog leaves it open, the second closes
    // it.
    document.querySelector('dialog')!.addEventListener('cancel', (event) => event.preventDefault(), { once: true });
  });
  await page.mouse.click(5, 5);
  expect(await page.isVisible('dialog')).toBe(true);
  await page.mouse.click(5, 5);
  await expect.poll(() => page.evaluate(() => answer)).toBe(false);
});

test('a dialog opened again does not close with the answer of the last time', async () => {
  const answers = await page.evaluate(async () => {
    const dialog = document.body.appendChild(document.createElement('dialog'));
    const given: string[] = [];
    // `requestClose` without a value keeps the old return value, so "save" would come back if the
    // cancel event did not set "cancel" first.
    for (const leave of [() => dialog.close('save'), () => dialog.requestClose()]) {
      dialog.showModal();
      leave();
      given.push(dialog.returnValue);
    }
    return given;
  });
  expect(answers).toEqual(['save', 'cancel']);
});

test('a form that can not be sent says why below the first wrong field, until that is changed', async () => {
  await page.evaluate(() => {
    const form = document.body.appendChild(document.createElement('form'));
    // Keeps the page from being left once the form is complete.
    form.onsubmit = () => false;
    for (const name of ['first', 'second']) {
      const field = document.createElement('input');
      Object.assign(field, { name, required: true });
      form.append(field);
    }
    form.append(document.createElement('button'));
    fieldErrors.installFieldErrors();
  });
  // Enter is pressed in the second field, yet the message belongs to the first, which is empty as
  // well.
  await page.focus('[name=second]');
  await page.keyboard.press('Enter');
  expect(await page.locator('.field-error').count()).toBe(1);
  expect(await page.locator('[name=first] + .field-error').textContent()).not.toBe('');
  // The field has the focus.
  await page.keyboard.type('a');
  expect(await page.locator('.field-error').count()).toBe(0);
  // The first field is filled now, so the second has become the first wrong one.
  await page.keyboard.press('Enter');
  expect(await page.locator('[name=second] + .field-error').count()).toBe(1);
});
