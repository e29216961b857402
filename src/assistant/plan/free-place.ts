// Where things go that nobody has given a place: together, as near as can be to the middle of what the user sees, and on
// nothing that is there.

import { annotationBounds, groupBounds, itemBounds } from '../../model/layout.ts';
import { contains, overlaps } from '../../model/marquee.ts';
import type { Point, Rect, Size } from '../../model/scene.ts';
import { type Records, withSceneIndex } from '../../model/scene-index.ts';

/** Between the new things, and around them. */
const gap = 40;

/** One place for each size, in the order of reading. */
export function freePlaces(scene: Records, sizes: readonly Readonly<Size>[], view: Readonly<Rect>): Point[] {
  const all = boxesOf(scene);
  // A frame or a drawing around all that the user sees is no obstacle, but where he works.
  const taken = all.filter((box) => !contains(box, view));
  const { places, ...whole } = inRows(sizes, view);
  const from = ({ x, y }: Point) => places.map((place) => ({ x: x + place.x, y: y + place.y }));
  for (const share of [0, 1, 4]) {
    const area = grown(view, share * view.w, share * view.h);
    const together = freePlace(taken, whole, area);
    if (together) return from(together);
    const apart = oneByOne(taken, sizes, area);
    if (apart) return apart;
  }
  // Right of everything.
  return from({ x: Math.max(...all.map((box) => box.x + box.w)) + gap, y: middleOf(view, whole).y });
}

function oneByOne(all: readonly Readonly<Rect>[], sizes: readonly Readonly<Size>[], area: Readonly<Rect>) {
  const taken = [...all];
  const places: Point[] = [];
  for (const { w, h } of sizes) {
    const place = freePlace(taken, { w, h }, area);
    if (!place) return undefined;
    places.push(place);
    taken.push({ ...place, w, h });
  }
  return places;
}

/** The sizes in a grid that is about as wide to its height as the view. */
function inRows(sizes: readonly Readonly<Size>[], view: Readonly<Size>): Size & { places: Point[] } {
  const largest = (of: 'w' | 'h') => Math.max(...sizes.map((size) => size[of])) + gap;
  const ratio = (view.w / view.h) * (largest('h') / largest('w'));
  const columns = Math.max(1, Math.min(sizes.length, Math.round(Math.sqrt(sizes.length * ratio))));
  const places: Point[] = [];
  const size = { w: 0, h: 0 };
  for (let at = 0; at < sizes.length; at += columns) {
    const row = sizes.slice(at, at + columns);
    places.push(...row.map((_, column) => ({ x: column * largest('w'), y: size.h })));
    size.w = Math.max(size.w, (row.length - 1) * largest('w') + row.at(-1)!.w);
    size.h += Math.max(...row.map(({ h }) => h)) + gap;
  }
  return { w: size.w, h: size.h - gap, places };
}

/** The boxes of all that is on the board, or of these records of it. */
export const boxesOf = (scene: Records, { items, groups, annotations }: Omit<Records, 'layers'> = scene): Rect[] =>
  withSceneIndex(scene, () => [
    ...items.map(itemBounds),
    ...groups.map((group) => groupBounds(scene, group)),
    // Others lie on an item, and are measured in its size.
    ...annotations.filter(({ parent }) => !parent).map(annotationBounds),
  ]);

/** How many places are looked at from one side of an area to the other. */
const steps = 32;

/** The one that is nearest to the middle of the area. */
function freePlace(taken: readonly Readonly<Rect>[], size: Readonly<Size>, area: Readonly<Rect>): Point | undefined {
  const near = taken.filter((box) => overlaps(grown(box, gap, gap), area));
  const middle = middleOf(area, size);
  const places: Point[] = [];
  for (let row = -steps / 2; row <= steps / 2; row++)
    for (let column = -steps / 2; column <= steps / 2; column++)
      places.push({ x: middle.x + (column * area.w) / steps, y: middle.y + (row * area.h) / steps });
  const distance = ({ x, y }: Point) => Math.hypot(x - middle.x, y - middle.y);
  return places
    .filter((place) => contains(area, { ...place, ...size }))
    .sort((a, b) => distance(a) - distance(b))
    .find((place) => {
      // Exactly the gap is enough.
      const room = grown({ ...place, ...size }, gap - 1, gap - 1);
      return !near.some((box) => overlaps(box, room));
    });
}

const middleOf = ({ x, y, w, h }: Readonly<Rect>, size: Readonly<Size>): Point => ({
  x: x + (w - size.w) / 2,
  y: y + (h - size.h) / 2,
});
const grown = ({ x, y, w, h }: Readonly<Rect>, dx: number, dy: number): Rect => ({
  ...{ x: x - dx, y: y - dy },
  ...{ w: w + 2 * dx, h: h + 2 * dy },
});

/** What of the view nothing covers, where panels stand before it: the largest part beside each. */
export function uncovered(view: Readonly<Rect>, panels: readonly Readonly<Rect>[]): Rect {
  let free = { ...view };
  for (const panel of panels) {
    if (!panel.w || !panel.h || !overlaps(free, panel)) continue;
    const { x, y, w, h } = free;
    const [right, bottom] = [panel.x + panel.w, panel.y + panel.h];
    const parts = [
      { x, y, w: panel.x - x, h },
      { x: right, y, w: x + w - right, h },
      { x, y, w, h: panel.y - y },
      { x, y: bottom, w, h: y + h - bottom },
    ];
    const area = (part: Rect) => Math.max(0, part.w) * Math.max(0, part.h);
    const best = parts.reduce((most, part) => (area(part) > area(most) ? part : most));
    if (area(best)) free = best;
  }
  return free;
}
