// The row of buttons below what is written.

import { make } from '../../../page/elements.ts';
import { iconButton } from '../../../page/icons.ts';
import { toggleEmojiPicker, warmEmojiPicker } from '../emoji/picker.ts';
import { upload } from './uploads.ts';

type Tools = {
  readonly element: HTMLElement;
  draw(state: { isUploading: boolean; isReady: boolean }): void;
};

type Presses = {
  chooseGif(button: HTMLElement): void;
  insert(emoji: string): void;
  /** The row of buttons that style the text. */
  readonly styles: HTMLElement;
};

export function composerTools({ chooseGif, insert, styles }: Presses): Tools {
  const tool = (label: string, press: (button: HTMLElement) => unknown): HTMLButtonElement => {
    const button = make('button', { type: 'button', className: 'icon-button', title: label, ariaLabel: label });
    button.addEventListener('click', () => press(button));
    return button;
  };
  const attach = tool('Attach files', () => upload());
  iconButton(attach, 'plus', 'Attach files');
  const gif = tool('Choose a GIF', chooseGif);
  gif.textContent = 'GIF';
  const emoji = tool('Add emoji', (button) => toggleEmojiPicker(button, insert));
  iconButton(emoji, 'smile', 'Add emoji');
  emoji.addEventListener('pointerenter', () => void warmEmojiPicker().catch(() => {}));
  const format = tool('Text formatting', () => {
    styles.hidden = !styles.hidden;
    format.ariaPressed = String(!styles.hidden);
  });
  format.textContent = 'Aa';
  const hint = make('span', { className: 'bc-gap', title: 'Enter to send - Shift+Enter for a new line' });
  const post = iconButton(make('button', { type: 'submit', className: 'bc-send' }), 'send', 'Send (Enter)')!;

  const element = make('div', { className: 'bc-tools' }, attach, gif, emoji, format, hint, post);
  // The text keeps its selection.
  element.addEventListener('mousedown', (event) => event.preventDefault());
  return {
    element,
    draw({ isUploading, isReady }) {
      attach.disabled = gif.disabled = isUploading;
      post.disabled = !isReady;
    },
  };
}
