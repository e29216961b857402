// Two services for the page's modal dialogs: a yes-or-no question, and the ways out that every dialog has
// besides its own buttons.

import { cancelButton, closedWith, openDialog } from '../../page/dialog.ts';
import { make } from '../../page/elements.ts';
import { hearFirst } from './drag.ts';

/** Asks in a modal dialog; true only if the user chose the confirming button. */
export function confirmDialog(
  message: string,
  { title = 'Confirm change', confirmText = 'Delete', deletes = true } = {},
): Promise<boolean> {
  const cancel = cancelButton();
  const confirm = make('button', { type: 'button', value: 'confirm' }, confirmText);
  confirm.className = deletes ? 'danger' : 'primary';
  const dialog = openDialog(title, make('p', {}, message), make('footer', {}, cancel, confirm));
  for (const choice of [cancel, confirm]) choice.onclick = () => dialog.close(choice.value);
  // Enter, pressed at once, declines.
  cancel.focus({ focusVisible: true });
  return closedWith(dialog, 'confirm');
}

let dismissing = false;

/**
 * A press on the backdrop cancels a dialog just as Escape does, and so does any button whose value is "cancel".
 * (Not a submit button: as the first of its form it would also answer Enter.) Every cancelled dialog closes with
 * the return value "cancel".
 */
export function installDialogDismiss(): void {
  if (dismissing) return;
  dismissing = true;
  let pressed: EventTarget | null = null;
  hearFirst('pointerdown', (event) => {
    // A press beside an open list closes that alone.
    const isListOpen = document.activeElement instanceof HTMLOptionElement;
    pressed = onBackdrop(event) && !isListOpen ? event.target : null;
  });
  hearFirst('click', ({ target }) => {
    // Pressed and released there: selecting text may end on the backdrop.
    const leaving = target === pressed ? target : (target as Element).closest('dialog button[value="cancel"]');
    pressed = null;
    if (leaving instanceof Element) cancel(leaving.closest('dialog')!);
  });
  // Otherwise a dialog that is opened again would close with the answer of the last time.
  hearFirst('cancel', ({ target }) => {
    if (target instanceof HTMLDialogElement) target.returnValue = 'cancel';
  });
}

/** A dialog that must stay open refuses its cancel event. */
function cancel(dialog: HTMLDialogElement): void {
  if (dialog.open && dialog.dispatchEvent(new Event('cancel', { cancelable: true }))) dialog.close('cancel');
}

function onBackdrop({ target, clientX: x, clientY: y }: PointerEvent): boolean {
  // What was written in some of them would be gone.
  if (!(target instanceof HTMLDialogElement) || !target.open || 'staysOpen' in target.dataset) return false;
  const box = target.getBoundingClientRect();
  return x < box.left || x > box.right || y < box.top || y > box.bottom;
}
