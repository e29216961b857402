// Dialogs about people: one at a time, with a heading and the way out above everything else.

import { sentence } from '../../bridge/bridge.ts';
import { isolated } from '../../model/isolated.ts';
import { button, openDialog } from '../../page/dialog.ts';
import { make } from '../../page/elements.ts';
import { attempt, pressedOnce } from '../../page/results.ts';

let shown: HTMLDialogElement | undefined;

/** Takes the place of the one that is open. */
export function openPeopleDialog(title: string, className = ''): HTMLDialogElement {
  closePeopleDialog();
  const dialog = openDialog({
    title,
    className: `people-dialog ${className}`.trim(),
    cross: `Close ${isolated(title)}`,
  });
  shown = dialog;
  dialog.addEventListener('close', () => {
    if (shown === dialog) shown = undefined;
  });
  return dialog;
}

export const closePeopleDialog = (): void => shown?.close('cancel');

/**
 * Fills the dialog with what takes a moment to get. A failure stands in its place, with the way to try again; what comes
 * after the dialog was closed is dropped.
 */
export async function fillLater<Found>(
  dialog: HTMLDialogElement,
  loading: string,
  get: () => Promise<Found>,
  fill: (found: Found) => void,
): Promise<void> {
  const line = make('p', { role: 'status' }, loading);
  dialog.append(line);
  let found: Found;
  try {
    found = await get();
  } catch (error) {
    line.textContent = sentence(error);
    const again = (retry: HTMLElement): void => {
      line.remove();
      retry.remove();
      void fillLater(dialog, loading, get, fill);
    };
    line.after(button('Retry', again, { className: 'retry' }));
    return;
  }
  line.remove();
  if (dialog.open) fill(found);
}

export type FaultLine = HTMLElement & {
  say(error: unknown): void;
  /** Does what a button asks for, which can't be pressed again meanwhile. Answers whether all went well. */
  attempt(work: () => unknown, button?: HTMLButtonElement): Promise<boolean>;
  /** One that does so by itself. */
  button(label: string, work: () => unknown): HTMLButtonElement;
};

/** A line for what went wrong, at the end of what it is about. */
export function faultLine(text = ''): FaultLine {
  const line = make('p', { className: 'field-error', role: 'alert', hidden: !text }, text);
  const write = (text: string): void => {
    line.textContent = text;
    line.hidden = !text;
    if (text) line.scrollIntoView({ block: 'nearest' });
  };
  const fault: FaultLine = Object.assign(line, {
    say: (error: unknown) => write(sentence(error)),
    attempt: (work: () => unknown, button?: HTMLButtonElement) =>
      attempt(write, () => (button ? pressedOnce(button, work) : work())),
    button: (label: string, work: () => unknown) => button(label, (pressed) => fault.attempt(work, pressed)),
  });
  return fault;
}
