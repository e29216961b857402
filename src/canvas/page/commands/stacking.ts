// What lies above what: raising what is taken in hand.

import { layerAncestors, moveLayer, normalizeLayers } from '../../../model/layers.ts';
import type { Item, Point } from '../../../model/scene.ts';
import { scene } from '../board/scene.ts';
import { isHidden, itemLocked } from '../board/shown.ts';
import { stack } from '../view/items.ts';
import { seeThrough } from '../view/targets.ts';

/**
 * Lifts an item to the top, its layers with it. Not when it was reached through the clear pixels of a locked
 * picture above it: that one is meant to stay on top.
 */
export function raise(item: Item, at: Point): void {
  const above = scene.items.slice(scene.items.indexOf(item) + 1);
  const through = (other: Item): boolean =>
    !isHidden(other) && itemLocked(other) && [...seeThrough].some((passes) => passes(other, at));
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
