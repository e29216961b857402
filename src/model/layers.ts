// The layer tree, stored flat and bottom to top: each layer is followed by all that lie within it. Items are
// stacked in the same order. Every item has a layer; one that the user gave none has its own automatic layer.

import { type Item, type Layer, limits, type Scene } from './scene.ts';
import { chain, listsBy, type Records, sceneIndex } from './scene-index.ts';
import { sameMembers } from './shared.ts';

type Layered = Pick<Scene, 'items' | 'layers'>;

/** Puts layers and items in order. It runs around every edit, and mostly finds that they are. */
export function normalizeLayers<S extends Layered>(scene: S): S {
  scene.layers ??= [];
  if (isInOrder(scene, true)) return scene;
  const byId = new Map(scene.layers.map((layer) => [layer.id, layer]));
  const used = new Set<Layer>();
  for (const item of scene.items) {
    let layer = byId.get(item.layerId!);
    // A copied item still names the layer of the one that it was copied from.
    if (!layer || (layer.auto && layer.owner && layer.owner !== item.id)) {
      layer = automaticLayer(item, byId);
      byId.set(layer.id, layer);
      scene.layers.push(layer);
      item.layerId = layer.id;
    }
    const name = layerName(item.name);
    if (layer.auto && layer.name !== name) layer.name = name;
    used.add(layer);
  }
  const ordered = withoutUnused(treeOrder(scene.layers), used, byId);
  if (!sameMembers(ordered, scene.layers)) scene.layers = ordered;

  const places = new Map(ordered.map((layer, place) => [layer.id, place]));
  const place = (item: Item): number => places.get(item.layerId!)!;
  if (scene.items.some((item, at) => at && place(scene.items[at - 1]!) > place(item)))
    scene.items.sort((a, b) => place(a) - place(b));
  return scene;
}

/**
 * Would `normalizeLayers` change nothing? It may answer no all the same: this is only one walk along both lists.
 * With `renames`, the names of automatic layers are put right on the way.
 */
export function isInOrder({ items, layers }: Pick<Records, 'items' | 'layers'>, renames = false): boolean {
  const around: Layer[] = [];
  let next = 0;
  for (const layer of layers) {
    while (around.length && around.at(-1)!.id !== layer.parentId) around.pop();
    if (!around.length && layer.parentId) return false;
    around.push(layer);

    const first = next;
    for (let item = items[next]; item?.layerId === layer.id; item = items[++next]) {
      if (!layer.auto) continue;
      const name = layerName(item.name);
      if (layer.owner !== item.id || (layer.name !== name && !renames)) return false;
      if (layer.name !== name) layer.name = name;
    }
    if (layer.auto && next === first) return false;
  }
  return next === items.length;
}

/** Names of files can be longer than those of layers may be, and boards from elsewhere have names of every kind. */
const layerName = (name: unknown): string => String(name || 'Reference').slice(0, limits.name);

function automaticLayer(item: Item, taken: ReadonlyMap<string, Layer>): Layer {
  const longest = 100;
  const own = `layer-${item.id}`.slice(0, longest);
  let id = own;
  for (let copy = 2; taken.has(id); copy++)
    id = id.length + 5 <= longest ? `${id}-copy` : `${own.slice(0, longest - 6)}-${copy}`;
  return { id, name: layerName(item.name), auto: true, owner: item.id, visible: true };
}

/** Each layer followed by those within it. Layers that no way from the top leads to come up to the top. */
function treeOrder(layers: readonly Layer[]): Layer[] {
  const children = childrenOf(layers);
  const reached = new Set<Layer>();
  const waiting = [...(children.get(null) ?? [])].reverse();
  for (let layer = waiting.pop(); layer; layer = waiting.pop()) {
    if (reached.has(layer)) continue;
    reached.add(layer);
    waiting.push(...[...(children.get(layer.id) ?? [])].reverse());
  }
  for (const layer of layers) {
    if (reached.has(layer)) continue;
    delete layer.parentId;
    reached.add(layer);
  }
  return [...reached];
}

/** Without the automatic layers in which there is nothing but others like them. */
function withoutUnused(layers: Layer[], used: ReadonlySet<Layer>, byId: ReadonlyMap<string, Layer>): Layer[] {
  const needed = new Set<Layer>();
  for (const start of layers)
    if (!start.auto || used.has(start))
      for (let layer: Layer | undefined = start; layer && !needed.has(layer); layer = byId.get(layer.parentId!))
        needed.add(layer);
  return needed.size < layers.length ? layers.filter((layer) => needed.has(layer)) : layers;
}

const childrenOf = (layers: readonly Layer[]) => listsBy(layers, (layer) => layer.parentId || null);

