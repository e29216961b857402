// Dragged things leave a group or come into one when they are let go. A drawing that is attached to an item leaves
// the item for it, unless the item is dragged as well.

import { detach } from './drawings.ts';
import { pruneGroups } from './grouping.ts';
import { ancestors, annotationBounds, hiddenGroup } from './layout.ts';
import { turnedBounds } from './rotation.ts';
import type { Annotation, Item, Point, Rect, Scene } from './scene.ts';
import { type Records, sceneIndex, withSceneIndex } from './scene-index.ts';

type Ids = Iterable<string>;

/** A group's frame as it was when the drag began. */
export type Region = Readonly<Rect> & { readonly id: string };
export type Dragged = Readonly<Rect> & { readonly id: string; readonly groupId?: string | null };

/** The dragged objects as rectangles, each with the group that it is in: for an attached drawing, its item's. */
export function dragGroupObjects(scene: Records, itemIds: Ids, annotationIds: Ids): Dragged[] {
  const { items, drawings } = dragged(scene, itemIds, annotationIds);
  return [
    ...items.map((item) => ({ ...turnedBounds(item, item.rotation), id: item.id, groupId: item.groupId })),
    ...drawings.map(({ drawing, parent }) => {
      const free = { ...drawing };
      if (parent) detach(free, parent);
      return { ...annotationBounds(free), id: drawing.id, groupId: drawing.groupId || parent?.groupId };
    }),
  ];
}

/** Takes the dragged objects out of those groups, which stay where they are even when that empties them. */
export function releaseGroupExit(scene: Scene, groupIds: Ids, itemIds: Ids, annotationIds: Ids): void {
  const left = new Set(groupIds);
  const { groupById } = sceneIndex(scene);
  const { items, drawings } = dragged(scene, itemIds, annotationIds);
  const leaves = (id: string | null | undefined): boolean => {
    const group = id && left.has(id) ? groupById.get(id) : undefined;
    if (group) group.keepEmpty = true;
    return !!group;
  };
  // Drawings first: an attached one is in the group of its item.
  for (const { drawing, parent, goesAlong } of drawings) {
    if (goesAlong || !leaves(drawing.groupId || parent?.groupId)) continue;
    if (parent) detach(drawing, parent);
    delete drawing.groupId;
  }
  for (const item of items) if (leaves(item.groupId)) delete item.groupId;
}

/** The group that would take the dragged objects if they were let go here: the innermost, then the smallest. */
export const groupDropTarget = (
  scene: Records,
  regions: readonly Region[],
  point: Readonly<Point>,
  itemIds: Ids,
  annotationIds: Ids,
): string | null =>
  withSceneIndex(scene, () => {
    const { groupById } = sceneIndex(scene);
    const { items, drawings } = dragged(scene, itemIds, annotationIds);
    const groups = [
      ...items.map((item) => item.groupId),
      ...drawings.map(({ drawing, parent }) => drawing.groupId || parent?.groupId),
    ];
    const around = [...new Set(groups)].map((id) => ancestors(scene, id));
    if (!around.length) return null;
    const takes = ({ id, x, y, w, h }: Region): boolean => {
      const group = groupById.get(id);
      return (
        !!group &&
        point.x >= x &&
        point.x <= x + w &&
        point.y >= y &&
        point.y <= y + h &&
        !around.every((groupsAround) => groupsAround.includes(group)) &&
        !hiddenGroup(scene, group) &&
        !ancestors(scene, id).some((above) => above.locked)
      );
    };
    return innermost(scene, regions.filter(takes));
  });

/** The group that lies within most others, and of those the smallest. */
export function innermost(scene: Records, regions: readonly Region[]): string | null {
  const depth = ({ id }: Region) => ancestors(scene, id).length;
  const [best] = regions.toSorted((a, b) => depth(b) - depth(a) || a.w * a.h - b.w * b.h);
  return best?.id ?? null;
}

/** Puts the dragged objects into a group. Answers whether that changed anything. */
export function dropIntoGroup(scene: Scene, id: string, itemIds: Ids, annotationIds: Ids): boolean {
  const chain = ancestors(scene, id);
  if (!chain.length || chain.some((group) => group.locked)) return false;
  const { items, drawings } = dragged(scene, itemIds, annotationIds);
  let changed = false;
  for (const { drawing, parent, goesAlong } of drawings) {
    if (goesAlong || (!parent && drawing.groupId === id)) continue;
    if (parent) detach(drawing, parent);
    drawing.groupId = id;
    changed = true;
  }
  for (const item of items) {
    if (item.groupId === id) continue;
    item.groupId = id;
    changed = true;
  }
  if (changed) pruneGroups(scene);
  return changed;
}

type DraggedDrawing = { drawing: Annotation; parent?: Item; goesAlong: boolean };

function dragged(scene: Records, itemIds: Ids, annotationIds: Ids): { items: Item[]; drawings: DraggedDrawing[] } {
  const [chosen, drawn] = [new Set(itemIds), new Set(annotationIds)];
  const { itemById } = sceneIndex(scene);
  return {
    items: scene.items.filter((item) => chosen.has(item.id)),
    drawings: scene.annotations
      .filter((drawing) => drawn.has(drawing.id))
      .map((drawing) => {
        const parent = drawing.parent ? itemById.get(drawing.parent) : undefined;
        return { drawing, parent, goesAlong: !!parent && chosen.has(parent.id) };
      }),
  };
}
