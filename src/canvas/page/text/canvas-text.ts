// Writing on the board itself: the editor stands where the text is shown, as large, and turned like it.

import { corners } from '../../../model/corners.ts';
import { drawnBox, drawnScale, placeOnBoard, textSize } from '../../../model/drawings.ts';
import { requireRoom } from '../../../model/room.ts';
import type { Annotation } from '../../../model/scene.ts';
import { within } from '../../../model/within.ts';
import { make } from '../../../page/elements.ts';
import { nextFrame } from '../../../page/frames.ts';
import { styleText } from '../../../text/page/paint.ts';
import { placeCaret, showCaret } from '../../../text/page/selection.ts';
import { leastText } from '../../placing.ts';
import { isOnText } from '../../strokes.ts';
import { textColor } from '../../text-style.ts';
import { canEdit } from '../board/access.ts';
import { camera, cameraMoved, worldPoint } from '../board/camera.ts';
import type { Edit } from '../board/edits.ts';
import { scene } from '../board/scene.ts';
import { setSelection } from '../board/selection.ts';
import { drawingHidden, itemLocked, parentOf } from '../board/shown.ts';
import { strengthNow } from '../view/timed-drawings.ts';
import { hideTextFormat, positionTextFormat, showTextFormat } from './text-format.ts';
import { type End, finishTyping, startTyping, typing } from './typing.ts';

type Pointer = { clientX: number; clientY: number };

/**
 * Opens the editor of a text, with the caret at the pointer. A new one joins the board when it ends with something
 * written.
 */
export function editCanvasText(record: Annotation, isNew = false, pointer?: Pointer): void {
  if (itemLocked(record) || !canEdit()) return;
  if (typing?.record === record) {
    typing.editor.focus({ preventScroll: true });
    return;
  }
  if (isNew) requireRoom(scene, { annotations: 1 });

  const element = make('div', { className: 'inline-text-editor', ariaLabel: 'Canvas text' });
  const restyle = (): void => {
    styleTextEditor(element, record);
    place(frame, record);
  };
  const frame = make('div', { className: 'text-frame' }, element, ...corners.map((corner) => handle(corner, record)));
  const reopen = (): void => {
    const isThere = scene.annotations.includes(record);
    if (isThere || (isNew && !record.text?.trim())) editCanvasText(record, !isThere);
  };
  startTyping(element, record, ended, { isNew, onEscape: 'cancelled', reopen, restyle });
  if (isNew && !record.textWidth) Object.assign(record, { textWidth: usualWidth, textHeight: 100 });
  restyle();
  document.getElementById('world')!.append(frame);
  const showDrawing = hideDrawing(record);
  const isClicked = isNew && record.textWidth === leastText.w;
  const stopSizing = keepSize(element, record, () => place(frame, record), isClicked);
  const drawHandles = (): void => frame.style.setProperty('--pixel', `${1 / camera().z}px`);
  const stopZooming = cameraMoved.hear(drawHandles);
  drawHandles();
  selectText(isNew ? undefined : record);
  element.focus({ preventScroll: true });
  element.scrollTop = display(record)?.scrollTop ?? 0;
  placeCaret(element, pointer);
  showCaret(element);
  showTextFormat(record);

  function ended(how: End, edit: Edit): void {
    const { scrollTop } = element;
    stopSizing();
    stopZooming();
    frame.remove();
    showDrawing();
    if (how === 'gone') return;
    const isThere = scene.annotations.includes(record);
    if (how === 'kept' && record.text?.trim()) {
      // Others may have removed it meanwhile: then it stays removed.
      if (!isNew && !isThere) return;
      if (isNew) scene.annotations.push(record);
      selectText(record);
      edit.commit();
      nextFrame(() => display(record)?.scrollTo(0, scrollTop));
      showTextFormat(record);
    } else {
      edit.cancel();
      if (isThere) showTextFormat(record);
      else hideTextFormat();
    }
  }
}

/** Where the text is shown while nobody writes in it. */
const display = ({ id }: Annotation): Element | null =>
  document.querySelector(`#world [data-annotation="${CSS.escape(id)}"] .canvas-text-display`);

