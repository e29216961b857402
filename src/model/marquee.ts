// What a rectangle drawn over the board selects. Touching an edge isn't enough.

import { groupBounds, hiddenGroup, hiddenItem, isFolded, itemBounds, members, topGroups } from './layout.ts';
import { centerOf, turned, turnedBounds } from './rotation.ts';
import type { Group, Rect } from './scene.ts';
import { type Records, withSceneIndex } from './scene-index.ts';

export const overlaps = (a: Readonly<Rect>, b: Readonly<Rect>): boolean =>
  a.x < b.x + b.w && b.x < a.x + a.w && a.y < b.y + b.h && b.y < a.y + a.h;

export const contains = (outer: Readonly<Rect>, inner: Readonly<Rect>): boolean =>
  inner.x >= outer.x &&
  inner.y >= outer.y &&
  inner.x + inner.w <= outer.x + outer.w &&
  inner.y + inner.h <= outer.y + outer.h;

/** Does an area that meets the upright box around a turned thing meet the thing, too, and not only a corner beside it? */
export function meetsTurned(area: Readonly<Rect>, thing: Readonly<Rect> & { readonly rotation?: number }): boolean {
  const { rotation } = thing;
  if (!rotation) return true;
  // Seen from the thing, it is the area that is turned.
  const { x, y } = turned(centerOf(area), centerOf(thing), -rotation);
  const { w, h } = area;
  return overlaps(thing, turnedBounds({ x: x - w / 2, y: y - h / 2, w, h }, -rotation));
}

/** Folded groups that the rectangle meets, and open ones that lie wholly in it. */
export const marqueeGroups = (scene: Records, rect: Readonly<Rect>): Group[] =>
  withSceneIndex(scene, () => {
    const met = (scene.groups ?? []).filter((group) => {
      const frame = groupBounds(scene, group);
      return (isFolded(scene, group) ? overlaps(frame, rect) : contains(rect, frame)) && !hiddenGroup(scene, group);
    });
    return topGroups(scene, new Set(met.map((group) => group.id)));
  });

/** The ids of `seed`, of the items that the rectangle meets, and of all that is in its groups. */
export const marqueeSelection = (scene: Records, rect: Readonly<Rect>, seed: Iterable<string> = []): Set<string> =>
  withSceneIndex(scene, () => {
    const found = new Set(seed);
    for (const item of scene.items)
      if (overlaps(itemBounds(item), rect) && meetsTurned(rect, item) && !hiddenItem(scene, item)) found.add(item.id);
    for (const group of marqueeGroups(scene, rect)) for (const item of members(scene, group.id)) found.add(item.id);
    return found;
  });
