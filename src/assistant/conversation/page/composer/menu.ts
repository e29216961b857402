// The menu of what can go along with a message.

import { installMenuKeys } from '../../../../chrome/page/menu-keys.ts';
import { byId } from '../../../../page/elements.ts';
import { placeBeside } from '../../../../page/floating.ts';
import { pressedOnce } from '../../../../page/results.ts';
import { ask } from '../ask.ts';
import { told } from '../notices.ts';
import { paste } from '../text-menu.ts';
import { attach } from './files.ts';

/**
 * Opens the menu beside its button and turns the chosen row into an attachment. A row with a value
 * asks the core for that piece of context, and `attach` adds the answer to the shared state; files
 * and pasting have handlers of their own.
 */
const attachBoard = (row: HTMLButtonElement): Promise<void> =>
  pressedOnce(row, async () => attach(await ask('context', { kind: row.value as 'scene' | 'selection' | 'viewport' })));

export function installAttachMenu(): void {
  installMenuKeys();
  const [button, menu] = [byId('attach'), byId('attachMenu')];
  // Hears opening and closing alike, however they come about, so `ariaExpanded` stays in step.
  menu.addEventListener('toggle', () => {
    const isOpen = menu.matches(':popover-open');
    button.ariaExpanded = String(isOpen);
    if (!isOpen) return;
    placeBeside(menu, button, { gap: 8 });
    menu.querySelector<HTMLElement>('button:enabled')?.focus({ focusVisible: false });
  });
  menu.addEventListener('click', ({ target }) => {
    const row = (target as Element).closest('button');
    if (!row) return;
    menu.hidePopover();
    // A button without a value only closes the menu here.
    if (row.value) void told(attachBoard)(row);
  });
  byId('attachFile').addEventListener('click', () => byId('files').click());
  byId('paste').onclick = told(() => paste());
}
