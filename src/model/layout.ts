// The group tree and where things lie: who is in a group, what is hidden in a folded one, and the boxes of items,
// drawings and groups. Groups may have come to contain each other when two people nested them at once: every walk
// here ends all the same.

import { carriedBy, drawnBox, pointBounds } from './drawings.ts';
import { someLayer } from './layers.ts';
import { centerOf, turned, turnedBounds } from './rotation.ts';
import type { Annotation, Group, Item, Rect } from './scene.ts';
import { chain, type Records, type SceneIndex, sceneIndex, withSceneIndex } from './scene-index.ts';

type Ids = Iterable<string>;

const setOf = (ids: Ids): ReadonlySet<string> => (ids instanceof Set ? ids : new Set(ids));

/** The groups in a group; without an id, those at the top. */
export const children = (scene: Records, id?: string | null): readonly Group[] =>
  sceneIndex(scene).groupChildren.get(id || null) ?? [];

/** The group and those around it, nearest first. */
export function ancestors(scene: Records, id: string | null | undefined): readonly Group[] {
  if (!id) return [];
  const index = sceneIndex(scene);
  return remembered(index.ancestors, id, () => chain(index.groupById, id));
}

/** The groups around a group, without itself. */
const around = (scene: Records, id: string): readonly Group[] => ancestors(scene, id).slice(1);

/** The group and all below it, in the order of the scene. */
export function descendantGroups(scene: Records, id: string): readonly Group[] {
  const index = sceneIndex(scene);
  return remembered(index.descendants, id, () => {
    const group = index.groupById.get(id);
    const found = new Set(group && [group]);
    for (const above of found) for (const below of index.groupChildren.get(above.id) ?? []) found.add(below);
    return inOrder([...found], index.groupOrder);
  });
}

/** Every item in the group and in those below it, in stacking order. */
export const members = (scene: Records, id: string): readonly Item[] =>
  withSceneIndex(scene, () => {
    const index = sceneIndex(scene);
    return remembered(index.members, id, () => {
      const items = descendantGroups(scene, id).flatMap((group) => index.directItems.get(group.id) ?? []);
      return inOrder(items, index.itemOrder);
    });
  });

/** The drawings in the group and in those below it. One that is attached to an item goes with the item instead. */
export const groupAnnotations = (scene: Records, id: string): readonly Annotation[] =>
  withSceneIndex(scene, () =>
    descendantGroups(scene, id).flatMap((group) => freeDrawings(sceneIndex(scene), group.id)),
  );

const freeDrawings = (index: SceneIndex, groupId: string): readonly Annotation[] =>
  (index.directAnnotations.get(groupId) ?? []).filter((drawing) => !drawing.parent);

/** Is it folded? One without items has no card to stand for what is in it, and counts as open. */
export const isFolded = (scene: Records, group: Group): boolean =>
  group.collapsed && members(scene, group.id).length > 0;

/** Does a folded group hide this one? Being folded itself doesn't hide it. */
export const hiddenGroup = (scene: Records, group: Group): boolean =>
  around(scene, group.id).some((above) => isFolded(scene, above));

/** Hidden by a layer that is switched off or by a folded group. What hides in one window alone doesn't count. */
export const hiddenItem = (scene: Records, item: Item): boolean =>
  ancestors(scene, item.groupId).some((group) => group.collapsed) ||
  someLayer(scene, item.layerId, (layer) => layer.visible === false);

/** The groups of the set that lie in no other group of it. */
export const topGroups = (scene: Records, ids: Ids): Group[] =>
  withSceneIndex(scene, () => {
    const chosen = setOf(ids);
    if (!chosen.size) return [];
    return (scene.groups ?? []).filter(
      (group) => chosen.has(group.id) && !around(scene, group.id).some((above) => chosen.has(above.id)),
    );
  });

/** The outermost groups whose members are all among the items. */
export const selectedGroups = (scene: Records, ids: Ids): Group[] =>
  withSceneIndex(scene, () => {
    const chosen = setOf(ids);
    const whole = (scene.groups ?? []).filter((group) => {
      const inside = members(scene, group.id);
      return inside.length > 0 && inside.every((item) => chosen.has(item.id));
    });
    return topGroups(scene, new Set(whole.map((group) => group.id)));
  });

