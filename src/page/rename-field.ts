// Renaming in place: a field stands where the name stood until the user confirms or leaves it.

import { make } from './elements.ts';

export type RenameOptions = {
  label: string;
  /** The most characters that it takes. */
  limit: number;
  /** Hears the new name, once; never when it stayed as it was, was cleared, or Escape was pressed. */
  confirm(name: string): void;
  /** Called once, with or without a new name. */
  closed?(): void;
};

/** Answers the way to close it without a new name. */
export function renameField(place: HTMLElement, name: string, options: RenameOptions): () => void {
  const { label, limit, confirm, closed } = options;
  const field = make('input', {
    className: 'rename-field',
    type: 'text',
    value: name,
    maxLength: limit,
    ariaLabel: label,
    autocomplete: 'off',
  });
  let isOpen = true;
  const close = (): void => {
    if (!isOpen) return;
    isOpen = false;
    field.remove();
    place.hidden = false;
    closed?.();
  };
  const save = (): void => {
    if (!isOpen) return;
    const typed = field.value.trim();
    close();
    if (typed && typed !== name) confirm(typed);
  };
  field.addEventListener('blur', save);
  field.addEventListener('keydown', (event) => {
    if (event.isComposing || (event.key !== 'Enter' && event.key !== 'Escape')) return;
    event.preventDefault();
    if (event.key === 'Enter') save();
    else close();
    place.focus();
  });
  place.hidden = true;
  place.after(field);
  field.focus();
  field.select();
  return close;
}
