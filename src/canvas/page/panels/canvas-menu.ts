// The board's own menu. Nearly every entry presses one of the page's command buttons, and is missing or disabled as
// that one is.

import { createFlyouts, type Flyouts } from '../../../chrome/page/flyout-menu.ts';
import { decorateShortcut } from '../../../chrome/page/shortcuts.ts';
import { hearAll } from '../../../page/announcement.ts';
import { button } from '../../../page/dialog.ts';
import { hearBeside, make } from '../../../page/elements.ts';
import { run } from '../../../page/results.ts';
import { viewport } from '../board/camera.ts';
import { press, whyNot } from '../board/command-table.ts';
import { prefs, storePreferences } from '../board/preferences.ts';
import { boardLeaves } from '../board/scene.ts';
import { selected } from '../board/selection.ts';
import { attachableDrawings, chooseAsset } from '../commands/attach-drawings.ts';
import { viewportElement } from '../view/world.ts';
import { menusClose } from './menu-entries.ts';
import { placeMenu, showMenu } from './menu-place.ts';
import { closeSelectionMenu } from './selection-menu.ts';

const menu = (): HTMLElement => document.getElementById('canvas-menu')!;
/**
 * Set exactly while the menu is open. Closing, resizing and the keys all go by it, so it must be
 * cleared whenever the menu is hidden.
 */
let flyouts: Flyouts | undefined;

/**
 * Without isOn an entry is a plain one; false makes it one that can be ticked and isn't.
 */
type Entry = readonly [id: string, label: string, isOn?: boolean];

/**
 * Builds the menu from nothing at each opening, so labels, ticks and disabled entries are those of
 * this moment. An earlier menu is closed first, because its flyouts have to be destroyed before
 * new ones take their place.
 */
export function openCanvasMenu(x: number, y: number): void {
  closeSelectionMenu();
  closeCanvasMenu();
  const element = menu();
  element.replaceChildren();
  flyouts = createFlyouts(element);
  const add = (...entries: Entry[]): void => element.append(...entries.flatMap(commandRow));
  const line = (): void => element.append(make('hr'));
  // The tick is read from the page's own button. A button that isn't there counts as not pressed.
  const isPressed = (id: string): boolean => document.getElementById(id)?.ariaPressed === 'true';

  // The drawings are found once, at opening, and the entry acts on that same list.
  const drawings = attachableDrawings();
  if (drawings.length) element.append(row('Attach selected drawings to asset…', () => chooseAsset(drawings)));
  flyouts.submenu('File').append(
    ...(
      [
        ['new', 'New scene'],
        ['open', 'Open scene…'],
        ['import', 'Add references…'],
        ['paste', 'Paste'],
        ['add-note', 'Draw a note'],
      ] as const
    ).flatMap(commandRow),
  );
  add(['save', 'Save scene'], ['save-as', 'Save as…']);
  line();
  add(['snip', 'Snip…']);
  flyouts.submenu('Asset file-name labels').append(...nameRows());
  add(['snap-grid', 'Snap to grid', isPressed('snap-grid')]);
  line();
  add(
    ['arrange', selected.size ? 'Arrange selection…' : 'Arrange board…'],
    ['group', 'Group selection'],
    ['layers-toggle', 'Layers…'],
    ['fit', 'Fit board'],
  );
  line();
  add(['pin', 'Always on top', isPressed('pin')]);
  line();
  // The label of "focus" names what a press would lead to, not the present state: pinned controls
  // offer to hide.
  add(
    ['board-chat-open', 'Messages…'],
    ['cloud-home', 'Your boards…'],
    ['review-links', 'Review links & feedback…'],
    ['collaborate', 'Share board…'],
    ['undo', 'Undo'],
    ['redo', 'Redo'],
    ['keyboard-settings', 'Shortcuts…'],
    ['focus', document.body.classList.contains('controls-pinned') ? 'Auto-hide controls' : 'Pin controls'],
  );

  // The point is given in the window, while the menu is placed within the board's view. With the
  // view starting at x = 60, a click at 900 becomes 840.
  showMenu(element, x - viewport.x, y - viewport.y);
}

/**
 * Does nothing when the menu is closed, so it can hang on many events. Focus moves to the board
 * before the menu is hidden, since an element that gets hidden loses it.
 */
function closeCanvasMenu(): void {
  if (!flyouts) return;
  flyouts.destroy();
  flyouts = undefined;
  if (menu().contains(document.activeElement)) viewportElement().focus({ preventScroll: true });
  menu().hidden = true;
}

/** Keeps the open menu within the board's view. */
const clampCanvasMenu = (): void => placeMenu(menu(), menu().offsetLeft, menu().offsetTop);

export function installCanvasMenu(): void {
  hearAll([menusClose, boardLeaves], closeCanvasMenu);
  addEventListener('blur', closeCanvasMenu);
  hearBeside('#canvas-menu, .canvas-submenu', closeCanvasMenu);
  addEventListener('resize', () => {
    if (!flyouts) return;
    // The menu goes first, as the flyouts are positioned beside it.
    clampCanvasMenu();
    flyouts.position();
  });
  // Before the board's keys, which would clear the selection or hide the controls. In a submenu, Escape only
  // leads back to the menu.
  addEventListener(
    'keydown',
    (event) => {
      // With the menu closed the event passes untouched. Tab closes it from a submenu as well, and
      // its default is prevented so that focus doesn't move on from the board.
      const inSubmenu = event.target instanceof Element && event.target.closest('.canvas-submenu');
      if (!flyouts || (event.key !== 'Tab' && (event.key !== 'Escape' || inSubmenu))) return;
      event.preventDefault();
      event.stopPropagation();
      closeCanvasMenu();
    },
    true,
  );
}

/**
 * The menu closes before the action runs, so focus is already back on the board if the action
 * opens a dialog. The local "press" hides the imported one within this function only.
 */
function row(label: string, action: () => unknown, isOn?: boolean): HTMLButtonElement {
  const press = (): unknown => {
    closeCanvasMenu();
    return action();
  };
  return button([make('span', { className: 'vq-menu-label' }, label)], press, {
    className: 'vq-menu-row',
    ...(isOn === undefined ? { role: 'menuitem' } : { role: 'menuitemcheckbox', ariaChecked: String(isOn) }),
  });
}

/**
 * Gives an empty list for a button that is missing or hidden, which flatMap then drops from the
 * menu.
 */
function commandRow([id, label, isOn]: Entry): HTMLButtonElement[] {
  const button = document.getElementById(id);
  if (!button || button.hidden) return [];
  const entry = row(
    label,
    run(() => press(id)),
    isOn,
  );
  // Any answer of whyNot but undefined disables the entry.
  entry.disabled = whyNot(id) !== undefined || (button instanceof HTMLButtonElement && button.disabled);
  decorateShortcut(entry, id);
  return [entry];
}

/** As in the page's own list of them. */
const nameRows = (): HTMLButtonElement[] =>
  [...(document.getElementById('filename-mode') as HTMLSelectElement).options].map(({ value, text }) => {
    // A tick is passed even when false, so that row sets ariaChecked. Only the role is then
    // changed, since just one of these can be on.
    const entry = row(text, () => storePreferences({ names: value as typeof prefs.names }), prefs.names === value);
    entry.role = 'menuitemradio';
    return entry;
  });
