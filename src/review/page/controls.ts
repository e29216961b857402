// Small things that the parts of a review share about their controls.

import { make } from '../../page/elements.ts';
import { iconButton } from '../../page/icons.ts';
import { run } from '../../page/results.ts';

/** Writes an attribute or a text only if it differs: the transport follows every frame. */
export function say<E extends HTMLElement, P extends keyof E>(element: E, property: P, value: E[P]): void {
  if (element[property] !== value) element[property] = value;
}

export function textButton(label: string, action: () => unknown): HTMLButtonElement {
  const button = make('button', { type: 'button', className: 'small bare' }, label);
  button.addEventListener('click', run(action));
  return button;
}

/** One with a cross. */
export function removeButton(label: string, action: () => unknown): HTMLButtonElement {
  const button = textButton('', action);
  button.className = 'small';
  iconButton(button, 'close', label);
  return button;
}
