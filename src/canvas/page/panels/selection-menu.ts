// The menu of the selected items and groups. Its rows are the page's own command buttons: this module says which of
// them the selection has, and how they read.

import { ancestors, isFolded, members } from '../../../model/layout.ts';
import { withSceneIndex } from '../../../model/scene-index.ts';
import { hearAll } from '../../../page/announcement.ts';
import { byId, findBesideBoard, hearBeside, update } from '../../../page/elements.ts';
import { nextFrame } from '../../../page/frames.ts';
import { loadRest } from '../../../page/later.ts';
import { canEdit, isViewer } from '../board/access.ts';
import { viewport } from '../board/camera.ts';
import { isCommand } from '../board/command-table.ts';
import { boardChanged } from '../board/edits.ts';
import { boardLeaves, scene } from '../board/scene.ts';
import { groupSelection, selected, selectedItems, selectionChanged, selectionGroups } from '../board/selection.ts';
import { reviewId, shownChanged } from '../board/shown.ts';
import { copyOriginalFile } from '../commands/clipboard.ts';
import { generatePalette } from '../commands/generate-palette.ts';
import { copyObjectLink } from '../commands/object-link.ts';
import { fitFrames, organizeSelected } from '../commands/organize.ts';
import { fitAsset } from '../view/focus.ts';
import { viewportElement } from '../view/world.ts';
import { command } from './buttons.ts';
import { type Chosen, type MenuEntry, menuEntries, menusClose } from './menu-entries.ts';
import { showMenu } from './menu-place.ts';

/**
 * Shows the inspector menu for whatever is selected and keeps its rows in step. Opening and
 * closing only set one flag and then run the same drawing step, which reads the selection afresh,
 * may refuse to show the menu and clear the flag, and otherwise hands one description of the
 * selection to the conditions and labels of its rows. Changes to the selection or the board while
 * the menu is open ask for another drawing on the next frame.
 */
const hasGroup = ({ groups }: Chosen): boolean => groups.length > 0;
/**
 * A selected group rules this out, whatever items are selected with it. Without one, a single
 * grouped item is enough: of three items, one with a groupId makes it true.
 */
const isMember = ({ items, groups }: Chosen): boolean => !groups.length && items.some(({ groupId }) => groupId);

/**
 * A row without `fits` suits any selection, and one without `label` keeps the words it has on the
 * page. The order here does not order the menu, since drawing hides and renames rows but moves
 * none.
 */
const entries: readonly MenuEntry[] = [
  { id: 'share-review', edits: true },
  { id: 'copy-object-link' },
  { id: 'generate-palette', edits: true, fits: ({ items }) => items.some(({ type }) => type === 'image') },
  {
    id: 'fit-asset',
    fits: ({ items }) => items.length === 1 && items[0]!.type !== 'note',
    label: ({ items }) => (items[0]?.type === 'video' ? 'Open review' : 'Fit to window'),
  },
  {
    id: 'lock',
    edits: true,
    // One unlocked item among several makes it read Lock. The length is tested because `every` is
    // true of an empty list, so a group with no items would otherwise read Unlock.
    label: ({ items }) => (items.length && items.every(({ locked }) => locked) ? 'Unlock' : 'Lock'),
  },
  { id: 'duplicate', edits: true },
  { id: 'delete', edits: true },
  {
    id: 'fold-group',
    fits: hasGroup,
    // Labels are worked out for hidden rows too. With no group selected this gives Expand, which
    // nobody sees because `hasGroup` hides the row.
    label: ({ groups }) => (groups.every((group) => isFolded(scene, group)) ? 'Expand' : 'Collapse'),
  },
  { id: 'rename-group', edits: true, fits: ({ whole }) => !!whole },
  { id: 'ungroup', edits: true, fits: hasGroup },
  { id: 'select-containing-group', fits: isMember },
  { id: 'remove-from-group', edits: true, fits: isMember },
  { id: 'context-new-layer', edits: true },
  { id: 'selection-hint', edits: true },
  { id: 'context-mention' },
  { id: 'copy-original' },
  { id: 'resize-to-fit', edits: true, fits: hasGroup },
  { id: 'organize-layout', edits: true, fits: hasGroup },
  { id: 'organize-by-type', edits: true, fits: hasGroup },
];

let isOpen = false;
const menu = (): HTMLElement => byId('inspector');

