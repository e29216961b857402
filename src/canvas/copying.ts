// Copies of what is selected, each a little to the right and below. What belongs together is copied together:
// groups with all that lies in them, items with the drawings on them.

import { shifted } from '../model/drawings.ts';
import { descendantGroups, topGroups } from '../model/layout.ts';
import { requireRoom } from '../model/room.ts';
import { limits, type Point, type Scene } from '../model/scene.ts';

const offset = 40;

type Ids = ReadonlySet<string>;
type Selected = { readonly items: Ids; readonly groups: Ids; readonly annotations: Ids };

/** Which copy was made of what. Drawings attached to an item are not listed: they are part of it. */
export type Copied = { readonly from: string; readonly to: string; readonly kind: 'group' | 'item' | 'annotation' };

/**
 * Adds copies of the selected to the scene. `items` includes the members of selected groups, as a selection
 * does. Answers what was copied, and what to select now: of copied groups only the outermost.
 */
export function duplicate(
  scene: Scene,
  selected: Selected,
  newId: () => string,
): { copied: Copied[]; selected: Selected } {
  const roots = topGroups(scene, selected.groups);
  const groups = [...new Set(roots.flatMap((root) => descendantGroups(scene, root.id)))];
  const items = scene.items.filter((item) => selected.items.has(item.id));
  const newGroups = new Map(groups.map(({ id }) => [id, newId()]));
  const newItems = new Map(items.map(({ id }) => [id, newId()]));
  const attached = scene.annotations.filter(({ parent }) => parent && newItems.has(parent));
  const free = scene.annotations.filter(
    ({ id, parent, groupId }) => !parent && (selected.annotations.has(id) || newGroups.has(groupId!)),
  );
  requireRoom(scene, { items: items.length, groups: groups.length, annotations: attached.length + free.length });

  // A copy stays in the group of its original, unless that group is copied too.
  const within = <Id extends string | null | undefined>(id: Id) => newGroups.get(id!) ?? id;
  const moved = ({ x, y }: Point): Point => ({ x: x + offset, y: y + offset });
  scene.groups.push(
    ...groups.map((group) => ({
      ...group,
      ...moved(group),
      id: newGroups.get(group.id)!,
      name: roots.includes(group) ? `${group.name.slice(0, limits.name - 5)} copy` : group.name,
      ...(group.parentId && { parentId: within(group.parentId) }),
    })),
  );
  scene.items.push(
    ...items.map((item) => ({
      ...item,
      ...moved(item),
      id: newItems.get(item.id)!,
      locked: false,
      ...(item.groupId && { groupId: within(item.groupId) }),
    })),
  );
  const newDrawings = new Map(free.map(({ id }) => [id, newId()]));
  scene.annotations.push(
    ...attached.map((drawing) => ({ ...drawing, id: newId(), parent: newItems.get(drawing.parent!)! })),
    ...free.map((drawing) => ({
      ...drawing,
      id: newDrawings.get(drawing.id)!,
      points: shifted(drawing.points, offset, offset),
      ...(drawing.groupId && { groupId: within(drawing.groupId) }),
    })),
  );
  const list = (kind: Copied['kind'], copies: ReadonlyMap<string, string>): Copied[] =>
    [...copies].map(([from, to]) => ({ from, to, kind }));
  return {
    copied: [...list('group', newGroups), ...list('item', newItems), ...list('annotation', newDrawings)],
    selected: {
      items: new Set(newItems.values()),
      groups: new Set(roots.map(({ id }) => newGroups.get(id)!)),
      annotations: new Set(newDrawings.values()),
    },
  };
}
