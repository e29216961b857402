// What lies above what, and what is held in place.

import { idsOf } from '../../../model/ids.ts';
import { layerAncestors, moveLayer, normalizeLayers } from '../../../model/layers.ts';
import { itemBounds } from '../../../model/layout.ts';
import { overlaps } from '../../../model/marquee.ts';
import { moves } from '../../../model/moves.ts';
import type { Item, Point } from '../../../model/scene.ts';
import { stepSelection } from '../../reordering.ts';
import { edit } from '../board/edits.ts';
import { scene } from '../board/scene.ts';
import { selected, selectedItems } from '../board/selection.ts';
import { isHidden, itemLocked } from '../board/shown.ts';
import { stack } from '../view/items.ts';
import { seeThrough } from '../view/targets.ts';

/**
 * Lifts an item to the top, its layers with it. Not when it was reached through the clear pixels of a locked
 * picture above it: that one is meant to stay on top.
 */
export function raise(item: Item, at: Point): void {
  const above = scene.items.slice(scene.items.indexOf(item) + 1);
  // The quickest question first: there may be thousands above.
  const through = (other: Item): boolean =>
    [...seeThrough].some((passes) => passes(other, at)) && !isHidden(other) && itemLocked(other);
  if (above.some(through)) return;
  for (const layer of layerAncestors(scene, item.layerId)) {
    const siblings = scene.layers.filter((other) => (other.parentId ?? null) === (layer.parentId ?? null));
    const last = siblings.at(-1)!;
    if (last.id !== layer.id) moveLayer(scene, layer.id, last.id, 'above');
  }
  if (scene.items.at(-1) !== item) {
    scene.items.splice(scene.items.indexOf(item), 1);
    scene.items.push(item);
    normalizeLayers(scene);
  }
  stack();
}

/** Does any item cover another now that it didn't cover before? */
export function coversMore(was: readonly Readonly<Item>[], is: readonly Readonly<Item>[]): boolean {
  const moved = new Set(moves(idsOf(was), idsOf(is)).flatMap(({ ids }) => ids));
  if (!moved.size) return false;
  const before = new Map(was.map(({ id }, at) => [id, at]));
  // A layer brings thousands along, past thousands: each is measured once.
  const seen = is
    .filter((item) => !isHidden(item))
    .map((item) => ({
      hasMoved: moved.has(item.id),
      place: before.get(item.id)!,
      frame: itemBounds(item),
    }));
  return seen.some(
    ({ hasMoved, place, frame }, at) =>
      hasMoved && seen.some((other, there) => there > at !== other.place > place && overlaps(frame, other.frame)),
  );
}

/** Moves the selected items one step towards the top, or towards the bottom. */
export function reorder(front: boolean): void {
  if (selected.size) edit(() => stepSelection(scene, selected, front ? 1 : -1));
}

/** Locks the selected items, or unlocks them if all are locked. */
export function lockSelected(): void {
  if (!selected.size) return;
  edit(() => {
    const items = selectedItems();
    const locked = !items.every((item) => item.locked);
    for (const item of items) item.locked = locked;
  });
}
