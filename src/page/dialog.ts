// Dialogs: a heading, what it is about, and buttons at the end.

import { announcement } from './announcement.ts';
import { make } from './elements.ts';
import { type IconName, iconButton } from './icons.ts';
import { beforeNextKey } from './next-key.ts';
import { run } from './results.ts';

type Heading = {
  title: string;
  /** For those who hear the page, where it isn't the title. */
  ariaLabel?: string;
  id?: string;
  className?: string;
  /** What the way out beside the title is called, where there is one. */
  cross?: string;
  /** It isn't about the open board, and stays when another one comes. */
  outlivesBoard?: boolean;
};

/** Told when another board takes the place of the open one. */
export const boardDialogsEnd = announcement();

/**
 * Opens a modal dialog with the first field focused, or the first button. It leaves the page once it is closed, and
 * another board closes it.
 */
export function openDialog(heading: string | Heading, ...content: (Node | string)[]): HTMLDialogElement {
  const { title, cross, outlivesBoard, ...look } = typeof heading === 'string' ? { title: heading } : heading;
  const name = make('h2', { dir: 'auto' }, title);
  const close = cross && iconButton(cancelButton(''), 'close', cross);
  const dialog = make(
    'dialog',
    { ariaLabel: title, ...look },
    close ? make('header', { className: 'dialog-head' }, name, close) : name,
    ...content,
  );
  dialog.addEventListener('close', () => dialog.remove());
  document.body.append(dialog);
  showDialog(dialog, outlivesBoard);
  if (close) {
    // Else the way out has it.
    dialog.tabIndex = -1;
    dialog.focus();
  }
  dialog.querySelector<HTMLElement>('input:enabled, textarea:enabled')?.focus({ preventScroll: true });
  return dialog;
}

/** Shows a dialog that is there already, until it is closed or another board comes. */
export function showDialog(dialog: HTMLDialogElement, outlivesBoard = false): void {
  beforeNextKey(tellClosed);
  tellClosed();
  if (!outlivesBoard) {
    const stopHearing = boardDialogsEnd.hear(() => dialog.close('cancel'));
    dialog.addEventListener('close', stopHearing, { once: true });
  }
  dialog.addEventListener('close', hearOnce, true);
  dialog.showModal();
  // Reading begins at the top, also where the button that has the focus stands far below.
  dialog.scrollTop = 0;
  shown.add(dialog);
}

const shown = new Set<HTMLDialogElement>();
/** The browser is still to say of each that it has closed. */
const told: (EventTarget | null)[] = [];

/** What was chosen in a dialog is done before the next key, which may be an undo. */
function tellClosed(): void {
  for (const dialog of shown) {
    if (dialog.open) continue;
    told.push(dialog);
    dialog.dispatchEvent(new Event('close'));
  }
}

function hearOnce(event: Event): void {
  const at = event.isTrusted ? told.indexOf(event.target) : -1;
  if (at < 0) shown.delete(event.target as HTMLDialogElement);
  else {
    told.splice(at, 1);
    event.stopImmediatePropagation();
  }
}

/** A button whose failure is shown to the user. "Cancel" needs none: `value: 'cancel'` closes its dialog. */
export function button(
  label: string | readonly (Node | string)[],
  action: (from: HTMLButtonElement) => unknown,
  properties: Partial<HTMLButtonElement> = {},
): HTMLButtonElement {
  const made = make('button', { type: 'button', ...properties }, ...[label].flat());
  made.addEventListener(
    'click',
    run(() => action(made)),
  );
  return made;
}

/** The same with an icon alone. The label is its tooltip. */
export const signButton = (
  icon: IconName,
  label: string,
  action: (from: HTMLButtonElement) => unknown,
  properties: Partial<HTMLButtonElement> = {},
): HTMLButtonElement => iconButton(button('', action, properties), icon, label)!;

/** Enter presses the button: in this field or, if it is a part of the dialog, in each of its fields with one line or a list. */
export function confirmByEnter(field: HTMLElement, submit: HTMLButtonElement): void {
  field.addEventListener('keydown', (event) => {
    if (event.key !== 'Enter' || event.isComposing) return;
    const target = event.target as HTMLElement;
    if (target !== field && !target.matches('input:not([type="search"], [type="color"]), select')) return;
    event.preventDefault();
    // Some take their text only when they are left.
    target.blur();
    target.focus();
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
