// Groups within groups: dragging one into another or out of it, on the board and in the palette's tree.

import { innermost, type Region } from '../model/group-drop.ts';
import { levels } from '../model/grouping.ts';
import { layerBranch } from '../model/layers.ts';
import { ancestors, descendantGroups } from '../model/layout.ts';
import { limits, type Point, type Scene } from '../model/scene.ts';
import { chain, type Records, sceneIndex, withSceneIndex } from '../model/scene-index.ts';

/** The group that would take the moving ones if they were let go here, or null for the board itself. */
export const nestingTarget = (
  scene: Records,
  regions: readonly Region[],
  { x, y }: Readonly<Point>,
  movingIds: Iterable<string>,
): string | null =>
  withSceneIndex(scene, () => {
    const moving = new Set(movingIds);
    const takes = (region: Region): boolean =>
      x >= region.x &&
      x <= region.x + region.w &&
      y >= region.y &&
      y <= region.y + region.h &&
      !ancestors(scene, region.id).some((group) => group.locked || moving.has(group.id));
    return innermost(scene, regions.filter(takes));
  });

/** Puts the groups into another, or on the board itself. Those that would lie too deep stay; it answers whether any did. */
export function nestGroups(scene: Scene, ids: Iterable<string>, targetId: string | null): boolean {
  const { groupById } = sceneIndex(scene);
  const above = chain(groupById, targetId);
  let anyStayed = false;
  for (const id of new Set(ids)) {
    const group = groupById.get(id);
    if (!group || above.includes(group)) continue;
    if (above.length + levels(scene, group) > limits.levels) anyStayed = true;
    else if ((group.parentId || null) !== targetId) group.parentId = targetId;
  }
  return anyStayed;
}

const isLocked = (scene: Records, id: string | null | undefined): boolean =>
  ancestors(scene, id).some((group) => group.locked);

/**
 * Puts a group, an item, or all that lies on a layer into a group, or out of all groups. What is locked stays
 * where it is.
 */
export function moveToGroup(
  scene: Scene,
  { kind, id }: { readonly kind: 'group' | 'asset' | 'layer'; readonly id: string },
  targetId: string | null,
): void {
  if (isLocked(scene, targetId)) throw new Error('Unlock the destination group first.');
  if (kind === 'group') {
    const [group] = ancestors(scene, id);
    if (!group || isLocked(scene, id)) return;
    if (descendantGroups(scene, id).some((inner) => inner.id === targetId))
      throw new Error('A group cannot contain itself or its children.');
    if (nestGroups(scene, [id], targetId)) throw new Error('Groups support up to 32 nesting levels.');
    return;
  }
  const layers = kind === 'layer' ? layerBranch(scene, id) : undefined;
  const chosen = scene.items.filter((item) => (layers ? layers.has(item.layerId!) : item.id === id));
  const free = withSceneIndex(scene, () => chosen.filter((item) => !item.locked && !isLocked(scene, item.groupId)));
  for (const item of free) if ((item.groupId || null) !== targetId) item.groupId = targetId;
}
