// Dialogs about tables: a heading, what it is about, and buttons at the end.

import { make } from '../../../page/elements.ts';
import { run } from '../../../page/results.ts';
import { showBoardDialog } from '../board/host.ts';

/** Opens a modal dialog with the first field focused, or the first button. It leaves the page once it is closed. */
export function openDialog(title: string, ...content: (Node | string)[]): HTMLDialogElement {
  const heading = make('h2', { dir: 'auto' }, title);
  const dialog = make('dialog', { className: 'project-column-dialog', ariaLabel: title }, heading, ...content);
  showBoardDialog(dialog);
  dialog.querySelector<HTMLElement>('input:enabled, textarea:enabled')?.focus({ preventScroll: true });
  return dialog;
}

/** A button whose failure is shown to the user. "Cancel" needs none: `value: 'cancel'` closes its dialog. */
export function button(
  label: string,
  action: (from: HTMLButtonElement) => unknown,
  properties: Partial<HTMLButtonElement> = {},
): HTMLButtonElement {
  const made = make('button', { type: 'button', ...properties }, label);
  made.addEventListener(
    'click',
    run(() => action(made)),
  );
  return made;
}

/** Enter in this field presses the button. */
export function confirmByEnter(field: HTMLInputElement, submit: HTMLButtonElement): void {
  field.addEventListener('keydown', (event) => {
    if (event.key !== 'Enter' || event.isComposing) return;
    event.preventDefault();
    submit.click();
  });
}

export const cancelButton = (label = 'Cancel'): HTMLButtonElement =>
  make('button', { type: 'button', value: 'cancel' }, label);

/** Resolves when the dialog has closed: true if through the button that gave it this answer. */
export const closedWith = (dialog: HTMLDialogElement, answer: string): Promise<boolean> =>
  new Promise((resolve) =>
    dialog.addEventListener('close', () => resolve(dialog.returnValue === answer), { once: true }),
  );
