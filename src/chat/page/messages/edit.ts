// Changing a message that one has written, and deleting it.

import { sentence } from '../../../bridge/bridge.ts';
import { button } from '../../../page/dialog.ts';
import { make } from '../../../page/elements.ts';
import { longestText } from '../../messages.ts';
import { askPlace } from '../ask-chat.ts';
import { changeOf, keepChange } from '../composer/drafts.ts';
import { upload } from '../composer/uploads.ts';
import { context, runInChat, showStatus } from '../state.ts';
import { refresh, revise } from './loaded.ts';
import type { MessageRow } from './message.ts';
import { deleteMessage } from './own-changes.ts';

export function editMessage(row: MessageRow): void {
  // A form that is already open is kept with what has been typed in it. The row is drawn before
  // the focus is set, because a field outside the page can't take it.
  row.form ??= editForm(row);
  row.draw(row.message);
  const field = row.form.querySelector('textarea')!;
  field.focus();
  field.setSelectionRange(field.value.length, field.value.length);
  row.form.scrollIntoView({ block: 'nearest' });
}

/** Whoever was changing a message before it left the page finds it as he left it. */
export function resumeEdit(row: MessageRow): void {
  const { id, mine, deleted } = row.message;
  // The test is for undefined, so a change that emptied the field is still resumed.
  if (!mine || deleted || changeOf(id) === undefined) return;
  row.form = editForm(row);
  row.draw(row.message);
}

function editForm(row: MessageRow): HTMLElement {
  // Needs a conversation to be shown. The form remembers it, so that saving goes there even if the
  // user has moved to another one meanwhile.
  const place = context!;
  const { id, text } = row.message;
  const field = make('textarea', {
    ...{ value: changeOf(id) ?? text, maxLength: longestText },
    ...{ ariaLabel: 'Edit message', dir: 'auto' },
  });
  const cancel = make('button', { type: 'button', className: 'small' }, 'Cancel');
  const save = make('button', { type: 'submit', className: 'small primary' }, 'Save');
  const form = make('form', { className: 'bc-edit' }, field, make('footer', {}, cancel, save));
  const close = (): void => {
    // The kept change goes together with the form; otherwise `resumeEdit` would open it again.
    keepChange(id);
    row.form = undefined;
    row.draw(row.message);
  };
  const isHere = (): boolean => context?.id === place.id;
  cancel.addEventListener('click', close);
  field.addEventListener('input', () => keepChange(id, field.value));
  form.addEventListener('submit', async (event) => {
    event.preventDefault();
    // Enter can submit again before the first answer has come; one request is enough.
    if (save.disabled) return;
    // What is typed next is another message.
    save.disabled = field.disabled = true;
    const next = field.value;
    try {
      // Text that is the same as when the form was made closes the form without a request.
      if (next !== text) {
        await askPlace('edit', place, { id, text: next });
        // Shows the new text without waiting for the refresh. It builds on the row's message as it
        // is now, which may have changed since the form opened.
        revise({ ...row.message, text: next, editedAt: Date.now() });
      }
      close();
      if (isHere()) await refresh();
    } catch (error) {
      // The form stays open with the typed text, ready for another attempt. The status is shown
      // just in the conversation that it concerns.
      save.disabled = field.disabled = false;
      if (isHere()) showStatus(sentence(error), true);
    }
  });
  field.addEventListener('keydown', (event) => {
    // During composition Enter and Escape belong to the input method, for instance to accept a
    // word.
    if (event.isComposing) return;
    if (event.key === 'Escape') close();
    else if (event.key === 'Enter' && !event.shiftKey) form.requestSubmit();
    else return;
    // Reached for Escape and for Enter without Shift; Shift+Enter has returned above and makes a
    // new line.
    event.preventDefault();
    event.stopPropagation();
  });
  // Files are attached to new messages alone.
  field.addEventListener('paste', (event) => {
    // One picture among the items is enough to take over the whole paste, so text that came along
    // with it isn't inserted either.
    if (![...(event.clipboardData?.items ?? [])].some(({ type }) => type.startsWith('image/'))) return;
    event.preventDefault();
    void upload(undefined, true);
  });
  return form;
}

/** Asks first, at the foot of the messages; one question at a time, about the message that was chosen last. */
export function askToDelete({ message }: MessageRow, parent: HTMLElement): void {
  closeQuestion(parent);
  const keep = button('Keep', () => question.remove(), { className: 'small' });
  // The question goes before the deletion starts, so it can't be answered twice.
  const act = runInChat(() => {
    question.remove();
    return deleteMessage(message);
  });
  const question = make(
    'div',
    { className: 'bc-confirm floats', role: 'alertdialog', ariaLabel: 'Delete this message?' },
    make('span', {}, 'Delete this message? '),
    keep,
    button('Delete', act, { className: 'small danger' }),
  );
  question.addEventListener('keydown', (event) => {
    if (event.key !== 'Escape') return;
    // Escape answers this question alone and doesn't reach the handlers of the elements around it.
    event.stopPropagation();
    question.remove();
  });
  parent.append(question);
  // The harmless answer has the focus, so a hasty Enter deletes nothing.
  keep.focus({ focusVisible: true });
}

export const closeQuestion = (parent: HTMLElement): void => parent.querySelector('.bc-confirm')?.remove();
