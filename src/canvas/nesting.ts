// Groups within groups: how deep they go, and trees that edits from two sides have left broken.

import type { Shared } from '../model/changes.ts';
import type { Group } from '../model/scene.ts';

/**
 * The board without links to groups that are gone, and without groups that contain themselves. Answers the
 * same board if there is nothing to mend.
 */
export function mendTrees(board: Shared): Shared {
  const groups = new Map(board.groups.map((group) => [group.id, group]));
  const loose = (id: string | null | undefined): boolean => !!id && !groups.has(id);
  const looped = (group: Readonly<Group>): boolean => {
    const seen = new Set<string>();
    let at: Readonly<Group> | undefined = group;
    while (at?.parentId) {
      if (seen.has(at.id)) return at === group;
      seen.add(at.id);
      at = groups.get(at.parentId);
    }
    return false;
  };
  let mended = board;
  for (const group of board.groups) {
    // One link of a circle is enough: the groups are looked up again with each one that was cut.
    if (!loose(group.parentId) && !looped(group)) continue;
    const free = { ...group, parentId: null };
    groups.set(group.id, free);
    mended = { ...mended, groups: mended.groups.map((other) => (other === group ? free : other)) };
  }
  const release = <R extends { groupId?: string | null }>(record: R): R =>
    loose(record.groupId) ? { ...record, groupId: null } : record;
  if (board.items.some((item) => loose(item.groupId))) mended = { ...mended, items: mended.items.map(release) };
  if (board.annotations.some((drawing) => loose(drawing.groupId)))
    mended = { ...mended, annotations: mended.annotations.map(release) };
  return mended;
}
