// Lookups over one scene. Outside a pass every call answers a new index, so nothing stale is ever seen;
// `withSceneIndex` keeps one for as long as a function runs. Each lookup is built when it is first asked
// for: whoever needs only one group's record pays for no more.

import type { Annotation, Group, Item, Layer, Rect, Scene } from './scene.ts';

/** What lookups need of a scene. The board at one moment (`Shared`) has it too. */
export type Records = { readonly [C in 'items' | 'annotations' | 'groups' | 'layers']: readonly Scene[C][number][] };

export class SceneIndex {
  /** Filled and read back by the functions on layers and groups, by id. */
  readonly ancestors = new Map<string, readonly Group[]>();
  readonly layerAncestors = new Map<string, readonly Layer[]>();
  readonly descendants = new Map<string, readonly Group[]>();
  readonly members = new Map<string, readonly Item[]>();
  readonly bounds = new Map<string, Rect>();

  readonly #scene: Records;
  #itemById?: ReadonlyMap<string, Item>;
  #groupById?: ReadonlyMap<string, Group>;
  #layerById?: ReadonlyMap<string, Layer>;
  #itemOrder?: ReadonlyMap<string, number>;
  #groupOrder?: ReadonlyMap<string, number>;
  #groupChildren?: ReadonlyMap<string | null, readonly Group[]>;
  #directItems?: ReadonlyMap<string, readonly Item[]>;
  #directAnnotations?: ReadonlyMap<string, readonly Annotation[]>;

  constructor(scene: Records) {
    this.#scene = scene;
  }

  get itemById() {
    return (this.#itemById ??= itemsById(this.#scene.items));
  }
  get groupById() {
    return (this.#groupById ??= groupsById(this.#scene.groups));
  }
  get layerById() {
    return (this.#layerById ??= layersById(this.#scene.layers));
  }

  /** The place of a record in its collection, by id. */
  get itemOrder() {
    return (this.#itemOrder ??= orderOfItems(this.#scene.items));
  }
  get groupOrder() {
    return (this.#groupOrder ??= order(this.#scene.groups));
  }

  /** Child groups by parent id; the top level, where groups with a missing parent count too, is under null. */
  get groupChildren() {
    return (this.#groupChildren ??= listsBy(this.#scene.groups, (group) =>
      group.parentId && this.groupById.has(group.parentId) ? group.parentId : null,
    ));
  }

  /** By the group that the record itself names, without the groups around that one. */
  get directItems() {
    return (this.#directItems ??= itemsByGroup(this.#scene.items));
  }
  get directAnnotations() {
    return (this.#directAnnotations ??= listsBy(this.#scene.annotations, (drawing) => drawing.groupId || undefined));
  }
}

const passes = new Map<Records, SceneIndex>();

export function sceneIndex(scene: Records): SceneIndex {
  return passes.get(scene) ?? new SceneIndex(scene);
}

/**
 * Runs `work` with one index for the scene. Once something was looked up, the pass may change no record
 * of the scene until it ends.
 */
export function withSceneIndex<T>(scene: Records, work: () => T): T {
  if (passes.has(scene)) return work();
  passes.set(scene, new SceneIndex(scene));
  try {
    return work();
  } finally {
    passes.delete(scene);
  }
}

/** The record with that id, its parent, and so on up to the top, or to where a cycle closes. */
export function chain<R extends { id: string; parentId?: string | null }>(
  recordsById: ReadonlyMap<string, R>,
  id: string | null | undefined,
): R[] {
  const found = new Set<R>();
  let record = id ? recordsById.get(id) : undefined;
  while (record && !found.has(record)) {
    found.add(record);
    record = record.parentId ? recordsById.get(record.parentId) : undefined;
  }
  return [...found];
}

// A stored scene may have no groups or layers at all: hence the empty lists below.

/**
 * Keeps the last answer for as long as the records are the same, and have the same `key`, if it depends on one. To see
 * that takes a fraction of the time of a new answer. Ids never change.
 */
function kept<R, V>(
  build: (records: readonly R[]) => V,
  key?: (record: R) => unknown,
  fits?: (answer: V, records: readonly R[]) => boolean,
): (records?: readonly R[]) => V {
  let last: readonly R[] = [];
  let keys: readonly unknown[] = [];
  let answer = build(last);
  const isLast = (records: readonly R[]): boolean => {
    if (records.length !== last.length) return false;
    for (let at = 0; at < last.length; at++) if (records[at] !== last[at]) return false;
    if (key) for (let at = 0; at < last.length; at++) if (key(last[at]!) !== keys[at]) return false;
    return true;
  };
  return (records = []) => {
    if (isLast(records)) return answer;
    last = [...records];
    if (key) keys = last.map(key);
    if (!fits?.(answer, last)) answer = build(last);
    return answer;
  };
}

const groupOf = ({ groupId }: Item): string | undefined => groupId || undefined;

const itemsById = kept(byId<Item>, undefined, holds);
const groupsById = kept(byId<Group>, undefined, holds);
const layersById = kept(byId<Layer>, undefined, holds);
const orderOfItems = kept(order);
const itemsByGroup = kept((items: readonly Item[]) => listsBy(items, groupOf), groupOf);

function byId<R extends { id: string }>(records: readonly R[] = []): ReadonlyMap<string, R> {
  const found = new Map<string, R>();
  for (const record of records) found.set(record.id, record);
  return found;
}

/** Records that only changed places are found as before. */
function holds<R extends { id: string }>(known: ReadonlyMap<string, R>, records: readonly R[]): boolean {
  return known.size === records.length && records.every((record) => known.get(record.id) === record);
}

function order(records: readonly { id: string }[] = []): ReadonlyMap<string, number> {
  const places = new Map<string, number>();
  for (const [place, record] of records.entries()) places.set(record.id, place);
  return places;
}

/** Records in lists by key, in their order; those whose key is undefined are left out. */
export function listsBy<K, R>(
  records: readonly R[] | undefined,
  key: (record: R) => K | undefined,
): ReadonlyMap<K, readonly R[]> {
  const lists = new Map<K, R[]>();
  for (const record of records ?? []) {
    const under = key(record);
    if (under === undefined) continue;
    const list = lists.get(under);
    if (list) list.push(record);
    else lists.set(under, [record]);
  }
  return lists;
}
