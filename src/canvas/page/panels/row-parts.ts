// What the rows of the layers palette are made of.

import { isolated } from '../../../model/isolated.ts';
import { button } from '../../../page/dialog.ts';
import { make } from '../../../page/elements.ts';
import { type IconName, icon } from '../../../page/icons.ts';
import { run } from '../../../page/results.ts';
import type { Row } from '../../../page/row-list.ts';
import { folded, setFolded } from './folding.ts';

/** A small button that shows an icon or a sign. */
export function rowButton(
  face: Node | string,
  className: string,
  action: () => unknown,
  label?: string,
): HTMLButtonElement {
  const made = button([face], action, { className: `icon-button small ${className}` });
  if (label) made.title = made.ariaLabel = label;
  return made;
}

/** The name of what the row stands for, which selects it. */
export function nameButton(action: () => unknown, rename?: (button: HTMLElement) => void): HTMLButtonElement {
  const name = button('', action, { className: 'row-name', dir: 'auto' });
  if (rename) {
    name.addEventListener('dblclick', () => rename(name));
    name.addEventListener('keydown', ({ key }) => key === 'F2' && rename(name));
  }
  return name;
}

export const foldButton = (id: string): HTMLButtonElement =>
  rowButton(icon('chevron'), 'row-fold', () => setFolded(id, !folded.has(id)));

/** Shows whether the branch is folded; an empty place where there is nothing to fold. */
export function drawFold(button: HTMLButtonElement, id: string, label: string, canFold = true): void {
  const isOpen = canFold && !folded.has(id);
  button.disabled = !canFold;
  button.ariaExpanded = canFold ? String(isOpen) : null;
  button.title = button.ariaLabel = label;
}

/** Shows a state by its icon. */
export function drawState(button: HTMLElement, isPressed: boolean, name: IconName, label: string): void {
  if (button.dataset['icon'] !== name) button.replaceChildren(icon(name));
  button.dataset['icon'] = name;
  button.ariaPressed = String(isPressed);
  button.title = button.ariaLabel = label;
}

/** A field for the colour of a layer or group: one undo step for each choice that the user rests on. */
export function colorField(label: string, choose: (color: string) => unknown): HTMLInputElement {
  const field = make('input', { type: 'color', className: 'row-color', title: label, ariaLabel: label });
  field.addEventListener(
    'change',
    run(() => choose(field.value)),
  );
  return field;
}

/** Without a colour it shows a hollow swatch, and offers this one. */
export function drawColor(field: HTMLInputElement, color = ''): void {
  // What the user is choosing at this moment stays.
  if (field.dataset['color'] === color) return;
  field.dataset['color'] = color;
  field.classList.toggle('none', !color);
  field.value = color || '#b7ee85';
}

/** Says whose buttons these are to whoever can't see the row around them. */
export function nameButtons(row: HTMLElement, selector: string, name: string): void {
  for (const button of row.querySelectorAll<HTMLElement>(selector))
    button.ariaLabel = `${button.title}: ${isolated(name)}`;
}

/** Finds the parts of a row again. */
export const part = <E extends HTMLElement>(row: HTMLElement, selector: string): E => row.querySelector<E>(selector)!;

export const headingRow = (text: string): Row => ({
  key: `heading ${text}`,
  height: 48,
  make: () => make('h3', { className: 'list-heading muted' }, text),
});

/** Ends that something is shown alone. */
export const clearRow = (label: string, clear: () => void): Row => ({
  key: label,
  make: () => button(label, clear, { className: 'list-clear small' }),
});
