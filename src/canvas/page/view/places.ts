// Where the elements of the world stand, and which of them take part. What lies far from the view has its element too,
// but none in the page's layout and painting: a board costs as much as is seen of it.

import type { Point, Rect } from '../../../model/scene.ts';
import { announcement } from '../../../page/announcement.ts';
import { atRest, nextFrame } from '../../../page/frames.ts';
import { busy } from '../board/busy.ts';
import { around, camera, cameraMoved, covers, isFar } from '../board/camera.ts';
import { boardChanged } from '../board/edits.ts';
import { boardLeaves, boardLoaded } from '../board/scene.ts';

type Box = Readonly<Rect & { rotation?: number }>;
type Place = {
  box: Box;
  /** Where the element lies in the layout, and how far it is shifted from there. There are thousands of these. */
  x: number;
  y: number;
  /** Of what it lies in. */
  readonly origin: Readonly<Point>;
  shift: string;
  /** It always takes part. */
  readonly stays: boolean;
};

const places = new Map<HTMLElement, Place>();
const away = new Set<HTMLElement>();
let covered: Rect = { x: 0, y: 0, w: 0, h: 0 };
/** As many elements as the browser moves with ease. Fewer needn't go when they leave the view. */
const many = 600;
/** Of those that have left the view, so many go in a frame. */
const some = 100;
/** So many come near in a frame beside those that may come into view next. */
const ahead = 250;

/** An element takes part again. */
export const cameNear = announcement<HTMLElement>();

export function installPlaces(): void {
  const hide = (): void => {
    if (leaveFar(some)) hideSoon();
  };
  const shift = (): void => places.forEach(shiftHome);
  /** The zoom at which the camera last rested. */
  let rested = camera().z;
  const rest = atRest(() => {
    rested = camera().z;
    nextFrame(hide);
  });
  const hideSoon = (): void => {
    rest.cancel();
    if (places.size - away.size <= many) return;
    // From afar most of the board stays in view anyway, and whoever goes closer for a look comes back at once.
    if (isFar() || camera().z !== rested) rest.wait();
    else nextFrame(hide);
  };
  look();
  boardLoaded.hear(look);
  boardLeaves.hear(() => moveLayer({ x: 0, y: 0 }));
  boardChanged.hear(() => nextFrame(showNear));
  cameraMoved.hear(() => {
    if (!covers(covered)) nextFrame(showNear);
    hideSoon();
    if (isClose === camera().z > 1) return;
    isClose = !isClose;
    nextFrame(shift);
  });
}

const nowhere: Readonly<Point> = { x: 0, y: 0 };
/** Where the layer of the items lies. */
const origin: Point = { x: 0, y: 0 };
const layer = (): HTMLElement => document.getElementById('items')!;

function moveLayer({ x, y }: Readonly<Point>): void {
  Object.assign(origin, { x: Math.round(x), y: Math.round(y) });
  Object.assign(layer().style, { left: `${origin.x}px`, top: `${origin.y}px`, translate: '' });
}

/** Items on their way together. */
export type Convoy = {
  move(by: Readonly<Point>): void;
  end(isBack: boolean): void;
};

/** Thousands of items that move together are moved by the layer that they lie in, and the few others are shifted back. */
export function convoyOf(elements: readonly HTMLElement[]): Convoy | undefined {
  if (elements.length < many) return undefined;
  const moving = new Set(elements);
  const others = [...places].filter(([element, place]) => place.origin === origin && !moving.has(element));
  if (others.length > elements.length / 10) return undefined;
  const start = { ...origin };
  return {
    move({ x, y }) {
      Object.assign(origin, { x: start.x + x, y: start.y + y });
      Object.assign(layer().style, { translate: `${x}px ${y}px` });
      for (const [element, place] of others) shiftHome(place, element);
    },
    end(isBack) {
      moveLayer(isBack ? start : origin);
      for (const [element, place] of places) if (place.origin === origin) shiftHome(place, element);
    },
  };
}

/** The same for items that stand elsewhere at once, all equally far from where they were: after an undo, for one. */
export function moveTogether(elements: readonly HTMLElement[]): void {
  const convoy = convoyOf(elements);
  const [by, ...others] = convoy ? elements.map((element) => wayOf(places.get(element)!)) : [];
  const isApart = (a: Point, b: Point): boolean => Math.max(Math.abs(a.x - b.x), Math.abs(a.y - b.y)) >= 1;
  if (!by || !isApart(by, nowhere) || others.some((way) => isApart(way, by))) return;
  convoy!.move(by);
  convoy!.end(false);
}

