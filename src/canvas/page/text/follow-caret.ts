// Whoever writes beyond the edge of the window goes on seeing it: the board moves along.

import { nextFrame } from '../../../page/frames.ts';
import { camera, moveCamera, viewport } from '../board/camera.ts';

/** The board moves so far that the place has this much room, in screen pixels. */
const room = 80;
/** The title bar covers the board. */
const covered = 56;

let place: () => DOMRect | undefined = () => undefined;
let by = { x: 0, y: 0 };
const work = {
  measure(): void {
    const box = place();
    const { x, y, w, h } = viewport;
    by = box
      ? { x: missing(box.left, box.right, x, x + w), y: missing(box.top, box.bottom, y + covered, y + h) }
      : { x: 0, y: 0 };
  },
  draw(): void {
    if (!by.x && !by.y) return;
    const { x, y, z } = camera();
    moveCamera({ x: x + by.x, y: y + by.y, z });
  },
};

/** To be called after each change, with where one is writing. */
export function followCaret(where: () => DOMRect | undefined): void {
  place = where;
  nextFrame(work);
}

/** How far [from, to) has to move to lie between the edges. */
function missing(from: number, to: number, start: number, end: number): number {
  if (from < start) return start + room - from;
  return to > end ? end - room - to : 0;
}
