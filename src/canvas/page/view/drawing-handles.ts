// The frame of one selected drawing: corners that resize it, and outside each a place to turn it. It lies above the
// board and follows the drawing, also on an item that is turned.

import { type Corner, corners } from '../../../model/corners.ts';
import type { Annotation } from '../../../model/scene.ts';
import { withSceneIndex } from '../../../model/scene-index.ts';
import { hearAll } from '../../../page/announcement.ts';
import { make, update } from '../../../page/elements.ts';
import { nextFrame } from '../../../page/frames.ts';
import { boxOnBoard } from '../../strokes.ts';
import { accessChanged, canEdit } from '../board/access.ts';
import { boardChanged } from '../board/edits.ts';
import { boardLoaded, scene } from '../board/scene.ts';
import { selected, selectedAnnotations, selectedDrawings, selectionChanged } from '../board/selection.ts';
import { drawingHidden, itemLocked, parentOf, shownChanged } from '../board/shown.ts';
import { touched } from '../board/touched.ts';

/** However flat a drawing is, its corners must be told apart. In world units. */
const least = 12;

/**
 * The elements are made once and stay in the page; each announcement only asks for a frame in
 * which `draw` places, shows or hides them.
 */
export function installDrawingHandles(): void {
  const outline = make('div', { className: 'annotation-selection' });
  const turning = corners.map((corner) => handle('annotation-rotate rotation-handle', corner));
  const sizing = corners.map((corner) => handle('annotation-resize resize-handle', corner));
  for (const element of turning) element.title = 'Rotate; hold Shift to snap to 45 degrees';
  for (const element of sizing) element.title = 'Resize';
  const frame = make('div', { className: 'annotation-handles', hidden: true }, outline, ...turning, ...sizing);
  document.getElementById('world')!.append(frame);

  const work = (): void => withSceneIndex(scene, draw);
  // Without a single drawing to frame it stops after hiding, so the old place and ids stay on the
  // hidden elements until the next draw.
  const draw = (): void => {
    const drawing = only();
    update(frame, { hidden: !drawing });
    if (!drawing) return;
    const { x, y, w, h, rotation } = boxOnBoard(drawing, parentOf(drawing));
    // A flat box grows evenly on both sides: with h 4 the height becomes 12 and y moves by (4 -
    // 12) / 2 = -4, so the middle of the frame stays the middle of the drawing.
    const [width, height] = [Math.max(least, w), Math.max(least, h)];
    Object.assign(frame.style, {
      translate: `${x + (w - width) / 2}px ${y + (h - height) / 2}px`,
      width: `${width}px`,
      height: `${height}px`,
      rotate: `${rotation}deg`,
    });
    // The same eight handles serve whichever drawing is selected, so its id is written anew each
    // time. On a locked drawing, or without the right to edit, only the outline remains.
    for (const element of [...turning, ...sizing]) {
      element.dataset['annotation'] = drawing.id;
      element.hidden = itemLocked(drawing) || !canEdit();
    }
  };
  const soon = (): void => nextFrame(work);
  // `touched` is among them so that the frame keeps up during a gesture, before the change is
  // committed.
  hearAll([selectionChanged, shownChanged, accessChanged, boardLoaded, boardChanged, touched], soon);
}

/** Several objects have one frame together. */
function only(): Annotation | undefined {
  // A selected item beside the drawing also rules the frame out.
  if (selected.size || selectedAnnotations.size !== 1) return undefined;
  const [drawing] = selectedDrawings();
  return drawing && !drawingHidden(drawing) ? drawing : undefined;
}

/**
 * The corner is fixed here; the drawing's id is added only when the frame is drawn.
 */
function handle(className: string, corner: Corner): HTMLElement {
  const element = make('div', { className });
  element.dataset['corner'] = corner;
  return element;
}
