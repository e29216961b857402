// Everything that a button of the page does, by the button's id. Keys, menus and the assistant ask here whether it can be
// done now, and why not; the buttons themselves only show the answer.

import { holdKeys } from '../../../page/hold-keys.ts';
import { run } from '../../../page/results.ts';
import { refusal as editRefusal } from './access.ts';

/** Why it can't be done now: a sentence, or '' where there is just nothing to do. */
type Refusal = () => string | undefined;
type Command = { act: () => unknown; refusal: Refusal };

const table = new Map<string, Command>();

/** For whatever changes the board, and needs something to change. */
export const editing =
  (hasWork: () => boolean = () => true): Refusal =>
  () =>
    editRefusal() ?? (hasWork() ? undefined : '');

/** Says what a button does. What works on the board takes `command` of panels/buttons.ts, which ends typing first. */
export function addCommand(id: string, act: () => unknown, refusal: Refusal = () => undefined): void {
  table.set(id, { act, refusal });
  document.getElementById(id)?.addEventListener('click', () => void run(act)());
}

/** Menus leave out what isn't there. */
export const isCommand = (id: string): boolean => table.has(id);

/** Nothing where it can be done. */
export const whyNot = (id: string): string | undefined => table.get(id)?.refusal();

/** Does what a click on the button would do, wherever it is; fails with the reason why it can't be done. */
export function press(id: string): void {
  const reason = whyNot(id);
  if (reason) throw new Error(reason);
  if (reason !== undefined) return;
  // A button that still shows how it was a moment ago would hear nothing.
  if (shown.has(id)) showRefusals(id);
  document.getElementById(id)?.click();
}

const shown = new Set<string>();

/** The buttons of these commands show whether they can be used. */
export function showRefusals(...ids: string[]): void {
  for (const id of ids) {
    shown.add(id);
    const button = document.getElementById(id) as HTMLButtonElement | null;
    if (button) button.disabled = whyNot(id) !== undefined;
  }
}

/** For commands whose part of the page loads later: a press that comes before it counts as soon as it is there. */
export function commandsOf(part: () => Promise<unknown>, ...ids: string[]): void {
  for (const id of ids) {
    const button = document.getElementById(id)!;
    const wait = async (): Promise<void> => {
      if (isCommand(id)) return;
      await holdKeys(part());
      button.click();
    };
    button.addEventListener('click', () => void run(wait)(), { once: true });
  }
}
