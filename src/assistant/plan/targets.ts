// The objects that an action names, as they are on the board now. What is locked, by itself or by what is around
// it, is out of the assistant's reach.

import { itemLocked } from '../../canvas/visibility.ts';
import { someLayer } from '../../model/layers.ts';
import { ancestors } from '../../model/layout.ts';
import { isObject } from '../../model/reading.ts';
import type { Annotation, Collection, Group, Item, Layer } from '../../model/scene.ts';
import { type Records, withSceneIndex } from '../../model/scene-index.ts';
import { assertEdit } from './edit-check.ts';
import type { Action } from './plan.ts';

export type Target = Item | Annotation | Group | Layer;

/** `ignoreOwn` asks only for what is around the object. */
export function objectLocked(scene: Records, collection: Collection, target: Target, ignoreOwn = false): boolean {
  if (target.locked && !ignoreOwn) return true;
  if (collection === 'layers') return someLayer(scene, (target as Layer).parentId, (layer) => !!layer.locked);
  if (collection === 'groups') return ancestors(scene, (target as Group).parentId).some((group) => group.locked);
  return itemLocked(scene, { ...(target as Item | Annotation), locked: false });
}

/** The objects of an edit in the order of its ids, or a refusal. */
export function validateTargets(scene: Records, action: Action): Target[] {
  assertEdit(action);
  const { kind, collection, ids, patch } = action;
  const wanted = new Set(ids);
  const found = new Map<string, Target>();
  for (const record of scene[collection]) if (wanted.has(record.id)) found.set(record.id, record);
  const onlyLocks = kind === 'update' && isObject(patch) && Object.keys(patch).join() === 'locked';
  return withSceneIndex(scene, () =>
    ids.map((id) => {
      const target = found.get(id);
      if (!target) throw new Error(`An object is no longer on this board: ${id}`);
      if (kind !== 'select' && objectLocked(scene, collection, target, onlyLocks))
        throw new Error(`An object or its containing group/layer is locked: ${nameOf(target)}`);
      return target;
    }),
  );
}

export const nameOf = (target: Target): string => ('name' in target && target.name) || target.id;
