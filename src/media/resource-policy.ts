// The media budget's rules: how much of its medium one board item keeps loaded, judged by its place on the
// screen, the zoom and its priority. The resource manager applies these plans.

import { turnedBounds } from '../model/rotation.ts';
import type { Camera, Item, Rect, Size } from '../model/scene.ts';

export type MediaMode = 'auto' | 'saver' | 'full';

/** The original medium, a light still in its place, or at rest: in view it then keeps a still, too. */
export type MediaTier = 'full' | 'preview' | 'none';

export type ResourcePlan = {
  /** The budget is on for this board. */
  optimizing: boolean;
  visible: boolean;
  priority: boolean;
  tier: MediaTier;
  /** Screen pixels from the item's centre to the viewport's. */
  distance: number;
  /** The larger side of the item on the screen, in CSS pixels. */
  pixels: number;
  /** It is seen larger than any still: the part in view may lie over that, in its own pixels. */
  close: boolean;
  /** The still that it may keep while it has nothing better to show, in pixels of the longer side; 0 for none. */
  still: number;
};

type Media = { readonly items: readonly Pick<Item, 'type' | 'name'>[] };

/** Below this zoom everything is small enough for previews. */
const farZoom = 0.4;
/** Items this close to the viewport, in pixels, count as visible, so that a pan finds them ready. */
const margin = 120;

export const isGif = (item: Pick<Item, 'type' | 'name'>): boolean => item.type === 'image' && /\.gif$/i.test(item.name);

/** Is budgeting on for this board? */
export function saverEnabled(mode: MediaMode, scene: Media, zoom = 1): boolean {
  if (mode !== 'auto') return mode === 'saver';
  // A full board is settled by its length alone: this runs once for each of its items.
  if (scene.items.length >= 24 || zoom < farZoom) return true;
  return scene.items.filter((item) => item.type === 'video').length >= 4 || scene.items.filter(isGif).length >= 8;
}

export function resourcePlan(
  item: Rect & Pick<Item, 'rotation'>,
  board: {
    mode?: MediaMode;
    scene: Media;
    camera: Camera;
    /** The viewport, in CSS pixels. */
    width: number;
    height: number;
    hidden?: boolean;
    priority?: boolean;
    /** False while the window is in the background. */
    active?: boolean;
  },
): ResourcePlan {
  const { mode = 'auto', scene, camera, width, height, hidden = false, priority = false, active = true } = board;
  const optimizing = saverEnabled(mode, scene, camera.z);
  const box = turnedBounds(item, item.rotation);
  const left = box.x * camera.z + camera.x;
  const top = box.y * camera.z + camera.y;
  const w = box.w * camera.z;
  const h = box.h * camera.z;
  const pixels = Math.max(item.w, item.h) * camera.z;
  const near = left + w >= -margin && top + h >= -margin && left <= width + margin && top <= height + margin;
  const visible = near && !hidden;
  const low = !priority && (camera.z < farZoom || pixels < 180);
  const tier = !optimizing ? 'full' : !visible || !active ? 'none' : low ? 'preview' : 'full';
  const distance = Math.hypot(left + w / 2 - width / 2, top + h / 2 - height / 2);
  return { optimizing, visible, priority, tier, distance, pixels, close: false, still: 0 };
}

/**
 * So many pixels the originals in a page may have together. With more, the browser takes gigabytes, and stands still
 * whenever the zoom changes. It is one picture of the largest ordinary cameras, or three of most others.
 */
export const mostPixels = 80_000_000;

/** The same for large GIFs, and for films whose files are open: of each, the browser keeps several pictures. */
export const mostMovingPixels = 2 ** 27;
/** What moves has no more: the highest levels of all codecs end there. */
export const largestMoving = 8192 * 4352;
/** Of a film whose size isn't known before its file is open. */
export const usualFilm = 2 ** 23;

export const pixelsOf = (picture: Size | undefined): number => (picture ? picture.w * picture.h : 0);

/** Stills come in few sizes, so that one made for another zoom serves again. In pixels of the longer side. */
const stillSizes = [100, 200, 320, 512, 800, 1280] as const;
export const largestStill = 1280;

/**
 * The size of the still for a picture that shows `detail` device pixels large. One that is there stays until it would
 * look blurred, or takes more than twice the room that is needed.
 */
export function stillSize(detail: number, current = 0): number {
  const needed = stillSizes.findIndex((size) => size >= detail);
  const at = needed < 0 ? stillSizes.length - 1 : needed;
  const is = stillSizes.indexOf(current as (typeof stillSizes)[number]);
  return is === at || is === at + 1 ? current : stillSizes[at]!;
}

/** What all stills on a board may take together, in bytes: as much as 64 of the largest. */
export const stillMemory = 280_000_000;
/** Of that, what has left the view may keep so much, to be there when the user returns. */
export const awayMemory = 70_000_000;

/** What the still of a picture takes, in bytes, given its sides in any unit. */
export const stillBytes = (size: number, { w, h }: Size): number => (size * size * 4 * Math.min(w, h)) / Math.max(w, h);

/**
 * Makes stills smaller until all fit into `stillMemory`. The first ones keep their size for longest, and none goes below
 * the smallest size: even the largest board has room for that. Answers what is left.
 */
export function fitStills(wanted: readonly (readonly [{ still: number }, Size])[]): number {
  const least = stillSizes[0];
  let left = stillMemory;
  for (const [, sides] of wanted) left -= stillBytes(least, sides);
  for (const [plan, sides] of wanted) {
    const more = (size: number): number => stillBytes(size, sides) - stillBytes(least, sides);
    plan.still = stillSizes.findLast((size) => size <= plan.still && more(size) <= left) ?? least;
    left -= more(plan.still);
  }
  return left;
}
