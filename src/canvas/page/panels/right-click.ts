// The right button, or a key that stands for it, opens a menu: of an item or a group, which it selects, or of the
// board.

import { openList } from '../../../page/announcement.ts';
import { findBesideBoard } from '../../../page/elements.ts';
import { later } from '../../../page/later.ts';
import { run } from '../../../page/results.ts';
import { viewport } from '../board/camera.ts';
import { commandsOf } from '../board/command-table.ts';
import { groupSelection, selected, selectedItems, setSelection } from '../board/selection.ts';
import { reviewId } from '../board/shown.ts';
import { interaction } from '../gestures/gesture.ts';
import { nodes } from '../view/items.ts';
import { editable, isUi } from '../view/targets.ts';
import { isCovered } from '../view/world.ts';
import { menusClose } from './menu-entries.ts';

const menus = later(
  () => import('./context-menus.ts'),
  ({ installContextMenus }) => installContextMenus(),
);

/** Asked first; answers true when a menu of its own has opened, such as a widget's. */
export const ownMenus = openList<(event: MouseEvent) => boolean>();

export function installRightClick(board: HTMLElement): void {
  commandsOf(
    menus,
    ...['copy-object-link', 'copy-original', 'generate-palette', 'fit-asset'],
    ...['resize-to-fit', 'organize-layout', 'organize-by-type'],
  );
  menusClose.hear(() => asked++);
  board.addEventListener(
    'contextmenu',
    (event) => {
      event.preventDefault();
      if (reviewId || !(event.target instanceof Element)) return;
      // A slip of the hand, or of the pen, while the left button draws or drags.
      if (interaction && event.button === 2 && event.buttons & 1) return;
      for (const opens of ownMenus) if (opens(event)) return;
      void run(openMenu)(event.target, event.clientX, event.clientY);
    },
    true,
  );
  addEventListener('keydown', (event) => {
    const asks = event.key === 'ContextMenu' || (event.key === 'F10' && event.shiftKey);
    if (!asks || event.defaultPrevented || reviewId || isCovered()) return;
    if (editable(event.target) || findBesideBoard('dialog[open]')) return;
    event.preventDefault();
    void run(openByKey)();
  });
}

/** Counts the menus asked for: one that is no longer wanted when its part of the page has arrived doesn't open. */
let asked = 0;

async function openMenu(target: Element, x: number, y: number): Promise<void> {
  const mine = ++asked;
  const near = (selector: string): HTMLElement | null => target.closest<HTMLElement>(selector);
  const item = near('.reference')?.dataset['id'];
  const group = near('[data-group]')?.dataset['group'];
  if (item) {
    if (groupSelection.size || !selected.has(item)) setSelection([item]);
  } else if (group) setSelection([], [group]);
  else if (!near('.item-handles, #selection-transform')) {
    if (isUi(target)) return;
    const { openCanvasMenu } = await menus();
    if (mine === asked) openCanvasMenu(x, y);
    return;
  }
  const { openSelectionMenu } = await menus();
  if (mine === asked) openSelectionMenu(x, y);
}

/** Beside the selection, or in the middle of the view. */
async function openByKey(): Promise<void> {
  const { openCanvasMenu, openSelectionMenu } = await menus();
  const [item] = selectedItems();
  const box = item && nodes.get(item.id)?.getBoundingClientRect();
  const x = box?.right ?? viewport.x + viewport.w / 2;
  const y = box?.top ?? viewport.y + viewport.h / 2;
  if (selected.size || groupSelection.size) openSelectionMenu(x, y);
  else openCanvasMenu(x, y);
  document
    .querySelector<HTMLElement>(':is(#inspector, #canvas-menu):not([hidden]) button:not([hidden], :disabled)')
    ?.focus();
}
