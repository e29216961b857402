// The eraser takes the topmost drawing that it touches, and on its way one after the other.

import type { Annotation, Point } from '../../../model/scene.ts';
import { withSceneIndex } from '../../../model/scene-index.ts';
import { drawingToErase } from '../../eraser.ts';
import { drawingsIn } from '../../strokes.ts';
import { camera, worldPoint } from '../board/camera.ts';
import { beginEdit } from '../board/edits.ts';
import { scene } from '../board/scene.ts';
import { drawingHidden, itemLocked, parentOf } from '../board/shown.ts';
import { renderAnnotations } from '../view/drawings.ts';
import { strengthNow } from '../view/timed-drawings.ts';
import type { Start } from './gesture.ts';

/** Screen pixels from one touch to the next: a quick hand leaves gaps between two events. */
const stride = 8;
/** Farther from its line no drawing is taken. */
const reach = 12;

/** Erases what is under the pointer, and what it met on its way from another point. */
function eraseAt(event: { clientX: number; clientY: number }, from?: Point): Point {
  const to = worldPoint(event);
  const start = from ?? to;
  const { z } = camera();
  const [dx, dy] = [to.x - start.x, to.y - start.y];
  const steps = Math.ceil((Math.hypot(dx, dy) * z) / stride) || 1;
  const room = reach / z;
  const way = {
    x: Math.min(start.x, to.x) - room,
    y: Math.min(start.y, to.y) - room,
    w: Math.abs(dx) + 2 * room,
    h: Math.abs(dy) + 2 * room,
  };
  const gone = new Set<Annotation>();
  withSceneIndex(scene, () => {
    const near = drawingsIn(scene.annotations, way, parentOf);
    // What shows faintly belongs to another frame of the video.
    const isSpared = (drawing: Annotation): boolean =>
      gone.has(drawing) || drawingHidden(drawing) || itemLocked(drawing) || strengthNow(drawing, parentOf(drawing)) < 1;
    for (let step = 1; step <= steps && gone.size < near.length; step++) {
      const at = { x: start.x + (dx * step) / steps, y: start.y + (dy * step) / steps };
      const drawing = drawingToErase(near, at, z, parentOf, isSpared);
      if (drawing) gone.add(drawing);
    }
  });
  if (gone.size) {
    scene.annotations = scene.annotations.filter((drawing) => !gone.has(drawing));
    renderAnnotations();
  }
  return to;
}

export const erase: Start = ({ event }) => {
  const edit = beginEdit();
  let last = eraseAt(event);
  return {
    edit,
    move: (to) => {
      last = eraseAt(to.event, last);
    },
  };
};
