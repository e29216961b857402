// One step up or down in the stacking order, for all that is selected at once. A layer moves whole when all that
// lies on it is selected; otherwise its selected items move among the others on it.

import { type Direction, normalizeLayers, shiftItems } from '../model/layers.ts';
import type { Layer, Scene } from '../model/scene.ts';
import { listsBy } from '../model/scene-index.ts';

export function stepSelection(scene: Scene, selected: ReadonlySet<string>, direction: Direction): void {
  normalizeLayers(scene);
  const { moving, carried } = wholeLayers(scene, selected);
  const rest = scene.items.filter(({ id, layerId }) => selected.has(id) && !carried.has(layerId!));
  shiftItems(
    scene,
    rest.map(({ id }) => id),
    direction,
  );

  const places = new Map(scene.layers.map((layer, place) => [layer, place]));
  const layers = [...scene.layers];
  for (const beside of listsBy(scene.layers, (layer) => layer.parentId || null).values()) {
    if (!beside.some((layer) => moving.has(layer))) continue;
    const stepped = step(beside, moving, direction);
    for (const [i, layer] of beside.entries()) layers[places.get(layer)!] = stepped[i]!;
  }
  scene.layers = layers;
  normalizeLayers(scene);
}

/** The outermost layers of which everything is selected, and the ids of all that move with them. */
function wholeLayers({ items, layers }: Scene, selected: ReadonlySet<string>) {
  const onLayer = listsBy(items, (item) => item.layerId!);
  const unselected = new Set<string>();
  // Those within a layer follow it in the list.
  for (const { id, parentId } of layers.toReversed()) {
    if (onLayer.get(id)?.some((item) => !selected.has(item.id))) unselected.add(id);
    if (parentId && unselected.has(id)) unselected.add(parentId);
  }
  const moving = new Set<Layer>();
  const carried = new Set<string>();
  for (const layer of layers) {
    const moves = !carried.has(layer.parentId!) && onLayer.has(layer.id) && !unselected.has(layer.id);
    if (moves) moving.add(layer);
    if (moves || carried.has(layer.parentId!)) carried.add(layer.id);
  }
  return { moving, carried };
}

/** Each moving one trades places with its neighbour, but never with another moving one: those keep their order. */
function step<R>(list: readonly R[], moving: ReadonlySet<R>, direction: Direction): R[] {
  const stepped = direction > 0 ? list.toReversed() : [...list];
  for (let i = 1; i < stepped.length; i++) {
    const [ahead, here] = [stepped[i - 1]!, stepped[i]!];
    if (moving.has(here) && !moving.has(ahead)) [stepped[i - 1], stepped[i]] = [here, ahead];
  }
  return direction > 0 ? stepped.reverse() : stepped;
}
