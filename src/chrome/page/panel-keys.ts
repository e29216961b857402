// The chords shown beside what they press, and those of four panels that the board's own keys don't know about.

import { findBesideBoard } from '../../page/elements.ts';
import { nextFrame } from '../../page/frames.ts';
import { later } from '../../page/later.ts';
import { run } from '../../page/results.ts';
import { type ActionId, actions } from '../shortcut-table.ts';
import { decorateShortcut, mayUse, refreshShortcuts, shortcutAction } from './shortcuts.ts';

const settings = later(() => import('./keyboard-settings.ts'));

/** The buttons behind the panels' chords; each is there once its feature is. */
const toggles: Partial<Record<ActionId, () => HTMLElement | null>> = {
  'toggle-board': () => findBesideBoard<HTMLElement>('.table-board-toggle'),
  'toggle-sidebar': () => findBesideBoard<HTMLElement>('.table-sidebar-toggle'),
  'toggle-chat': () => document.getElementById('board-chat-open'),
  'toggle-kestle': () => document.getElementById('assistant-bar-open'),
};

export function installShortcuts(): void {
  document.getElementById('keyboard-settings')?.addEventListener(
    'click',
    run(async () => (await settings()).keyboardSettings()),
  );
  refreshShortcuts();
  decorate();
  // What comes and goes all the time, on the board and in a table, has no chords.
  const isLasting = ({ target }: MutationRecord): boolean => !(target as Element).closest('#world, .project-view');
  new MutationObserver((changes) => {
    if (changes.some(isLasting)) nextFrame(decorate);
  }).observe(document.body, { childList: true, subtree: true });
  addEventListener('keydown', togglePanel, true);
}

function decorate(): void {
  for (const { id } of actions) {
    const button = toggles[id]?.() ?? document.getElementById(id);
    if (button instanceof HTMLButtonElement) decorateShortcut(button, id);
  }
}

function togglePanel(event: KeyboardEvent): void {
  const { target } = event;
  if (event.defaultPrevented || event.isComposing) return;
  // Whatever waits for its first letter has no keys of its own yet.
  const isWritten = (place: HTMLElement) => place.isContentEditable && !place.matches('.blank');
  if (target instanceof HTMLElement && (isWritten(target) || target.closest('input, textarea, select, dialog'))) return;
  const id = shortcutAction(event);
  const button = id && toggles[id];
  if (!button || !mayUse(id)) return;
  event.preventDefault();
  event.stopImmediatePropagation();
  const leave = id === 'toggle-chat' && findBesideBoard<HTMLElement>('#board-chat .bc-close');
  (leave || button())?.click();
}
