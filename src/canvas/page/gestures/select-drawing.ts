// A press with the select tool on a drawing or a canvas text: it is selected and ready to be dragged.

import type { Annotation } from '../../../model/scene.ts';
import { beginEdit } from '../board/edits.ts';
import { scene } from '../board/scene.ts';
import { selectAnnotations, selectedAnnotation, selectedAnnotations, setSelection } from '../board/selection.ts';
import { itemLocked } from '../board/shown.ts';
import { nearbyText } from '../text/canvas-text.ts';
import { showTextFormat } from '../text/text-format.ts';
import type { Start } from './gesture.ts';
import { moveSelection } from './move-items.ts';
import type { Press } from './press.ts';

/**
 * Returning undefined leaves the press to selectItem and marquee, which follow in the select
 * tool's list.
 */
export const selectDrawing: Start = (press) => {
  const drawing = pressed(press);
  if (!drawing) {
    if (selectedAnnotation) selectAnnotations(selectedAnnotations);
    return undefined;
  }
  const { id } = drawing;
  if (press.event.shiftKey) {
    const others = new Set(selectedAnnotations);
    // `delete` answers false for an id that was not there, so this one line toggles: with a and b
    // selected, Shift on b leaves a, and Shift on c gives a, b and c.
    if (!others.delete(id)) others.add(id);
    selectAnnotations(others);
    return 'done';
  }
  const select = (): void => setSelection([], [], [id], id);
  // A drawing that is already selected keeps the others beside it, so that a drag can take them
  // along. `select` goes to moveSelection as `click`, to narrow the selection to this one.
  if (selectedAnnotations.has(id)) selectAnnotations(selectedAnnotations, id);
  else select();
  press.event.preventDefault();
  showTextFormat(drawing);
  return moveSelection(press, beginEdit(), { byDrawing: true, click: select });
};

/** A text is also taken from close by. */
function pressed({ on, id, event }: Press): Annotation | undefined {
  const drawing = on === 'drawing' ? scene.annotations.find((each) => each.id === id) : nearbyText(event);
  // readPress passes over locked drawings, so this check matters for a text found close by.
  return itemLocked(drawing) ? undefined : drawing;
}
