// The user's key chords. The board's own handlers are written against the default chords: they ask
// `mappedShortcut` which of those a press stands for, so that a changed chord runs the same handler.

import { update } from '../../page/elements.ts';
import { keep, keptFields } from '../../page/storage.ts';
import {
  type ActionId,
  actions,
  type Chords,
  chord,
  defaults,
  isAction,
  isReserved,
  type KeyPress,
} from '../shortcut-table.ts';

const storageKey = 'keyboard-shortcuts';

/** The current chord of every action; empty where it has none. */
export const shortcuts: Readonly<Chords> = { ...defaults, ...stored() };

function stored(): Partial<Chords> {
  const table = Object.entries(keptFields(storageKey));
  return Object.fromEntries(table.filter(([id, value]) => isAction(id) && typeof value === 'string'));
}

/** The text as this computer's keyboard is labelled. */
export const platformShortcut = (text: string, platform = navigator.platform): string =>
  /mac/i.test(platform) ? text.replaceAll('Ctrl', 'Cmd') : text;

/** The action that a press is bound to. */
export function shortcutAction(press: KeyPress): ActionId | undefined {
  const pressed = chord(press);
  return actions.find(({ id }) => shortcuts[id] === pressed)?.id;
}

/** Is it the default chord of some action? Then it does nothing else once that action has another. */
export const defaultChord = (press: KeyPress): boolean => Object.values(defaults).includes(chord(press));

/** The default chord that a press stands for. */
export function mappedShortcut(
  press: KeyPress,
): { id: ActionId; key: string; ctrl: boolean; shift: boolean } | undefined {
  const id = shortcutAction(press);
  if (!id) return undefined;
  const parts = defaults[id].split('+');
  const key = parts.at(-1)!;
  return {
    id,
    key: key === 'Plus' ? '+' : key.toLowerCase(),
    ctrl: parts.includes('Ctrl'),
    shift: parts.includes('Shift'),
  };
}

/** Gives an action a chord, or none. Answers the action that already has it, unless that one may lose it. */
export function setShortcut(id: string, chord: string, replace = false): ActionId | undefined {
  if (!isAction(id)) throw new Error('Unknown action');
  if (isReserved(id, chord))
    throw new Error('This shortcut is reserved by the system or text editing. Choose another combination.');
  const holders = chord ? actions.filter((other) => other.id !== id && shortcuts[other.id] === chord) : [];
  if (holders[0] && !replace) return holders[0].id;
  change({ ...Object.fromEntries(holders.map((other) => [other.id, ''])), [id]: chord });
  keep(storageKey, JSON.stringify(shortcuts));
  return undefined;
}

export function restoreShortcuts(): void {
  change(defaults);
  localStorage.removeItem(storageKey);
}

function change(chords: Partial<Chords>): void {
  Object.assign(shortcuts, chords);
  refreshShortcuts();
}

export function refreshShortcuts(): void {
  for (const button of document.querySelectorAll<HTMLElement>('[data-shortcut-action]'))
    decorateShortcut(button, button.dataset['shortcutAction']!);
}

/**
 * Shows an action's chord on a button: in its `kbd` if it has one, else as `data-shortcut` for the menus that
 * write it behind the label, and in the tooltip.
 */
export function decorateShortcut(button: HTMLElement, id: string): void {
  const { dataset } = button;
  dataset['shortcutAction'] = id;
  const caption = button.querySelector('kbd');
  // A row that shows its chord says all there is to say.
  const label = caption ? '' : button.textContent.trim();
  const title = (dataset['shortcutTitle'] ??= (button.title || label).replace(/\s*\((Ctrl|Cmd)[^()]*\)$/, ''));
  const shown = isAction(id) ? platformShortcut(shortcuts[id]) : '';
  if (caption) {
    // Written only if it differs: decoration itself runs after every change of the page.
    update(caption, { textContent: shown });
    caption.hidden = !shown;
  }
  if (shown && !caption) dataset['shortcut'] = shown;
  else delete dataset['shortcut'];
  button.ariaKeyShortcuts = shown ? shown.replace('Ctrl', 'Control').replace('Cmd', 'Meta') : null;
  const tooltip = platformShortcut(title);
  // "Brush" doesn't show the chord "B".
  button.title = !shown || !title ? title : tooltip.endsWith(`(${shown})`) ? tooltip : `${tooltip} (${shown})`;
}

/** The assistant's keys are only there for those who have it. */
export const mayUse = (id: ActionId): boolean =>
  id !== 'toggle-kestle' || document.documentElement.dataset['kestleAccess'] === 'true';
