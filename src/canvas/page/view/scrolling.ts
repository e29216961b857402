// Texts on the board scroll when they are longer than their box. Only those: thousands of elements that may scroll
// make every frame of a moving board several times as long.

import { nextFrame } from '../../../page/frames.ts';
import { camera, cameraMoved } from '../board/camera.ts';
import { cameNear } from './sight.ts';

/** From farther away nobody reads, let alone scrolls. */
const readable = 0.25;

const waiting = new Set<HTMLElement>();
let results: (readonly [HTMLElement, boolean])[] = [];

const work = {
  measure() {
    results = [...waiting].map((element) => [element, element.scrollHeight > element.clientHeight + 1]);
    waiting.clear();
  },
  draw() {
    for (const [element, isLong] of results) element.classList.toggle('scrolls', isLong);
    results = [];
  },
};

/** To be called when the text, its looks or its box have changed. The element gets the class "scrolls", or loses it. */
export function scrollIfLong(element: HTMLElement): void {
  waiting.add(element);
  nextFrame(work);
}

const measureIn = (element: ParentNode): void => {
  for (const text of element.querySelectorAll<HTMLElement>('.may-scroll')) scrollIfLong(text);
};
cameNear.hear(measureIn);
const distance = { draw: () => document.getElementById('world')!.classList.toggle('far', camera().z < readable) };
cameraMoved.hear(() => nextFrame(distance));
// Before its font has arrived a text has another height.
document.fonts?.addEventListener('loadingdone', () => measureIn(document.getElementById('world')!));
