// Tools whose result takes the place of a rectangle drawn first: notes, checklists, canvas texts and widgets.

import type { Annotation, Point, Rect } from '../../../model/scene.ts';
import { openList } from '../../../page/announcement.ts';
import { checklistRect, drawnRect, leastText, leastWidget, noteRect } from '../../placing.ts';
import { requireEdit } from '../board/access.ts';
import { camera } from '../board/camera.ts';
import { prefs } from '../board/preferences.ts';
import { scene } from '../board/scene.ts';
import { itemLocked } from '../board/shown.ts';
import { setTool, tool } from '../board/tool.ts';
import { createChecklist, createNote } from '../kinds/new-note.ts';
import { editCanvasText, nearbyText } from '../text/canvas-text.ts';
import { hideOutline, showOutline } from '../view/outline.ts';
import { createAnnotation, pointFor } from './draw.ts';
import type { Start } from './gesture.ts';

/** `make` gets both ends of the drag. */
const outlined =
  (make: (from: Point, to: Point) => void, noteColor?: () => string): Start =>
  (press) => {
    requireEdit();
    return {
      move: ({ screen }) => showOutline(drawnRect(press.screen, screen), noteColor?.()),
      end(to) {
        hideOutline();
        if (to) make(press.at, to.at);
      },
      drop: hideOutline,
    };
  };

const noteColor = (): string => prefs.noteColor;

export const drawNote = outlined((from, to) => {
  setTool('select');
  createNote('', noteRect(from, to, camera().z, prefs));
}, noteColor);

export const drawChecklist = outlined((from, to) => {
  setTool('select');
  createChecklist(checklistRect(from, to, camera().z, prefs));
}, noteColor);

/** With most tools a press on a canvas text means to write in it. */
export const writeInText: Start = ({ on, id, event }) => {
  if (on !== 'drawing' || tool === 'select' || tool === 'eraser' || event.shiftKey) return undefined;
  return write(
    scene.annotations.find((drawing) => drawing.id === id && drawing.type === 'text'),
    event,
  );
};

/** So does one close to a text with the text tool. */
export const drawText: Start = (press) => write(nearbyText(press.event), press.event) ?? newText(press);

function write(text: Annotation | undefined, pointer: PointerEvent): 'done' | undefined {
  if (!text || itemLocked(text)) return undefined;
  // The browser would take the focus to what lay there before the editor.
  pointer.preventDefault();
  editCanvasText(text, false, pointer);
  return 'done';
}

const fontSize = 18;

const newText = outlined((from, to) => {
  const { x, y, w, h } = drawnRect(from, to, leastText);
  const text = createAnnotation('text', { x, y });
  // A text begins at its first baseline.
  text.points = [pointFor(text)({ x, y: y + fontSize })];
  editCanvasText(Object.assign(text, { fontSize, textWidth: w, textHeight: h }), true);
});

/** Whoever makes widgets adds the way to put one in a rectangle. */
export const widgetMakers = openList<(rect: Rect) => void>();

export const drawWidget = outlined((from, to) => {
  for (const make of widgetMakers) make(drawnRect(from, to, leastWidget));
});
