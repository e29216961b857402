// One drawing by its handles: a corner resizes it, the opposite one staying where it is, and beside the corners it
// is turned.

import { rotationAngle, rotationStart } from '../../../model/rotation.ts';
import type { Annotation } from '../../../model/scene.ts';
import { within } from '../../../model/within.ts';
import { resizedDrawing } from '../../sizing.ts';
import { boxOnBoard } from '../../strokes.ts';
import { beginEdit } from '../board/edits.ts';
import { scene } from '../board/scene.ts';
import { itemLocked, parentOf } from '../board/shown.ts';
import { touched } from '../board/touched.ts';
import type { Start } from './gesture.ts';
import type { Press } from './press.ts';

/**
 * Declines a press that is not on a corner handle of a drawing that may be changed.
 */
export const resizeDrawing: Start = (press) => {
  const { corner, at } = press;
  const drawing = handled(press, 'handle');
  if (!drawing || !corner) return undefined;
  // The drawing as it was at the press. Each move sizes this copy by the whole distance and writes
  // the result into the live record. The copy is shallow: changing its points in place would
  // change the starting point as well.
  const from = { ...drawing };
  const parent = parentOf(drawing);
  return {
    edit: beginEdit(),
    dragged: () => [drawing.id],
    move(to) {
      Object.assign(drawing, resizedDrawing(from, corner, { x: to.at.x - at.x, y: to.at.y - at.y }, parent));
      touched.tell({ drawings: [drawing] });
    },
  };
};

export const rotateDrawing: Start = (press) => {
  const drawing = handled(press, 'rotation');
  if (!drawing) return undefined;
  const { rotation } = drawing;
  // The angle is measured on the board around the middle of the box, since the points of a drawing
  // on an item are fractions of that item.
  const start = rotationStart({ ...boxOnBoard(drawing, parentOf(drawing)), rotation: rotation ?? 0 }, press.at);
  return {
    edit: beginEdit(),
    dragged: () => [drawing.id],
    move({ at, event }) {
      // Shift is read at each move, so it can be pressed or let go in the middle of a turn.
      drawing.rotation = within.rotation(rotationAngle(start, start.center, at, event.shiftKey));
      touched.tell({ drawings: [drawing] });
    },
  };
};

/**
 * The id is looked up only if the press is on the wanted kind of handle, so the id of something
 * else is not taken for a drawing.
 */
function handled({ on, id }: Press, handle: Press['on']): Annotation | undefined {
  const drawing = on === handle ? scene.annotations.find((each) => each.id === id) : undefined;
  return itemLocked(drawing) ? undefined : drawing;
}
