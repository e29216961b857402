// The handles of one selected item: corners that resize, and beside each a place to turn it. They lie in a
// frame of their own above the board, so thousands of items don't carry eight elements each.

import { type Corner, corners } from '../../../model/corners.ts';
import { centerOf, turned } from '../../../model/rotation.ts';
import type { Item, Point } from '../../../model/scene.ts';
import { hearAll } from '../../../page/announcement.ts';
import { make, update } from '../../../page/elements.ts';
import { nextFrame } from '../../../page/frames.ts';
import { accessChanged, canEdit } from '../board/access.ts';
import { boardChanged } from '../board/edits.ts';
import { boardLeaves } from '../board/scene.ts';
import { groupSelection, selectedAnnotations, selectedItems, selectionChanged } from '../board/selection.ts';
import { assetFocus, isHidden, itemLocked, reviewId, shownChanged } from '../board/shown.ts';
import { touched } from '../board/touched.ts';
import { nodes } from './items.ts';

let frame: HTMLElement;
/** The one item that has handles now. */
let shown: Item | undefined;

export function installHandles(): void {
  frame = make('div', { className: 'item-handles', hidden: true });
  for (const corner of corners) {
    const rotation = make('div', { className: 'rotation-handle', title: 'Rotate; hold Shift to snap to 45 degrees' });
    const handle = make('div', { className: 'resize-handle', title: 'Resize · Shift to keep proportions' });
    rotation.dataset['corner'] = handle.dataset['corner'] = corner;
    frame.append(rotation, handle);
  }
  document.getElementById('world')!.append(frame);

  hearAll([selectionChanged, shownChanged, accessChanged, boardChanged, touched, boardLeaves], () => nextFrame(draw));
}

function draw(): void {
  const items = groupSelection.size || selectedAnnotations.size || assetFocus || reviewId ? [] : selectedItems();
  const only = items.length === 1 ? items[0]! : undefined;
  shown = only && canEdit() && !itemLocked(only) && !isHidden(only) && !isOutgrown(only) ? only : undefined;
  update(frame, { hidden: !shown });
  if (!shown) return;
  const { x, y, w, h, rotation = 0, id } = shown;
  Object.assign(frame.style, {
    translate: `${x}px ${y}px`,
    width: `${w}px`,
    height: `${h}px`,
    rotate: `${rotation}deg`,
  });
  if (frame.dataset['of'] === id) return;
  frame.dataset['of'] = id;
  for (const handle of frame.children as HTMLCollectionOf<HTMLElement>)
    handle.dataset[handle.className === 'rotation-handle' ? 'rotateItem' : 'item'] = id;
}

/** While a small widget is written, its card is larger, and lies where the handles would be. */
function isOutgrown({ id, w, h }: Item): boolean {
  const element = nodes.get(id);
  if (!element?.querySelector('.widget-code-editor')) return false;
  // These are whole pixels.
  return element.offsetWidth > w + 1 || element.offsetHeight > h + 1;
}

/**
 * The handle at a board point, though something else may cover it; 7 screen pixels around its corner count, but not the
 * middle of a small item.
 */
export function handleNear(at: Point, z: number): { id: string; corner: Corner } | undefined {
  if (!shown) return undefined;
  const { x, y, w, h, id } = shown;
  const point = turned(at, centerOf(shown), -(shown.rotation ?? 0));
  const isNear = (inwards: number, side: number): boolean => inwards >= -7 / z && inwards <= Math.min(7 / z, side / 4);
  const corner = corners.find(
    (name) =>
      isNear(name.endsWith('w') ? point.x - x : x + w - point.x, w) &&
      isNear(name.startsWith('n') ? point.y - y : y + h - point.y, h),
  );
  return corner && { id, corner };
}
