// What can be done with the message under the pointer or the focus. There is one bar, which goes from message to message.

import { setChildren } from '../../../page/children.ts';
import { signButton } from '../../../page/dialog.ts';
import { make } from '../../../page/elements.ts';
import type { IconName } from '../../../page/icons.ts';
import { emojiPickerAnchor, toggleEmojiPicker } from '../emoji/picker.ts';
import { askToDelete, editMessage } from './edit.ts';
import { openThread } from './loaded.ts';
import type { MessageRow } from './message.ts';
import { react } from './own-changes.ts';

/** `feed` holds the lists, and the question before a deletion. */
export function installActions(feed: HTMLElement, rowOf: (element: HTMLElement) => MessageRow | undefined): void {
  const bar = make('div', { className: 'bc-actions floats', role: 'toolbar', ariaLabel: 'Message' });
  // Undefined whenever the bar is out of the page; `show` keeps the two in step.
  let shown: MessageRow | undefined;

  // The buttons are made once and read `shown` at the moment of the press, so the same elements
  // serve whichever message the bar stands on.
  const button = (icon: IconName, label: string, press: (row: MessageRow) => void): HTMLElement =>
    signButton(icon, label, () => shown && press(shown), { className: 'small' });
  const smile: HTMLElement = button('smile', 'Add emoji reaction', ({ message }) =>
    toggleEmojiPicker(smile, (emoji) => react(message, emoji)),
  );
  const thread = button('chat', 'Reply in thread', ({ message }) => openThread(message));
  const edit = button('pen', 'Edit message', editMessage);
  const remove = button('trash', 'Delete message', (row) => askToDelete(row, feed));

  // A deleted or local-only message counts as no message, and the bar leaves the page.
  const show = (row: MessageRow | undefined): void => {
    shown = row && !row.message.deleted && !row.message.localOnly ? row : undefined;
    if (!shown) {
      bar.remove();
      return;
    }
    const { element, message } = shown;
    const buttons = [
      smile,
      ...(message.parentId || message.replies ? [] : [thread]),
      ...(message.mine ? [edit, remove] : []),
    ];
    setChildren(bar, buttons);
    // Near the top edge of the list the bar takes its low form: a row at 210 under a list that
    // begins at 200 is 10 away, less than 14.
    const edge = element.closest('.bc-list')!.getBoundingClientRect().top;
    bar.classList.toggle('low', element.getBoundingClientRect().top - edge < 14);
    // Appending it again to the same row would take the focus from a button in it.
    if (bar.parentElement !== element) element.append(bar);
  };
  /** The picker that was opened from here stands beside it. */
  const isHeld = (): boolean => emojiPickerAnchor() === smile;
  // Between messages the bar stays where it was, and an open picker holds it in place.
  const follow = ({ target }: Event): void => {
    if (isHeld()) return;
    const message = target instanceof Element && target.closest<HTMLElement>('.bc-message');
    if (message) show(rowOf(message));
  };
  feed.addEventListener('pointerover', follow);
  feed.addEventListener('focusin', follow);
  // Whoever works by keyboard keeps the bar, as long as the focus is in its message.
  feed.addEventListener('pointerleave', () => {
    if (!isHeld() && !shown?.element.contains(document.activeElement)) show(undefined);
  });
}
