// Up and down in the stacking order, for several at once: they pass the others and never each other.

import { idsOf } from '../model/ids.ts';
import { type Direction, normalizeLayers, shiftItems } from '../model/layers.ts';
import type { Item, Layer, Scene } from '../model/scene.ts';
import { listsBy } from '../model/scene-index.ts';

/**
 * One step. A layer moves whole when all that lies on it is selected; otherwise its selected items move among the
 * others on it.
 */
export function stepSelection(scene: Scene, selected: ReadonlySet<string>, direction: Direction): void {
  normalizeLayers(scene);
  const { moving, carried } = wholeLayers(scene, selected);
  const rest = scene.items.filter(({ id, layerId }) => selected.has(id) && !carried.has(layerId!));
  shiftItems(scene, idsOf(rest), direction);

  stackLayers(scene, moving, direction, 'step');
}

type Reach = 'step' | 'end';

/** Moves layers, each with all that lies within it, among those beside them. */
export function stackLayers(scene: Scene, moving: ReadonlySet<Layer>, direction: Direction, reach: Reach): void {
  normalizeLayers(scene);
  const { layers, items } = scene;
  /** The place of each layer's first item. */
  const first: number[] = [];
  let next = 0;
  for (const layer of layers) {
    first.push(next);
    while (items[next]?.layerId === layer.id) next++;
  }
  const order = [...layers.keys()];
  const movingPlaces = new Set(order.filter((place) => moving.has(layers[place]!)));
  for (const beside of listsBy(order, (place) => layers[place]!.parentId || null).values()) {
    if (!beside.some((place) => movingPlaces.has(place))) continue;
    const stacked = (reach === 'step' ? step : end)(beside, movingPlaces, direction);
    for (let at = 0; at < beside.length; at++) order[beside[at]!] = stacked[at]!;
  }
  scene.layers = order.map((place) => layers[place]!);
  // With the items in the same order there is mostly nothing left to do.
  scene.items = [];
  for (const place of order)
    for (let at = first[place]!; items[at]?.layerId === layers[place]!.id; at++) scene.items.push(items[at]!);
  normalizeLayers(scene);
}

/** Moves items to the top (1) or to the bottom (-1) of their layer. */
export function sendItems(scene: Scene, moving: ReadonlySet<Item>, direction: Direction): void {
  normalizeLayers(scene);
  const { items } = scene;
  const isBeside = (place: number, item: Item): boolean => items[place]?.layerId === item.layerId;
  for (let at = 0; at < items.length; at++) {
    const item = items[at]!;
    if (!moving.has(item)) continue;
    let first = at;
    while (isBeside(first - 1, item)) first--;
    while (isBeside(at + 1, item)) at++;
    if (first < at) items.splice(first, at + 1 - first, ...end(items.slice(first, at + 1), moving, direction));
  }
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

/** All moving ones behind or before the others, in the order that they had. */
function end<R>(list: readonly R[], moving: ReadonlySet<R>, direction: Direction): R[] {
  const [moved, others] = [list.filter((each) => moving.has(each)), list.filter((each) => !moving.has(each))];
  return direction > 0 ? [...others, ...moved] : [...moved, ...others];
}
