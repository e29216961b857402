// The row of buttons below what is written.

import { button, signButton } from '../../../page/dialog.ts';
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

/**
 * The row is built once. Afterwards the caller keeps it up to date through draw, which touches
 * only the attach, GIF and send buttons.
 */
export function composerTools({ chooseGif, insert, styles }: Presses): Tools {
  const tool = (sign: string, label: string, press: (button: HTMLElement) => unknown): HTMLButtonElement =>
    button(sign, press, { className: 'icon-button', title: label, ariaLabel: label });
  // The wrapper drops the button that a press hands over: upload would take it for a list of paths
  // instead of letting the user choose.
  const attach = signButton('plus', 'Attach files', () => upload());
  const gif = tool('GIF', 'Choose a GIF', chooseGif);
  const emoji = signButton('smile', 'Add emoji', (button) => toggleEmojiPicker(button, insert));
  // Loading begins when the pointer arrives, ahead of the click. A failure is dropped here because
  // the click asks for the same things again.
  emoji.addEventListener('pointerenter', () => void warmEmojiPicker().catch(() => {}));
  const format = tool('Aa', 'Text formatting', (button) => {
    styles.hidden = !styles.hidden;
    // Read after the flip, so "true" means that the styles are now in view.
    button.ariaPressed = String(!styles.hidden);
  });
  const hint = make('span', { className: 'bc-gap', title: 'Enter to send - Shift+Enter for a new line' });
  // It has no handler here: as a submit button it acts through the form around it.
  const post = iconButton(make('button', { type: 'submit', className: 'bc-send' }), 'send', 'Send (Enter)')!;

  const element = make('div', { className: 'bc-tools' }, attach, gif, emoji, format, hint, post);
  // The text keeps its selection.
  element.addEventListener('mousedown', (event) => event.preventDefault());
  return {
    element,
    draw({ isUploading, isReady }) {
      // A draft takes one lot of files at a time, so both ways of adding some are shut meanwhile;
      // emoji and formatting stay usable.
      attach.disabled = gif.disabled = isUploading;
      post.disabled = !isReady;
    },
  };
}
