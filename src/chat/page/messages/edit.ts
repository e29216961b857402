// Changing a message that one has written, and deleting it.

import { make } from '../../../page/elements.ts';
import { sentence } from '../../../shell/bridge.ts';
import { upload } from '../composer/uploads.ts';
import { ask, runInChat, showStatus } from '../state.ts';
import { refresh, revise } from './loaded.ts';
import type { MessageRow } from './message.ts';
import { deleteMessage } from './own-changes.ts';

const longest = 12_000;

export function editMessage(row: MessageRow): void {
  if (row.form) {
    row.form.querySelector('textarea')!.focus();
    return;
  }
  const { id, text } = row.message;
  const field = make('textarea', { value: text, maxLength: longest, ariaLabel: 'Edit message', dir: 'auto' });
  const cancel = make('button', { type: 'button', className: 'small' }, 'Cancel');
  const save = make('button', { type: 'submit', className: 'small primary' }, 'Save');
  const form = make('form', { className: 'bc-edit' }, field, make('footer', {}, cancel, save));
  const close = (): void => {
    row.form = undefined;
    row.draw(row.message);
  };
  cancel.addEventListener('click', close);
  form.addEventListener('submit', async (event) => {
    event.preventDefault();
    if (save.disabled) return;
    save.disabled = true;
    try {
      if (field.value !== text) {
        await ask('edit', { id, text: field.value });
        revise({ ...row.message, text: field.value, editedAt: Date.now() });
      }
      close();
      await refresh();
    } catch (error) {
      save.disabled = false;
      showStatus(sentence(error), true);
    }
  });
  field.addEventListener('keydown', (event) => {
    if (event.isComposing) return;
    if (event.key === 'Escape') close();
    else if (event.key === 'Enter' && !event.shiftKey) form.requestSubmit();
    else return;
    event.preventDefault();
    event.stopPropagation();
  });
  // Files are attached to new messages alone.
  field.addEventListener('paste', (event) => {
    if (![...(event.clipboardData?.items ?? [])].some(({ type }) => type.startsWith('image/'))) return;
    event.preventDefault();
    void upload(undefined, true);
  });
  row.form = form;
  row.draw(row.message);
  field.focus();
  field.setSelectionRange(text.length, text.length);
  form.scrollIntoView({ block: 'nearest' });
}

/** Asks first, at the foot of the messages; one question at a time, about the message that was chosen last. */
export function askToDelete({ message }: MessageRow, parent: HTMLElement): void {
  closeQuestion(parent);
  const keep = make('button', { type: 'button', className: 'small' }, 'Keep');
  const remove = make('button', { type: 'button', className: 'small danger' }, 'Delete');
  const question = make(
    'div',
    { className: 'bc-confirm', role: 'alertdialog', ariaLabel: 'Delete this message?' },
    make('span', {}, 'Delete this message? '),
    keep,
    remove,
  );
  keep.addEventListener('click', () => question.remove());
  remove.addEventListener(
    'click',
    runInChat(() => {
      question.remove();
      return deleteMessage(message);
    }),
  );
  question.addEventListener('keydown', (event) => {
    if (event.key !== 'Escape') return;
    event.stopPropagation();
    question.remove();
  });
  parent.append(question);
  keep.focus({ focusVisible: true });
}

export const closeQuestion = (parent: HTMLElement): void => parent.querySelector('.bc-confirm')?.remove();