/** The upright box around an item as it is seen. A PDF has a bar for its pages below it. */
export function itemBounds(item: Item): Rect {
  const box = turnedBounds(item, item.rotation);
  if (item.type === 'pdf') box.h += 31;
  return box;
}

/** The room that a drawing takes in a layout, however flat it is. */
export function annotationBounds(drawing: Annotation): Rect {
  const { x, y, w, h } = pointBounds(drawing.points);
  const fontSize = drawing.fontSize || 24;
  const room = {
    x,
    y: drawing.type === 'text' ? y - fontSize : y,
    w: drawing.textWidth || Math.max(1, w),
    h: drawing.textHeight || Math.max(fontSize, h),
  };
  if (drawing.rotation) {
    // A flat drawing takes more room on one side than it fills, and turns about the middle of what it fills.
    const there = turned(centerOf(room), centerOf(drawnBox(drawing, drawing.points)), drawing.rotation);
    Object.assign(room, turnedBounds({ ...room, x: there.x - room.w / 2, y: there.y - room.h / 2 }, drawing.rotation));
  }
  const by = carriedBy(drawing);
  return by ? { ...room, x: room.x + by.x, y: room.y + by.y } : room;
}

/** The box around all of them; around none, an empty one at 0, 0. */
export function bounds(rects: Iterable<Readonly<Rect>>): Rect {
  let [left, top, right, bottom] = [Infinity, Infinity, -Infinity, -Infinity];
  for (const { x, y, w, h } of rects) {
    if (x < left) left = x;
    if (y < top) top = y;
    if (x + w > right) right = x + w;
    if (y + h > bottom) bottom = y + h;
  }
  return left > right ? { x: 0, y: 0, w: 0, h: 0 } : { x: left, y: top, w: right - left, h: bottom - top };
}

/** What a frame keeps free around its contents; the header is at the top. */
export const padding = { side: 20, top: 48 };

/** The frame of a group: a card when folded, else set by hand, else around what is in it. */
export const groupBounds = (scene: Records, group: Group): Readonly<Rect> =>
  withSceneIndex(scene, () => frameOf(scene, group));

/** The frame that a group would have if it were open and never set by hand. */
export const naturalBounds = (scene: Records, group: Group): Rect =>
  withSceneIndex(scene, () => frameAround(scene, group));

function frameOf(scene: Records, group: Group): Readonly<Rect> {
  const index = sceneIndex(scene);
  const known = index.bounds.get(group.id);
  if (known) return known;
  const { x, y, w, h } = group;
  // In place before the groups inside are asked, in case one of them contains this one.
  index.bounds.set(group.id, { x, y, w: 0, h: 0 });
  let frame: Rect;
  if (isFolded(scene, group)) frame = { x, y, w: 280, h: 174 };
  else if (group.manualFrame && Number.isFinite(w) && Number.isFinite(h))
    frame = { x, y, w: Math.max(80, w!), h: Math.max(80, h!) };
  else frame = frameAround(scene, group);
  index.bounds.set(group.id, frame);
  return frame;
}

function frameAround(scene: Records, group: Group): Rect {
  const index = sceneIndex(scene);
  const inside: Readonly<Rect>[] = [];
  for (const item of index.directItems.get(group.id) ?? []) inside.push(itemBounds(item));
  for (const drawing of freeDrawings(index, group.id)) inside.push(annotationBounds(drawing));
  for (const child of index.groupChildren.get(group.id) ?? []) inside.push(frameOf(scene, child));
  if (!inside.length) return { x: group.x, y: group.y, w: Math.max(40, group.w || 220), h: group.h || 168 };
  const { x, y, w, h } = bounds(inside);
  return {
    x: x - padding.side,
    y: y - padding.top,
    w: Math.max(40, w + 2 * padding.side),
    h: h + padding.top + padding.side,
  };
}

function remembered<V>(memory: Map<string, V>, id: string, work: () => V): V {
  const known = memory.get(id);
  if (known !== undefined) return known;
  const value = work();
  memory.set(id, value);
  return value;
}

const inOrder = <R extends { id: string }>(records: readonly R[], order: ReadonlyMap<string, number>): readonly R[] =>
  records.length > 1 ? records.toSorted((a, b) => order.get(a.id)! - order.get(b.id)!) : records;
