// Arranging things in a grid or by kind of medium. What moves as one piece is a unit: an item, or a group with all
// that is in it. Only an item's own lock holds a unit in place here, not that of a layer or group around it.

import { clamp } from './clamp.ts';
import { shifted } from './drawings.ts';
import { idsOf } from './ids.ts';
import {
  bounds,
  children,
  descendantGroups,
  groupAnnotations,
  groupBounds,
  itemBounds,
  members,
  selectedGroups,
  topGroups,
} from './layout.ts';
import type { Item, Rect, Scene } from './scene.ts';
import { type Records, sceneIndex, withSceneIndex } from './scene-index.ts';
import { within } from './within.ts';

export type Unit = {
  readonly ids: readonly string[];
  readonly groupId?: string;
  readonly rect: Readonly<Rect>;
  readonly locked: boolean;
};

/** How many units were moved, and how many locked ones left where they are. */
export type Arranged = { moved: number; skipped: number };

type Ids = Iterable<string>;

/** The outermost of the groups, then the items that are in none of them. */
export const selectionUnits = (scene: Records, ids: Ids, groupIds: Ids = []): Unit[] =>
  withSceneIndex(scene, () => {
    const chosen = new Set(ids);
    const units: Unit[] = topGroups(scene, groupIds).map((group) => {
      const inside = members(scene, group.id);
      for (const item of inside) chosen.delete(item.id);
      return {
        ids: inside.map((item) => item.id),
        groupId: group.id,
        rect: groupBounds(scene, group),
        locked: inside.some((item) => item.locked),
      };
    });
    for (const item of scene.items)
      if (chosen.has(item.id)) units.push({ ids: [item.id], rect: itemBounds(item), locked: !!item.locked });
    return units;
  });

/** As `selectionUnits`, but if a single group with all its items is meant, what is in that group. */
export const layoutUnits = (scene: Records, ids: Ids, groupIds: Ids = []): Unit[] =>
  withSceneIndex(scene, () => {
    const chosen = new Set(ids);
    const given = new Set(groupIds);
    const groups = given.size ? topGroups(scene, given) : selectedGroups(scene, chosen);
    const [group] = groups;
    if (!group || groups.length > 1 || members(scene, group.id).length !== chosen.size)
      return selectionUnits(scene, chosen, idsOf(groups));
    return selectionUnits(
      scene,
      idsOf(sceneIndex(scene).directItems.get(group.id) ?? []),
      idsOf(children(scene, group.id)),
    );
  });

export function moveUnit(scene: Scene, unit: Unit, dx: number, dy: number): void {
  if (!dx && !dy) return;
  const index = sceneIndex(scene);
  const move = (record: { x: number; y: number }) => {
    record.x = within.position(record.x + dx);
    record.y = within.position(record.y + dy);
  };
  for (const id of unit.ids) {
    const item = index.itemById.get(id);
    if (item) move(item);
  }
  if (!unit.groupId) return;
  for (const drawing of groupAnnotations(scene, unit.groupId)) drawing.points = shifted(drawing.points, dx, dy);
  for (const group of descendantGroups(scene, unit.groupId)) move(group);
}

export function arrangeGrid(scene: Scene, ids: Ids, columns?: number, gap?: number, groupIds?: Ids): Arranged {
  const { free, skipped } = freeUnits(scene, ids, groupIds);
  if (free.length < 2) return { moved: 0, skipped };
  const count = Math.round(columns || 0) || Math.ceil(Math.sqrt(free.length));
  const { x, y } = bounds(free.map((unit) => unit.rect));
  place(scene, [...grid(free, clamp(count, 1, free.length), gapOf(gap), x, y).places]);
  return { moved: free.length, skipped };
}

const sections = ['Images', 'GIFs', 'Videos', 'PDFs', 'Notes', 'Other', 'Mixed groups'] as const;
type MediaType = (typeof sections)[number];

function mediaType({ type, name }: Pick<Item, 'type' | 'name'>): MediaType {
  if (type === 'image') return /\.gif$/i.test(name) ? 'GIFs' : 'Images';
  if (type === 'video') return 'Videos';
  if (type === 'pdf') return 'PDFs';
  return type === 'note' ? 'Notes' : 'Other';
}

/** A grid for each kind of medium, one below the other. */
export function arrangeMedia(scene: Scene, ids: Ids, columns?: number, gap?: number, groupIds?: Ids): Arranged {
  const { free, skipped } = freeUnits(scene, ids, groupIds);
  const { itemById } = sceneIndex(scene);
  const typeOf = (unit: Unit): MediaType => {
    const types = new Set(unit.ids.map((id) => mediaType(itemById.get(id)!)));
    return types.size === 1 ? [...types][0]! : 'Mixed groups';
  };
  const types = free.map(typeOf);
  const between = gapOf(gap);
  let { x, y } = bounds(free.map((unit) => unit.rect));
  const places: Place[] = [];
  for (const section of sections) {
    const units = free.filter((_, i) => types[i] === section);
    if (!units.length) continue;
    const laid = grid(units, clamp(Math.round(columns || 0) || 2, 1, 100), between, x, y);
    places.push(...laid.places);
    y = laid.end + between;
  }
  place(scene, places);
  return { moved: free.length, skipped };
}

const gapOf = (gap: number | undefined) => clamp(gap || 40, 8, 240);

function freeUnits(scene: Scene, ids: Ids, groupIds?: Ids): { free: Unit[]; skipped: number } {
  const units = layoutUnits(scene, ids, groupIds);
  const free = units.filter((unit) => !unit.locked);
  return { free, skipped: units.length - free.length };
}

export type Place = { readonly unit: Unit; readonly x: number; readonly y: number };

/** Each column as wide as its widest unit, each row as tall as its tallest. `end` is a gap below the last row. */
function grid(units: readonly Unit[], columns: number, gap: number, x: number, y: number) {
  const widths: number[] = [];
  const heights: number[] = [];
  for (const [i, { rect }] of units.entries()) {
    const [column, row] = [i % columns, Math.floor(i / columns)];
    widths[column] = Math.max(widths[column] ?? 0, rect.w);
    heights[row] = Math.max(heights[row] ?? 0, rect.h);
  }
  const starts = (from: number, sizes: number[]) => {
    const all = [from];
    for (const size of sizes) all.push(all.at(-1)! + size + gap);
    return all;
  };
  const [lefts, tops] = [starts(x, widths), starts(y, heights)];
  const places = units.map((unit, i) => ({ unit, x: lefts[i % columns]!, y: tops[Math.floor(i / columns)]! }));
  return { places, end: tops.at(-1)! };
}

/** One pass for all moves: they change where things are, but not what the moves look up. */
export function place(scene: Scene, places: readonly Place[]): void {
  withSceneIndex(scene, () => {
    for (const { unit, x, y } of places) moveUnit(scene, unit, x - unit.rect.x, y - unit.rect.y);
  });
}
