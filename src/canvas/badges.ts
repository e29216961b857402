// Where the small labels beside objects of the board go: near their object, but always within the view. All
// places are in the viewport's pixels. The title bar covers the view's `top`.

import { clamp } from '../model/clamp.ts';
import type { Point, Rect, Size } from '../model/scene.ts';

/** The buttons "Review" and "Shared" of a picture: in its corner, or beside it if it is small. */
export function reviewPlaces(
  item: Readonly<Rect>,
  view: Readonly<Size & { top: number }>,
): { review: Point; shared: Point } {
  const isSmall = item.w < 140 || item.h < 60;
  const beside = item.y >= view.top + 46 ? item.y - 38 : item.y + item.h + 6;
  const x = clamp(isSmall ? item.x : Math.max(item.x + 4, item.x + item.w - 94), 8, view.w - 94);
  const y = clamp(isSmall ? beside : item.y + 5, view.top + 8, view.h - 40);
  return { review: { x, y }, shared: { x: Math.min(x - 82 >= 8 ? x - 82 : x + 94, view.w - 82), y } };
}

const inset = 6;
const narrowestTag = 36;

/**
 * Tags in the top left corner of what they belong to, and never wider; none if that is out of view or too small. They stay
 * in view as long as there is room below them.
 */
export function tagPlace(
  { x, y, w, h }: Readonly<Rect>,
  view: Readonly<Size & { top: number }>,
): (Point & { w: number }) | undefined {
  if (x + w < 0 || y + h < 0 || x > view.w || y > view.h) return undefined;
  const left = Math.max(x, 0) + inset;
  const width = x + w - inset - left;
  if (width < narrowestTag || h < 2 * inset + 20) return undefined;
  return { x: left, y: clamp(view.top, y, Math.max(y, y + h - 2 * inset - 20)) + inset, w: width };
}
