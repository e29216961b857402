/*
 * Presses real keys in a browser page while holdKeys or dropKeys waits for a promise, and looks at
 * the fields before and after it resolves. The tests resolve it themselves, by an `end` event sent
 * to the window. They share one page, so the later ones first empty the fields they use.
 */
import { expect, test } from 'vitest';
import { openPage, prepare } from '../../tests/page.ts';

declare const keys: typeof import('./hold-keys.ts');
declare const clipboard: typeof import('./copy-in-turn.ts');
declare const told: unknown[];

const markup = `<input class="field"><textarea class="field"></textarea>
  <div class="field" contenteditable="plaintext-only"></div>`;
const page = await openPage(import.meta.url, { keys: './hold-keys.ts', clipboard: './copy-in-turn.ts' }, { markup });

await prepare(page, () => Object.assign(globalThis, { told: [] }));

test('what is typed into a field while keys are held is written and told as it would have been', async () => {
  // Control+a lets b replace the z; d, then c before it and a in front make abcd; of x and y at
  // the end, Delete takes one and Backspace the other, and e makes abcde.
  const typed = 'z Control+a b d ArrowLeft c Home a End x y ArrowLeft ArrowLeft Delete End Backspace e'.split(' ');
  for (const field of await page.locator('.field').all()) {
    const text = () => field.evaluate((it: HTMLInputElement) => it.value ?? it.textContent);
    await field.evaluate((it) => {
      for (const type of ['keydown', 'beforeinput', 'input'])
        it.addEventListener(type, (event) => {
          const { key, inputType, data } = event as InputEvent & KeyboardEvent;
          told.push([type, key, inputType, data]);
        });
    });
    await field.focus();
    for (const key of typed) await page.keyboard.press(key);
    const usual = await page.evaluate(() => told.splice(0));
    await field.fill('');
    // Emptying the field was told as an input too, which must not be compared.
    await page.evaluate(() => told.splice(0));
    await page.evaluate(() => {
      // Not returned, since evaluate would then wait for a promise that only a later call
      // resolves. The minute of patience keeps the timeout from ending the hold first.
      void keys.holdKeys(new Promise((done) => addEventListener('end', done, { once: true })), 60_000);
    });
    for (const key of typed) await page.keyboard.press(key);
    expect(await text()).toBe('');
    await page.evaluate(() => dispatchEvent(new Event('end')));
    await expect.poll(text).toBe('abcde');
    expect(await page.evaluate(() => told.splice(0))).toEqual(usual);
  }
});

test('what is copied and pasted while keys are held takes its turn among them', async () => {
  const field = page.locator('textarea');
  await field.fill('');
  await field.focus();
  await page.evaluate(() => {
    // The hold lets Control with c, x or v through to the browser, so these events come while the
    // keys around them still wait.
    for (const type of ['copy', 'cut', 'paste'] as const) document.addEventListener(type, clipboard.copyInTurn, true);
    void keys.holdKeys(new Promise((done) => addEventListener('end', done, { once: true })), 60_000);
  });
  // The c of abc is cut and pasted in front, which makes cab; then it is copied and pasted twice
  // at the end, cabcc, and d follows.
  const typed = 'a b c Shift+ArrowLeft Control+x Home Control+v Shift+Home Control+c End Control+v Control+v d';
  for (const key of typed.split(' ')) await page.keyboard.press(key);
  expect(await field.inputValue()).toBe('');
  await page.evaluate(() => dispatchEvent(new Event('end')));
  await expect.poll(() => field.inputValue()).toBe('cabccd');
  // Whether or not the clipboard has got the text by now.
  await page.keyboard.press('Control+v');
  await expect.poll(() => field.inputValue()).toBe('cabccdc');
});

test('what is typed in two fields while keys are held goes into each of them', async () => {
  const [first, second] = [page.locator('input'), page.locator('textarea')];
  // Filling focuses a field, so the input comes last and has the focus for the 9.
  for (const field of [second, first]) await field.fill('');
  await page.evaluate(() => {
    void keys.holdKeys(new Promise((done) => addEventListener('end', done, { once: true })), 60_000);
  });
  await page.keyboard.press('9');
  // As the 9 waits, this press doesn't move the focus at once: the move is queued between the 9
  // and the h.
  await second.click();
  for (const key of 'hi') await page.keyboard.press(key);
  await page.evaluate(() => dispatchEvent(new Event('end')));
  await expect.poll(async () => [await first.inputValue(), await second.inputValue()]).toEqual(['9', 'hi']);
});

test('from the first key that only the browser can press, the rest is dropped', async () => {
  const field = page.locator('textarea');
  await field.fill('');
  await field.focus();
  await page.evaluate(() => {
    void keys.holdKeys(new Promise((done) => addEventListener('end', done, { once: true })), 60_000);
  });
  // Tab is neither a single character nor among the edits and steps, so `press` answers false and
  // `release` drops b and c.
  for (const key of ['a', 'Tab', 'b', 'c']) await page.keyboard.press(key);
  await page.evaluate(() => dispatchEvent(new Event('end')));
  await expect.poll(() => field.inputValue()).toBe('a');
  // Nothing waits any more.
  await expect
    .poll(async () => {
      // A d that comes before the hold has ended may be dropped too, so it is pressed until one
      // arrives.
      await page.keyboard.press('d');
      return field.inputValue();
    })
    .toMatch(/^ad+$/);
});

test('what is typed before another window is there does nothing here', async () => {
  const field = page.locator('textarea');
  await field.fill('');
  await field.focus();
  const open = () =>
    page.evaluate(() => {
      void keys.dropKeys(new Promise((done) => addEventListener('end', done, { once: true })));
    });
  await open();
  await page.keyboard.type('ab');
  await page.evaluate(() => dispatchEvent(new Event('end')));
  await page.keyboard.type('c');
  await open();
  await page.keyboard.type('d');
  // The second opening is still pending here: it is the press of the pointer that lets the e
  // through.
  await field.click();
  await page.keyboard.type('e');
  expect(await field.inputValue()).toBe('ce');
});
