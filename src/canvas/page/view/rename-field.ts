// Renaming in place: a field stands where the name stood until the user confirms or leaves it.

import { make } from '../../../page/elements.ts';
import { boardLeaves } from '../board/scene.ts';

type Options = {
  label: string;
  /** The most characters that it takes. */
  limit: number;
  /** Hears the new name, once; never when it stayed as it was, was cleared, or Escape was pressed. */
  confirm(name: string): void;
};

export function renameField(place: HTMLElement, name: string, { label, limit, confirm }: Options): void {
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
    isOpen = false;
    stopHearing();
    field.remove();
    place.hidden = false;
  };
  const save = (): void => {
    if (!isOpen) return;
    const typed = field.value.trim();
    close();
    if (typed && typed !== name) confirm(typed);
  };
  const stopHearing = boardLeaves.hear(close);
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
}
