// Typing in a cell: a field over it, from the first letter to Enter, Tab or leaving it. What can't be taken stays there
// with its reason.

import { make } from '../../../page/elements.ts';
import { run } from '../../../page/results.ts';
import { stored } from '../../table.ts';
import { coerce } from '../../values/cell-input.ts';
import { plainValue } from '../../values/values.ts';
import { applyCellValue, setEditing } from '../state/selection.ts';
import { state } from '../state/tables.ts';
import type { Cell } from './kinds.ts';

export function editText(element: HTMLElement, { row, column }: Cell, typed?: string): void {
  const before = plainValue(stored(row, column.id));
  const field = make('input', {
    className: 'project-cell-input',
    value: typed ?? before,
    ariaLabel: column.name,
    autocomplete: 'off',
  });
  let isOpen = true;
  const end = (): void => {
    isOpen = false;
    const hadFocus = field === document.activeElement;
    field.remove();
    setEditing(false);
    if (hadFocus) element.focus({ preventScroll: true });
  };
  const save = async (): Promise<void> => {
    if (!isOpen) return;
    if (field.value === before) return end();
    try {
      const value = coerce(column, field.value, state?.members ?? []);
      end();
      await applyCellValue(row, column, value);
    } catch (error) {
      field.classList.add('invalid');
      throw error;
    }
  };
  field.addEventListener('blur', run(save));
  field.addEventListener('keydown', (event) => {
    if (event.isComposing) return;
    if (event.key === 'Enter') void run(save)();
    else if (event.key === 'Escape') end();
    else return;
    event.preventDefault();
    event.stopPropagation();
  });
  element.append(field);
  setEditing(true);
  field.focus({ preventScroll: true });
  if (typed === undefined) field.select();
}
