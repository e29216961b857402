// Making groups and taking them apart.

import { selectionUnits } from './arrange.ts';
import { ancestors, annotationBounds, bounds, descendantGroups, padding, topGroups } from './layout.ts';
import { requireRoom } from './room.ts';
import { type Group, limits, type Scene } from './scene.ts';
import { chain, sceneIndex, withSceneIndex } from './scene-index.ts';

type Ids = Iterable<string>;

/** Groups that lost the last item and drawing in them go, unless they are to be kept empty. */
export function pruneGroups(scene: Scene): void {
  if (!scene.groups?.length) return;
  const { groupById } = sceneIndex(scene);
  const used = new Set<Group>();
  const use = (id: string | null | undefined) => {
    // Climbs from the group to those around it and stops at one already marked, so shared parents
    // are walked once and groups that contain each other cannot keep it going.
    for (let group = id && groupById.get(id); group && !used.has(group); ) {
      used.add(group);
      group = group.parentId ? groupById.get(group.parentId) : undefined;
    }
  };
  for (const item of scene.items) use(item.groupId);
  // A drawing with a parent does not count, so a group that holds nothing else goes.
  for (const drawing of scene.annotations) if (!drawing.parent) use(drawing.groupId);

  // keepEmpty saves the group alone. The groups around it still go when nothing in them is used.
  const stays = (group: Group | undefined) => !!group && (!!group.keepEmpty || used.has(group));
  if (scene.groups.every(stays)) return;
  scene.groups = scene.groups.filter(stays);
  // Marking a used group marks its parents too, so this is for groups kept empty inside one that
  // went, and for parents that cannot be found. They come up to the board.
  for (const group of scene.groups) if (group.parentId && !stays(groupById.get(group.parentId))) group.parentId = null;
  for (const record of [...scene.items, ...scene.annotations])
    if (record.groupId && !stays(groupById.get(record.groupId))) record.groupId = null;
}

/** A new group around items, groups and drawings; null when there is nothing to group. */
export function createGroup(
  scene: Scene,
  ids: Ids,
  groupIds: Ids,
  id: string,
  name: string,
  annotationIds: Ids = [],
): Group | null {
  const chosen = new Set(annotationIds);
  const drawings = scene.annotations.filter((drawing) => chosen.has(drawing.id) && !drawing.parent);
  const units = selectionUnits(scene, ids, groupIds);
  if (!units.length && !drawings.length) return null;

  const { itemById, groupById } = sceneIndex(scene);
  const groups = units.flatMap((unit) => (unit.groupId ? [groupById.get(unit.groupId)!] : []));
  const items = units.flatMap((unit) => (unit.groupId ? [] : [itemById.get(unit.ids[0]!)!]));
  const containers = [...groups.map((group) => group.parentId), ...items.map((item) => item.groupId)];
  // Drawings have a say in where the new group goes only when no item or group is chosen.
  if (!containers.length) containers.push(...drawings.map((drawing) => drawing.groupId));
  const parentId = commonGroup(groupById, containers);

  const above = chain(groupById, parentId).length;
  // The groups around, the new one and the tallest chosen group add up: 2 + 1 + 3 gives 6 levels.
  // This comes before the first write, so the error leaves the groups as they were.
  if (above + 1 + Math.max(0, ...groups.map((group) => levels(scene, group))) > limits.levels)
    throw new Error('Groups support up to 32 nesting levels.');
  requireRoom(scene, { groups: 1 });

  const { x, y } = bounds([...units.map((unit) => unit.rect), ...drawings.map(annotationBounds)]);
  const group: Group = {
    id,
    name: name.slice(0, limits.name),
    collapsed: false,
    x: x - padding.side,
    y: y - padding.top,
    parentId,
  };
  (scene.groups ??= []).push(group);
  for (const inner of groups) inner.parentId = id;
  for (const record of [...items, ...drawings]) record.groupId = id;
  pruneGroups(scene);
  return group;
}

/** The deepest group that lies around all of these. */
function commonGroup(groupById: ReadonlyMap<string, Group>, ids: readonly (string | null | undefined)[]) {
  // Chains run from the nearest group outwards, so the first shared id is the deepest: [c, b, a]
  // and [d, b, a] give b. One empty chain is enough to make the result null.
  const [first = [], ...others] = [...new Set(ids)].map((id) => chain(groupById, id).map((group) => group.id));
  return first.find((id) => others.every((other) => other.includes(id))) ?? null;
}

/** How many levels a group spans, itself included. */
export const levels = (scene: Scene, group: Group): number =>
  withSceneIndex(scene, () => {
    const above = ancestors(scene, group.id).length;
    // The group is among its own descendants, which keeps the maximum at 0 or more. With c in b in
    // a, group a spans 1 + (3 - 1) = 3.
    return 1 + Math.max(...descendantGroups(scene, group.id).map((inner) => ancestors(scene, inner.id).length - above));
  });

/** What was in the groups moves to the groups around them, or to the board. */
export function ungroup(scene: Scene, groupIds: Ids): void {
  // Only the outermost of the chosen groups are taken apart. Chosen groups within them stay whole
  // and move out with the rest.
  const outOf = new Map(topGroups(scene, groupIds).map((group) => [group.id, group.parentId ?? null]));
  if (!outOf.size) return;
  scene.groups = scene.groups.filter((group) => !outOf.has(group.id));
  for (const group of scene.groups)
    if (group.parentId && outOf.has(group.parentId)) group.parentId = outOf.get(group.parentId);
  for (const record of [...scene.items, ...scene.annotations])
    if (record.groupId && outOf.has(record.groupId)) record.groupId = outOf.get(record.groupId);
  pruneGroups(scene);
}
