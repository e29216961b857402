// Renaming a group where its name stands. The field stays until the service has taken the name, or the user gives up.

import { make } from '../../../page/elements.ts';

/** `save` answers the name as it was taken. `finished` hears whether the focus was still there. */
export function inlineConversationRename(
  label: HTMLElement,
  value: string,
  save: (name: string) => Promise<string>,
  finished: (hasFocus: boolean) => void,
): void {
  const field = make('input', { type: 'text', value, maxLength: 100, ariaLabel: 'Group chat name', dir: 'auto' });
  const message = make('small', { role: 'alert' });
  const editor = make('span', { className: 'bc-rename' }, field, message);
  let isSaving = false;
  let isDone = false;

  const finish = (name: string, hasFocus: boolean): void => {
    if (isDone) return;
    isDone = true;
    label.textContent = name;
    editor.replaceWith(label);
    finished(hasFocus);
  };
  const commit = async (hasFocus: boolean): Promise<void> => {
    if (isSaving || isDone) return;
    const name = field.value.trim();
    if (!name && hasFocus) {
      message.textContent = 'Enter a group name.';
      return;
    }
    if (!name || name === value) {
      finish(value, hasFocus);
      return;
    }
    isSaving = true;
    message.textContent = 'Saving…';
    field.disabled = true;
    try {
      finish(await save(name), hasFocus);
    } catch (error) {
      isSaving = field.disabled = false;
      message.textContent = (error as Error).message || 'Could not rename group.';
      if (hasFocus) field.focus();
    }
  };

  for (const type of ['pointerdown', 'click']) editor.addEventListener(type, (event) => event.stopPropagation());
  field.addEventListener('keydown', (event) => {
    event.stopPropagation();
    if (event.isComposing) return;
    if (event.key === 'Enter') void commit(true);
    if (event.key === 'Escape' && !isSaving) finish(value, true);
  });
  field.addEventListener('blur', () => void commit(false));
  label.replaceWith(editor);
  field.focus();
  field.select();
}