/** Opens the menu at a point of the window, if an item or a group is selected. */
export function openSelectionMenu(x: number, y: number): void {
  if (!selected.size && !groupSelection.size) return;
  isOpen = true;
  draw();
  // Drawing may have cleared the flag, during a review for instance, so it is tested again. The
  // window point becomes one within the viewport: x 500 with the viewport at 60 gives 440.
  if (isOpen) showMenu(menu(), x - viewport.x, y - viewport.y);
}

export function closeSelectionMenu(): void {
  isOpen = false;
  draw();
}

export function installSelectionMenu(): void {
  // These two close the menu only once their promise is fulfilled; if it is rejected, the menu
  // stays open.
  command('copy-object-link', () => copyObjectLink().then(closeSelectionMenu));
  command('copy-original', () => copyOriginalFile().then(closeSelectionMenu));
  closing('generate-palette', generatePalette);
  closing('fit-asset', () => fitAsset(selectedItems()[0]));
  closing('resize-to-fit', fitFrames);
  closing('organize-layout', () => organizeSelected());
  closing('organize-by-type', () => organizeSelected(true));

  const soon = (): void => {
    if (isOpen) nextFrame(draw);
  };
  hearAll([selectionChanged, shownChanged, boardChanged], soon);
  // Some of its entries come with parts of the page that are still to be loaded.
  void loadRest().then(soon, () => {});
  hearAll([menusClose, boardLeaves], closeSelectionMenu);
  addEventListener('blur', closeSelectionMenu);
  // Choosing a colour belongs to the menu's own field.
  hearBeside('#inspector, .color-picker', () => isOpen && closeSelectionMenu());
  addEventListener('keydown', keydown, true);
}

/**
 * Closes first and acts afterwards, and gives back what the action returns, so that a promise
 * still reaches whoever ran the command.
 */
function closing(id: string, action: () => unknown): void {
  command(id, () => {
    closeSelectionMenu();
    return action();
  });
}

/** Before the board's keys: Escape would also clear the selection. */
function keydown(event: KeyboardEvent): void {
  if (event.key !== 'Escape' || !isOpen || findBesideBoard('dialog[open], .color-picker')) return;
  // It closes the open list of layers.
  if (event.target instanceof HTMLOptionElement) return;
  // Heard on the window while capturing, so stopping it here keeps the key from everything further
  // down the page.
  event.preventDefault();
  event.stopPropagation();
  closeSelectionMenu();
}

function draw(): void {
  const items = selectedItems();
  const groups = selectionGroups();
  const shown = isOpen && items.length + groups.length > 0 && !reviewId;
  // Else it would come back with the next selection.
  isOpen = shown;
  // Done before the menu is hidden, while it can still be seen whether the focus is inside. Focus
  // held elsewhere is left alone.
  if (!shown && menu().contains(document.activeElement)) viewportElement().focus({ preventScroll: true });
  update(menu(), { hidden: !shown });
  if (!shown) return;

  withSceneIndex(scene, () => {
    const [group] = groups;
    // A group counts as whole when it is the only one and has as many members as there are
    // selected items: 3 and 3 will do, a fourth item will not.
    const whole = groups.length === 1 && members(scene, group!.id).length === items.length ? group : undefined;
    const chosen = { items, groups, whole };
    const [item] = items.length === 1 ? items : [];
    // For a whole group the path starts at its parent, as its own name is already shown above.
    // Reversed below, it reads from the outermost group inwards.
    const around = ancestors(scene, whole ? whole.parentId : item?.groupId).map(({ name }) => name);
    byId('selection-count').textContent = String(items.length);
    byId('selection-name').textContent = whole?.name ?? item?.name ?? `${items.length} references`;
    byId('selection-path').textContent = around.reverse().join(' / ');
    byId('selection-path').hidden = !around.length;

    const isOnlyLooking = isViewer();
    for (const { id, edits, fits, label } of [...entries, ...menuEntries]) {
      const entry = byId(id);
      // A button is shown only once its command is registered, which may be after a later part has
      // loaded. Other elements have no command to wait for.
      const isThere = !(entry instanceof HTMLButtonElement) || isCommand(id);
      entry.hidden = !isThere || (edits && isOnlyLooking) || !(fits?.(chosen) ?? true);
      const text = label?.(chosen);
      if (text && entry.textContent !== text) entry.textContent = text;
    }
  });
  byId<HTMLButtonElement>('generate-palette').disabled = !canEdit();
}
