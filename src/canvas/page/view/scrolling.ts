// Texts on the board scroll when they are longer than their box. Only those: thousands of elements that may scroll
// make every frame of a moving board several times as long. From far away, small ones aren't even drawn.

import { setClass } from '../../../page/elements.ts';
import { atRest, nextFrame } from '../../../page/frames.ts';
import { camera, cameraMoved, isFar } from '../board/camera.ts';
import { boardLoaded } from '../board/scene.ts';
import { cameNear, isFull, leaveFar } from './places.ts';

/** Texts of more pixels than this are drawn at any distance. */
const large = 28;

const waiting = new Set<HTMLElement>();
let results: (readonly [HTMLElement, boolean])[] = [];
let wasFar = false;
/** How far down texts were scrolled, for when they are drawn again. */
const tops = new WeakMap<EventTarget, number>();

const isDrawn = (element: HTMLElement): boolean => !wasFar || element.matches('.large');

/** Where a text may scroll already, the room below it counts as well. */
function isLong(element: HTMLElement): boolean {
  const beyond = element.scrollHeight - element.clientHeight - 1;
  if (beyond <= 0) return false;
  const { overflowY, paddingBottom } = getComputedStyle(element);
  return overflowY !== 'auto' || beyond > Number.parseFloat(paddingBottom);
}

const work = {
  measure() {
    results = [...waiting].filter(isDrawn).map((element) => [element, isLong(element)]);
    waiting.clear();
  },
  draw() {
    for (const [element, scrolls] of results) {
      setClass(element, 'scrolls', scrolls);
      const top = tops.get(element);
      if (scrolls && top) element.scrollTop = top;
    }
    results = [];
  },
};

/** To be called when the text, its looks or its box have changed. The element gets the class "scrolls", or loses it. */
export function scrollIfLong(element: HTMLElement): void {
  setClass(element, 'large', Number.parseFloat(element.style.fontSize) > large);
  waiting.add(element);
  nextFrame(work);
}

/** Looks again which texts in an element are longer than their box. */
export const measureTexts = (element: ParentNode): void => {
  for (const text of element.querySelectorAll<HTMLElement>('.may-scroll')) scrollIfLong(text);
};

/** So many elements can leave in a frame. */
const some = 500;

/** Whoever only goes a little closer for a look needs no texts on the way. From here on they are seen to be missing. */
const isReadable = (): boolean => camera().z > 0.4;
let isMoving = false;

const distance = (): void => {
  const isNowFar = isFull() && (isFar() || (wasFar && isMoving && !isReadable()));
  if (wasFar === isNowFar) return;
  // Before the texts are there again, most of them have left the view.
  if (wasFar && leaveFar(some)) {
    step();
    return;
  }
  wasFar = isNowFar;
  const world = document.getElementById('world')!;
  world.classList.toggle('far', wasFar);
  if (!wasFar) measureTexts(world);
};
const step = (): void => nextFrame(distance);

cameNear.hear(measureTexts);
const rest = atRest(() => {
  isMoving = false;
  step();
});
cameraMoved.hear(() => {
  isMoving = true;
  rest.wait();
  step();
});
boardLoaded.hear(step);
document.addEventListener(
  'scroll',
  ({ target }) => {
    if (target instanceof HTMLElement && target.matches('.may-scroll') && isDrawn(target))
      tops.set(target, target.scrollTop);
  },
  { capture: true, passive: true },
);
// Before its font has arrived a text has another height.
document.fonts?.addEventListener('loadingdone', () => measureTexts(document.getElementById('world')!));