/** Puts an element of the world into its place; `isItem` if it lies among the items. */
export function placeAt(element: HTMLElement, box: Box, isItem = false, stays = false): void {
  const known = places.get(element);
  if (known) {
    known.box = box;
    shiftHome(known, element);
    return;
  }
  const place: Place = { box, x: 0, y: 0, origin: isItem ? origin : nowhere, shift: '', stays };
  places.set(element, place);
  settle(element, place);
  if (places.size - away.size > many && isAway(place)) hide(element);
}

export function leaveWorld(element: HTMLElement): void {
  element.remove();
  places.delete(element);
  away.delete(element);
}

/** From closer than this one sees whether something lies half a pixel beside its place. */
let isClose = camera().z > 1;
const moved = new Set<HTMLElement>();
let settling = 0;
let isPutOff = false;

/**
 * On its way an element is only shifted, which costs a tenth of a new layout. At rest it lies in its place: the browser
 * draws thousands of elements as one picture, but not if each of them is shifted.
 */
function shiftHome(place: Place, element: HTMLElement): void {
  const { x, y } = wayOf(place);
  const isMoved = Math.max(Math.abs(x), Math.abs(y)) >= 1;
  const shift = (isMoved || isClose) && (x || y) ? `${x}px ${y}px` : '';
  if (shift !== place.shift) element.style.translate = place.shift = shift;
  if (!isMoved) return;
  moved.add(element);
  // Once for thousands that move together: the timers alone would take longer than the moves.
  if (!isPutOff) queueMicrotask(settleLater);
  isPutOff = true;
}

const wayOf = ({ box, origin, x, y }: Place): Point => ({
  x: tidy(box.x - origin.x - x),
  y: tidy(box.y - origin.y - y),
});
/** Without what sums of fractions leave behind. */
const tidy = (length: number): number => Math.round(length * 1024) / 1024;

function settleLater(): void {
  isPutOff = false;
  clearTimeout(settling);
  settling = window.setTimeout(() => requestIdleCallback(settleMoved), 500);
}

function settleMoved(): void {
  for (const element of busy() ? [] : moved) {
    moved.delete(element);
    const place = places.get(element);
    if (place) settle(element, place);
  }
}

/** The browser rounds what it lays out to whole pixels. */
function settle(element: HTMLElement, place: Place): void {
  place.x = Math.round(place.box.x - place.origin.x);
  place.y = Math.round(place.box.y - place.origin.y);
  element.style.left = `${place.x}px`;
  element.style.top = `${place.y}px`;
  shiftHome(place, element);
}

const look = (): void => {
  covered = around(0.5);
};

/** What lies outside the view by now may go, but nothing new has come in. */
function narrow(): void {
  const area = around(0.5);
  const [x, y] = [Math.max(area.x, covered.x), Math.max(area.y, covered.y)];
  const right = Math.min(area.x + area.w, covered.x + covered.w);
  const bottom = Math.min(area.y + area.h, covered.y + covered.h);
  covered = { x, y, w: right - x, h: bottom - y };
}

/** Whoever steps back from a full board has thousands come near, and in one frame they would take as long as five. */
function showNear(): void {
  look();
  const next = around(0.2);
  let room = ahead;
  for (const element of away) {
    const place = places.get(element)!;
    if (isAway(place)) continue;
    if (isAway(place, next) && room-- <= 0) continue;
    away.delete(element);
    element.style.display = '';
    cameNear.tell(element);
  }
  if (room < 0) nextFrame(showNear);
}

/** How many elements take part now. */
export const placesTaken = (): number => places.size - away.size;

/** So many elements that small texts from afar have to go. On other boards they look better than empty cards. */
export const isFull = (): boolean => places.size > many;

/** Takes what lies far from the view out of the page, and answers whether some is left for another time. */
export function leaveFar(most: number): boolean {
  if (!covers(covered)) showNear();
  narrow();
  // Whoever writes on the board may look elsewhere meanwhile.
  const written = document.activeElement;
  const far = [...places].filter(
    ([element, place]) => isAway(place) && !away.has(element) && !element.contains(written),
  );
  for (const [element] of far.slice(0, most)) hide(element);
  return far.length > most;
}

function hide(element: HTMLElement): void {
  away.add(element);
  element.style.display = 'none';
}

function isAway({ box: { x, y, w, h, rotation }, stays }: Place, area = covered): boolean {
  if (stays) return false;
  // However it is turned, it stays within its diagonal.
  const room = rotation ? Math.hypot(w, h) / 2 : 0;
  return x - room > area.x + area.w || y - room > area.y + area.h || x + w + room < area.x || y + h + room < area.y;
}
