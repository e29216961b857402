// What goes when a selection is deleted.

import { descendantGroups, groupAnnotations, members } from './layout.ts';
import type { Annotation, Group, Item } from './scene.ts';
import { type Records, sceneIndex, withSceneIndex } from './scene-index.ts';

type Ids = Iterable<string>;
type Deletion = { items: Set<string>; annotations: Set<string>; groups: Set<string> };

/**
 * A group goes with all that is in it. If anything in there is locked, the whole group stays, even those of its
 * items that were selected one by one.
 */
export const deletionSelection = (
  scene: Records,
  itemIds: Ids,
  annotationIds: Ids,
  groupIds: Ids = [],
  locked: (record: Item | Annotation | Group | undefined) => boolean = () => false,
): Deletion =>
  withSceneIndex(scene, () => {
    const { groupById, itemById } = sceneIndex(scene);
    const plan: Deletion = { items: new Set(itemIds), annotations: new Set(annotationIds), groups: new Set() };
    const staying: Deletion[] = [];
    for (const id of groupIds) {
      if (!groupById.has(id)) continue;
      const records = {
        items: members(scene, id),
        annotations: groupAnnotations(scene, id),
        groups: descendantGroups(scene, id),
      };
      const inside = {
        items: new Set(records.items.map((record) => record.id)),
        annotations: new Set(records.annotations.map((record) => record.id)),
        groups: new Set(records.groups.map((record) => record.id)),
      };
      if (Object.values(records).some((list) => list.some(locked))) staying.push(inside);
      else change(plan, inside, 'add');
    }
    // Last, so that a group inside one that stays can't take anything out of it.
    for (const inside of staying) change(plan, inside, 'delete');

    for (const id of plan.items) if (locked(itemById.get(id))) plan.items.delete(id);
    for (const drawing of scene.annotations)
      if (plan.annotations.has(drawing.id) && locked(drawing)) plan.annotations.delete(drawing.id);
    return plan;
  });

function change(plan: Deletion, by: Deletion, how: 'add' | 'delete'): void {
  for (const kind of ['items', 'annotations', 'groups'] as const) for (const id of by[kind]) plan[kind][how](id);
}
