/*
 * Runs the shortcuts dialog as a user would, with recorded presses and with the lists, and checks
 * the stored chords and the button titles. Before each test the default chords are restored and
 * the dialog is opened, in that order, so its rows show the defaults. Afterwards a dialog that is
 * still there is removed.
 */
import { beforeEach, expect, test } from 'vitest';
import { openPage, prepare } from '../../../tests/page.ts';

declare const panelKeys: typeof import('./panel-keys.ts');
declare const shortcuts: typeof import('./shortcuts.ts');

const page = await openPage(
  import.meta.url,
  { panelKeys: './panel-keys.ts', shortcuts: './shortcuts.ts' },
  {
    markup:
      '<button id="keyboard-settings"></button><button id="save" title="Save (Ctrl+S)"></button><input id="field">' +
      '<button id="lock" title="Lock Layer"></button>',
  },
);
await prepare(page, () => panelKeys.installShortcuts());

beforeEach(async () => {
  await page.evaluate(() => shortcuts.restoreShortcuts());
  await page.click('#keyboard-settings');
  return () => page.evaluate(() => document.querySelector('dialog')?.remove());
});
const chordOf = (id: 'save' | 'group' | 'lock') => page.evaluate((action) => shortcuts.shortcuts[action], id);
const record = (label: string) => page.getByRole('button', { name: `Change ${label} shortcut` }).click();
const status = () => page.getByRole('alert').textContent();

test('pressing new keys gives them to the action and shows them on its button', async () => {
  await record('Save');
  // Neither key completes a chord. If one were taken, the recording would end before the real
  // press below.
  for (const key of ['AltGraph', 'Dead'])
    await page.locator(':focus').dispatchEvent('keydown', { key, code: 'BracketLeft', bubbles: true });
  await page.keyboard.press('Control+Alt+k');
  expect(await chordOf('save')).toBe('Ctrl+Alt+K');
  expect(await page.getAttribute('#save', 'title')).toBe('Save (Ctrl+Alt+K)');
  // Lock's title had no chord in the markup, so this one was added, while Save's was replaced.
  expect(await page.getAttribute('#lock', 'title')).toBe('Lock Layer (L)');
  expect(await page.evaluate(() => document.activeElement?.textContent)).toBe('Ctrl+Alt+K');
});

test('refused keys say why, and Escape ends the recording alone', async () => {
  await record('Lock');
  await page.keyboard.press('F11');
  expect(await status()).toContain('reserved');
  // A refused key leaves the recording on, so this Escape ends only that and clears the message.
  // The next one closes the dialog.
  await page.keyboard.press('Escape');
  expect(await status()).toBe('');
  expect(await page.locator('#keyboard-shortcuts').count()).toBe(1);
  await page.keyboard.press('Escape');
  await expect.poll(() => page.locator('#keyboard-shortcuts').count()).toBe(0);
});

test('a chord in use changes hands only after a question', async () => {
  await record('Lock');
  await page.keyboard.press('Control+g');
  await page.getByRole('button', { name: 'Cancel' }).click();
  expect([await chordOf('lock'), await chordOf('group')]).toEqual(['L', 'Ctrl+G']);
  await record('Lock');
  await page.keyboard.press('Control+g');
  await page.getByRole('button', { name: 'Replace' }).click();
  // Polled, because the chord changes hands only after the question's promise has resolved, a
  // little after the click.
  await expect.poll(() => chordOf('group')).toBe('');
  expect(await chordOf('lock')).toBe('Ctrl+G');
});

test('keys can be chosen from lists, but no chord that no press can match', async () => {
  await page.fill('input[type=search]', 'LOCK');
  await page.click('text=Choose keys or clear');
  await page.selectOption('[aria-label="Key for Lock"]', '5');
  await page.click('text=Assign');
  expect(await chordOf('lock')).toBe('5');
  await page.click('text=Choose keys or clear');
  // The key list still stands on 5, the chord just given. 5 is fine alone, but with Shift the
  // press yields another sign, so Assign must go dead.
  await page.selectOption('[aria-label="Modifiers for Lock"]', 'Ctrl+Shift');
  expect(await page.isDisabled('text=Assign')).toBe(true);
  // The quotes ask for the exact text; without them "Choose keys or clear" would match too.
  await page.click('text="Clear"');
  expect(await chordOf('lock')).toBe('');
});

test('a panel opens by its chord, but not while one types', async () => {
  await page.keyboard.press('Escape');
  const presses = await page.evaluate(() => {
    const chat = Object.assign(document.createElement('button'), { id: 'board-chat-open' });
    const presses: string[] = [];
    chat.onclick = () => presses.push('chat');
    document.body.append(chat);
    return Object.assign(globalThis, { presses }).presses;
  });
  expect(presses).toEqual([]);
  await page.focus('#field');
  await page.keyboard.press('Control+Shift+H');
  await page.focus('#save');
  await page.keyboard.press('Control+Shift+H');
  // The chord was pressed twice, but the press in the text field must not count.
  expect(await page.evaluate('presses')).toEqual(['chat']);
});