/** Puts the items on top of a layer, which from now on is the user's and stays when it is empty. */
export function assignLayer(scene: Scene, ids: Iterable<string>, layerId: string): void {
  normalizeLayers(scene);
  const layer = scene.layers.find(({ id }) => id === layerId);
  if (!layer) throw new Error('Choose a layer first.');
  layer.auto = false;
  const chosen = new Set(ids);
  const assigned = scene.items.filter((item) => chosen.has(item.id));
  for (const item of assigned) item.layerId = layerId;
  scene.items = [...scene.items.filter((item) => !chosen.has(item.id)), ...assigned];
  normalizeLayers(scene);
}

export type Placement = 'inside' | 'above' | 'below';

/** Moves a layer with all that lie within it. */
export function moveLayer(scene: Scene, id: string, targetId: string, placement: Placement = 'inside'): void {
  normalizeLayers(scene);
  const { layers } = scene;
  const from = layers.findIndex((layer) => layer.id === id);
  const to = layers.findIndex((layer) => layer.id === targetId);
  const end = branchEnd(layers, from);
  if (from < 0 || to < 0 || (to >= from && to < end))
    throw new Error('A layer cannot be placed inside itself or its children.');
  const [layer, target] = [layers[from]!, layers[to]!];
  const branch = layers.slice(from, end);
  const parentId = placement === 'inside' ? targetId : (target.parentId ?? null);
  if (parentId !== (layer.parentId ?? null)) {
    const byId = new Map(layers.map((layer) => [layer.id, layer]));
    const levels = (from: string | null): number => chain(byId, from).length;
    const height = Math.max(...branch.map((inner) => levels(inner.id))) - levels(id);
    if (levels(parentId) + height + 1 > limits.levels)
      throw new Error(`Layers support up to ${limits.levels} nesting levels.`);
    layer.parentId = parentId;
  }
  if (placement === 'inside') target.auto = false;

  const at = placement === 'below' ? to : branchEnd(layers, to);
  scene.layers = layers.toSpliced(from, branch.length).toSpliced(at > from ? at - branch.length : at, 0, ...branch);
  if (at === layers.length) {
    // The usual way up, and a quick one: what lies on these layers goes to the top too.
    const ids = new Set(branch.map((inner) => inner.id));
    const raised = scene.items.filter((item) => ids.has(item.layerId!));
    scene.items = [...scene.items.filter((item) => !ids.has(item.layerId!)), ...raised];
  }
  normalizeLayers(scene);
}

/** Where the layers within one end. They follow it. */
function branchEnd(layers: readonly Layer[], at: number): number {
  const inside = new Set<string | null | undefined>([layers[at]?.id]);
  for (at++; layers[at]?.parentId && inside.has(layers[at]!.parentId); at++) inside.add(layers[at]!.id);
  return at;
}

export type Direction = 1 | -1;

/** Moves a layer one step up (1) or down (-1) among those beside it. */
export function shiftLayer(scene: Scene, id: string, direction: Direction): void {
  const layer = scene.layers.find((other) => other.id === id);
  const beside = scene.layers.filter((other) => (other.parentId || null) === (layer?.parentId || null));
  const neighbour = layer && beside[beside.indexOf(layer) + direction];
  if (neighbour) moveLayer(scene, id, neighbour.id, direction > 0 ? 'above' : 'below');
}

/** Moves each chosen item one step forward (1) or back (-1) within its layer. Neighbours move as a block. */
export function shiftItems(scene: Scene, ids: Iterable<string>, direction: Direction): void {
  normalizeLayers(scene);
  const chosen = new Set(ids);
  const { items } = scene;
  // From the end that they move towards, so that each finds the one ahead of it already out of the way.
  for (let step = 0; step < items.length; step++) {
    const at = direction > 0 ? items.length - 1 - step : step;
    const [item, next] = [items[at]!, items[at + direction]];
    if (!chosen.has(item.id) || !next || chosen.has(next.id) || next.layerId !== item.layerId) continue;
    items[at] = next;
    items[at + direction] = item;
  }
}

/** The id of the layer and those of all that lie within it. */
export function layerBranch(scene: Records, id: string): Set<string> {
  const children = childrenOf(scene.layers);
  const branch = new Set([id]);
  // The set grows while it is walked.
  for (const above of branch) for (const layer of children.get(above) ?? []) branch.add(layer.id);
  return branch;
}

/** The layer and those around it, nearest first. */
export function layerAncestors(scene: Records, id: string | null | undefined): readonly Layer[] {
  if (!id) return [];
  const { layerAncestors: known, layerById } = sceneIndex(scene);
  let layers = known.get(id);
  if (!layers) known.set(id, (layers = chain(layerById, id)));
  return layers;
}

/** Does any of them pass the test? Most layers have none around them, and there are as many as items. */
export function someLayer(scene: Records, id: string | null | undefined, test: (layer: Layer) => boolean): boolean {
  const layer = id ? sceneIndex(scene).layerById.get(id) : undefined;
  return !!layer && (layer.parentId ? layerAncestors(scene, id).some(test) : test(layer));
}
