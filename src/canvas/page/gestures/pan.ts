// Dragging the board itself: the middle button, or the left one while Space is held. It needs no right to edit.

import { applyCamera, camera, moveCamera } from '../board/camera.ts';
import { markView } from '../board/edits.ts';
import { reviewId } from '../board/shown.ts';
import { spaceDown } from '../board/tool.ts';
import { viewportElement } from '../view/world.ts';
import type { Gesture, Start } from './gesture.ts';
import type { Press } from './press.ts';

export const pan: Start = (press) =>
  press.event.button === 1 || (press.event.button === 0 && spaceDown) ? panFrom(press) : undefined;

export function panFrom({ event, screen }: Press): Gesture {
  event.preventDefault();
  viewportElement().classList.add('panning');
  let last = screen;
  return {
    move(to) {
      // The wheel may have zoomed meanwhile.
      const { x, y, z } = camera();
      moveCamera({ x: x + to.screen.x - last.x, y: y + to.screen.y - last.y, z });
      last = to.screen;
    },
    end: () => (reviewId ? applyCamera() : markView()),
  };
}
