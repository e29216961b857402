// The drawings on the item in review: their list in the panel, how long each shows, and how strongly near its time.

import { edit } from '../../canvas/page/board/edits.ts';
import { scene } from '../../canvas/page/board/scene.ts';
import { drawingTimes } from '../../canvas/page/gestures/draw.ts';
import { renderAnnotations } from '../../canvas/page/view/drawings.ts';
import { strength } from '../../canvas/page/view/timed-drawings.ts';
import { drawingEnd, drawingOpacity, drawingStretch } from '../../media/time.ts';
import type { Annotation, Item } from '../../model/scene.ts';
import { button, openDialog, signButton } from '../../page/dialog.ts';
import { byId, make, update } from '../../page/elements.ts';
import { run } from '../../page/results.ts';
import { isEditable, jumpReview, reviewRendered } from './feed.ts';
import { destination, duration, frame, pause, reviewVideo } from './player.ts';
import { type Review, review } from './session.ts';
import { fps, newDrawingSeconds, onionSkins, reviewLabel, settingsChanged } from './settings.ts';

/**
 * `filter` gives a new array, so sorting leaves the order of the scene alone. Drawings without a
 * time count as starting at 0, and equal starts keep their order.
 */
export const drawingsOn = ({ id }: Item): Annotation[] =>
  scene.annotations.filter(({ parent }) => parent === id).sort((a, b) => (a.videoStart ?? 0) - (b.videoStart ?? 0));

export function installReviewDrawings(): void {
  drawingTimes.add(() => {
    // Stops first, so that the video doesn't run on under the drawing while its time is worked
    // out.
    pause();
    // A step that is still on its way has come before the line is drawn.
    return drawingStretch({ ...frame(), begin: destination() }, duration(), newDrawingSeconds(), fps());
  });
  strength.add((drawing, video) => {
    // Leaves drawings on anything but the item in review without an answer from here.
    if (video !== review?.item) return undefined;
    // While there is no player yet, the video counts as paused.
    const paused = reviewVideo()?.paused ?? true;
    return drawingOpacity(drawing, frame(), { ...onionSkins(), fps: fps(), paused });
  });
  settingsChanged.hear(() => renderAnnotations());
  reviewRendered.hear(drawList);
}

function drawList({ item, isImage }: Review): void {
  const drawings = drawingsOn(item);
  const section = byId('review-drawings');
  section.hidden = !drawings.length;
  update(section.querySelector<HTMLElement>('summary .figure')!, { textContent: String(drawings.length) });
  section.querySelector('ol')!.replaceChildren(
    ...drawings.map((drawing) => {
      const start = drawing.videoStart ?? 0;
      // Passes no id, so the chosen comment stays chosen. `true` asks for the first frame of a
      // drawing.
      const jump = (): void => jumpReview(start, undefined, true);
      const name = button(`${reviewLabel(start)} · ${drawing.type}`, jump, { className: 'vq-menu-label bare' });
      const row = make('li', { className: 'list-row' }, name);
      // Whoever may not edit still gets the row that jumps, without the buttons that change
      // something.
      if (!isEditable()) return row;
      // Only a drawing with a start of its own on a video has a duration to set.
      if (!isImage && drawing.videoStart !== undefined)
        row.append(button('Duration', () => askDuration(drawing), { className: 'small bare' }));
      row.append(signButton('close', 'Remove drawing', () => removeDrawing(drawing), { className: 'small' }));
      return row;
    }),
  );
}

const removeDrawing = (drawing: Annotation): void =>
  edit(() => {
    scene.annotations = scene.annotations.filter((other) => other !== drawing);
  });

function askDuration(drawing: Annotation): void {
  const start = drawing.videoStart ?? 0;
  // Read once, so that the frames shown and the seconds stored go by the same rate even if the
  // setting changes while the dialog is open.
  const rate = fps();
  const frames = make('input', { type: 'number', min: '1', max: '14400', step: '1', required: true });
  // A drawing from 2 s to 3.5 s at 24 frames a second gives 36. Rounding takes away what the
  // division into seconds left over, and 1 is the least the field accepts.
  frames.valueAsNumber = Math.max(1, Math.round((drawingEnd(drawing) - start) * rate));
  // Of type `button`, so it doesn't submit the form, and the edit below happens on Apply alone.
  const cancel = make('button', { type: 'button', value: 'cancel' }, 'Cancel');
  const form = make(
    'form',
    { method: 'dialog' },
    make('label', {}, make('span', {}, 'Duration in frames'), frames),
    make('footer', {}, cancel, make('button', { className: 'primary' }, 'Apply')),
  );
  // The browser submits only a valid form: an empty field, 0 or half a frame doesn't get here. 36
  // frames at 24 a second put the end 1.5 s after the start.
  form.addEventListener(
    'submit',
    run(() => edit(() => (drawing.videoEnd = start + frames.valueAsNumber / rate))),
  );
  openDialog('Duration', form);
  frames.select();
}
