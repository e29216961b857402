// What lies in or near the view. The rest of the board has its elements too, but they take no part in the page's
// layout and painting: a board costs as much as is seen of it.

import type { Rect } from '../../../model/scene.ts';
import { announcement } from '../../../page/announcement.ts';
import { nextFrame } from '../../../page/frames.ts';
import { camera, cameraMoved, toWorld, viewport } from '../board/camera.ts';
import { boardChanged } from '../board/edits.ts';
import { boardLoaded } from '../board/scene.ts';

/** The view, and around it a share of its width and height. */
export function around(part: number): Rect {
  const { x, y } = toWorld({ x: -part * viewport.w, y: -part * viewport.h });
  const size = (1 + 2 * part) / camera().z;
  return { x, y, w: size * viewport.w, h: size * viewport.h };
}

/** Does an area, found for some view, still hold all that may come into the view next? */
export function covers(area: Readonly<Rect>): boolean {
  const { x, y, w, h } = around(0.2);
  return x >= area.x && y >= area.y && x + w <= area.x + area.w && y + h <= area.y + area.h;
}

type Box = Readonly<Rect & { rotation?: number }>;

const boxes = new Map<HTMLElement, Box>();
const away = new Set<HTMLElement>();
let covered: Rect = { x: 0, y: 0, w: 0, h: 0 };
/** As many elements as the browser moves with ease. Fewer needn't go when they leave the view. */
const many = 600;
/** Of those that have left the view, so many go at a time. */
const some = 200;

/** An element takes part again. */
export const cameNear = announcement<HTMLElement>();

export function installSight(): void {
  const show = { draw: showNear };
  const hide = { draw: hideFar };
  let rest = 0;
  hideSoon = () => {
    clearTimeout(rest);
    if (boxes.size - away.size > many) rest = window.setTimeout(nextFrame, 300, hide);
  };
  look();
  boardLoaded.hear(look);
  boardChanged.hear(() => nextFrame(show));
  cameraMoved.hear(() => {
    if (!covers(covered)) nextFrame(show);
    hideSoon();
  });
}

let hideSoon = (): void => {};

/** Says where an element of the world stands. The box may change by itself later. */
export function standsAt(element: HTMLElement, box: Box): void {
  const isNew = !boxes.has(element);
  boxes.set(element, box);
  if (isNew && boxes.size - away.size > many && !isNear(box)) hide(element);
}

export function leaves(element: HTMLElement): void {
  boxes.delete(element);
  away.delete(element);
}

const look = (): void => {
  covered = around(0.5);
};

function showNear(): void {
  look();
  for (const element of away) {
    if (!isNear(boxes.get(element)!)) continue;
    away.delete(element);
    element.style.display = '';
    cameNear.tell(element);
  }
}

function hideFar(): void {
  // Whoever writes on the board may look elsewhere meanwhile.
  const written = document.activeElement;
  const far = [...boxes].filter(([element, box]) => !away.has(element) && !isNear(box) && !element.contains(written));
  for (const [element] of far.slice(0, some)) hide(element);
  if (far.length > some) hideSoon();
}

function hide(element: HTMLElement): void {
  away.add(element);
  element.style.display = 'none';
}

function isNear({ x, y, w, h, rotation }: Box): boolean {
  // However it is turned, it stays within its diagonal.
  const room = rotation ? Math.hypot(w, h) / 2 : 0;
  return (
    x - room <= covered.x + covered.w &&
    y - room <= covered.y + covered.h &&
    x + w + room >= covered.x &&
    y + h + room >= covered.y
  );
}
