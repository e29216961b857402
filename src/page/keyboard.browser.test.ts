/*
 * Opens a chat from a board in a browser page and checks which element has the focus after the
 * chat closes, after its buttons are pressed and after dialogs close. The click and key handlers
 * set up here only show, hide and redraw; the rest is up to keepKeyboard and takeKeyboard, which
 * both get `write` to focus the text. The tests share the page, and each starts with the chat
 * newly opened by Enter.
 */
import { beforeEach, expect, test } from 'vitest';
import { openPage, prepare } from '../../tests/page.ts';

declare const keyboard: typeof import('./keyboard.ts');

/**
 * The pointer hits the i inside the copy button, which that click then replaces, so what was
 * pressed is no longer in the page.
 */
const markup = `<main id="board" tabindex="-1"><button id="open">Chat</button><button id="next">Next</button></main>
  <section id="chat" tabindex="-1" hidden><textarea></textarea><button id="copy"><i>Copy</i></button><button id="ask">Ask</button>
  <dialog><button id="yes">Yes</button></dialog></section>`;
const page = await openPage(import.meta.url, { keyboard: './keyboard.ts' }, { markup });

await prepare(page, () => {
  const find = <E extends HTMLElement>(selector: string): E => document.querySelector<E>(selector)!;
  const chat = find('#chat');
  const write = (): void => find('textarea').focus();
  keyboard.keepKeyboard(chat, write);
  find('#open').onclick = () => {
    chat.hidden = false;
    keyboard.takeKeyboard(chat, write);
  };
  find('#ask').onclick = () => find<HTMLDialogElement>('dialog').showModal();
  // Its look changes with each press.
  find('#copy').onclick = () =>
    find('#copy').replaceChildren(Object.assign(document.createElement('i'), { textContent: 'Copied' }));
  find('#yes').onclick = () => find<HTMLDialogElement>('dialog').close();
  chat.onkeydown = ({ key }) => {
    if (key === 'Escape') chat.hidden = true;
  };
});

/**
 * The text field has no id, so it answers with its tag name.
 */
const focused = () => page.evaluate(() => document.activeElement?.id || document.activeElement?.localName);

beforeEach(async () => {
  await page.evaluate(() => (document.getElementById('chat')!.hidden = true));
  // The first test expects the focus to return to this button, wherever an earlier test has left
  // it.
  await page.focus('#open');
  await page.keyboard.press('Enter');
});

test('what closes gives the keyboard back to what had opened it, and Tab goes on from there', async () => {
  expect(await focused()).toBe('textarea');
  await page.keyboard.press('Escape');
  await page.keyboard.press('Tab');
  expect(await focused()).toBe('next');
});

test('a button leaves it to the text after a press with the pointer, also when its dialog closes, and keeps it from Tab', async () => {
  for (const button of ['copy', 'ask']) {
    await page.click(`#${button}`);
    if (button === 'ask') await page.click('#yes');
    await expect.poll(focused).toBe('textarea');
  }
  await page.keyboard.press('Tab');
  // Pressed by key, the button keeps the focus that it gives up after the pointer.
  await page.keyboard.press('Enter');
  expect(await focused()).toBe('copy');
  // But letters are meant for the text.
  await page.keyboard.type('hi');
  expect(await page.inputValue('textarea')).toBe('hi');
});

test('what a dialog opens has the keyboard once the dialog has gone', async () => {
  await page.keyboard.press('Escape');
  await page.evaluate(() => {
    const dialog = document.body.appendChild(document.createElement('dialog'));
    dialog.append(document.createElement('input'));
    dialog.showModal();
    // The modal dialog makes the chat inert, so its text can't take the focus until the dialog
    // closes 50 ms later.
    document.getElementById('open')!.click();
    setTimeout(() => dialog.close(), 50);
  });
  await expect.poll(focused).toBe('textarea');
});