/** Alone; a new text isn't there to be selected yet. */
function selectText(text?: Annotation): void {
  setSelection([], [], text ? [text.id] : [], text?.id);
}

/** Gives the editor the looks of the text as a whole; parts have their own. */
function styleTextEditor(editor: HTMLElement, record: Annotation): void {
  const scale = drawnScale(record, parentOf(record));
  styleText(editor, record, textSize(record, scale).fontSize);
  editor.style.setProperty('--text-scale', String(scale));
  editor.style.color = record.color ?? textColor;
}

function place(frame: HTMLElement, record: Annotation): void {
  const parent = parentOf(record);
  const { points, rotation } = parent
    ? placeOnBoard(record, parent)
    : { points: record.points, rotation: record.rotation ?? 0 };
  const { x, y } = drawnBox(record, points, drawnScale(record, parent));
  frame.style.translate = `${x}px ${y}px`;
  frame.style.rotate = `${rotation}deg`;
}

const usualWidth = 280;

/**
 * The editor grows with what is written, and the text's box with the editor. Where a click has put a text, nobody has drawn
 * how wide it is: up to the usual width it grows sideways, or words would be broken. Answers the way to stop.
 */
function keepSize(editor: HTMLElement, record: Annotation, resized: () => void, isClicked: boolean): () => void {
  const scale = drawnScale(record, parentOf(record));
  let { w, h } = textSize(record, scale);
  editor.style.width = isClicked ? 'max-content' : `${w}px`;
  if (isClicked) Object.assign(editor.style, { minWidth: `${w}px`, maxWidth: `${usualWidth * scale}px` });
  editor.style.minHeight = `${h}px`;
  // A box that was made smaller than its text stays so, and scrolls.
  if (editor.scrollHeight > h + 1) editor.style.height = `${h}px`;
  const observer = new ResizeObserver(([entry]) => {
    const { inlineSize, blockSize } = entry!.borderBoxSize[0]!;
    if (Math.abs(inlineSize - w) > 0.5 || Math.abs(blockSize - h) > 0.5) {
      [w, h] = [inlineSize, blockSize];
      // A hair less, and the last word would move to a line of its own.
      record.textWidth = within.textBox(isClicked ? Math.ceil(w / scale) : w / scale);
      record.textHeight = within.textBox(h / scale);
      resized();
    }
    positionTextFormat();
  });
  observer.observe(editor);
  return () => observer.disconnect();
}

/** Pressing one ends the typing; the press then goes on to the board, which resizes the text by that corner. */
function handle(corner: string, record: Annotation): HTMLElement {
  const element = make('div', { className: 'text-handle resize-handle', title: 'Resize text' });
  Object.assign(element.dataset, { annotation: record.id, corner });
  element.addEventListener('pointerdown', () => {
    finishTyping();
    if (scene.annotations.includes(record)) selectText(record);
  });
  return element;
}

const hidden = new CSSStyleSheet();

/** Hides a text while it is being edited, however often it is drawn meanwhile. Answers the way to show it again. */
function hideDrawing({ id }: Annotation): () => void {
  hidden.replaceSync(`#world [data-annotation="${CSS.escape(id)}"]:not(.text-handle) { visibility: hidden }`);
  document.adoptedStyleSheets = [...document.adoptedStyleSheets, hidden];
  return () => {
    document.adoptedStyleSheets = document.adoptedStyleSheets.filter((sheet) => sheet !== hidden);
  };
}

/** The topmost canvas text that is shown at the pointer or within ten pixels of it. */
export function nearbyText(pointer: Pointer): Annotation | undefined {
  const at = worldPoint(pointer);
  const room = 10 / camera().z;
  const isShown = (text: Annotation): boolean => !drawingHidden(text) && strengthNow(text, parentOf(text)) === 1;
  return scene.annotations.findLast(
    (text) => text.type === 'text' && isOnText(text, at, room, parentOf(text)) && isShown(text),
  );
}

/** For a double-click: edits the text that it meets, if there is one. */
export function editTextAt(event: MouseEvent): boolean {
  const text = nearbyText(event);
  if (!text) return false;
  event.preventDefault();
  editCanvasText(text, false, event);
  return true;
}
