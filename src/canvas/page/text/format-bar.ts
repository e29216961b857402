// The bar that floats beside a note or a canvas text and styles it.

import { turnedBounds } from '../../../model/rotation.ts';
import { fonts, type Rect } from '../../../model/scene.ts';
import { hearAll, openList } from '../../../page/announcement.ts';
import { make } from '../../../page/elements.ts';
import { nextFrame } from '../../../page/frames.ts';
import { whileHeld } from '../../../page/held.ts';
import { type IconName, iconButton } from '../../../page/icons.ts';
import { run } from '../../../page/results.ts';
import { toast } from '../../../page/toast.ts';
import { restoreSelection } from '../../../text/page/selection.ts';
import { seenBounds } from '../../strokes.ts';
import {
  type BoardText,
  fontSize,
  isBoardText,
  isNote,
  noteColor,
  type TextRole,
  textColor,
  textRoles,
} from '../../text-style.ts';
import { camera, cameraMoved, viewport } from '../board/camera.ts';
import { boardChanged } from '../board/edits.ts';
import { boardLoaded, scene } from '../board/scene.ts';
import { groupSelection, selected, selectedAnnotations, selectionChanged } from '../board/selection.ts';
import { parentOf } from '../board/shown.ts';
import { touched } from '../board/touched.ts';
import { pickColor } from '../view/pick-color.ts';
import { asShown, chooseRole, editorOf, format, mayFormat, settleFormat, tryFormat } from './format.ts';
import { editTextLink } from './link-dialog.ts';
import { returnKeys } from './return-keys.ts';
import { boardTextStyles, roleName } from './text-styles.ts';
import { companions, finishTyping, typing, typingEnded } from './typing.ts';

/** A button that another feature has in the bar: mentions, emoji. `insertText` in format.ts writes for it. */
export type BarTool = {
  /**
   * An '@' stays as the plain text of the button; other names are drawn by `iconButton`.
   */
  icon: IconName | '@';
  label: string;
  /** Whether it is there now; always, if it doesn't say. */
  fits?(): boolean;
  /** Only among all tools, not among the basic ones. */
  extra?: boolean;
  /**
   * Gets the text that the bar belongs to at the moment of the click, and isn't called when that
   * text can no longer be found.
   */
  press(text: BoardText, button: HTMLElement): unknown;
};
export const barTools = openList<BarTool>();

/**
 * An id and not the record, so that `target` looks the text up afresh each time. Hiding the bar
 * doesn't clear it.
 */
let targetId: string | undefined;
/**
 * True once the bar has been dragged: it then stays put while the board moves, until it is shown
 * for another text.
 */
let placedByHand = false;

const barElement = (): HTMLElement => document.getElementById('text-format')!;
const control = <E extends HTMLElement>(selector: string): E => barElement().querySelector<E>(selector)!;

/**
 * The text being typed comes first, because a new canvas text isn't in the scene until its typing
 * ends. Undefined once the text has been removed.
 */
function target(): BoardText | undefined {
  if (typing?.record.id === targetId) return typing?.record;
  const isTarget = ({ id }: BoardText): boolean => id === targetId;
  return scene.annotations.find(isTarget) ?? scene.items.find(isTarget);
}

/** Shows the bar for a note or a canvas text; any other record hides it. */
export function showTextFormat(record: BoardText): void {
  const bar = barElement();
  bar.hidden = !isBoardText(record);
  if (bar.hidden) return;
  addTools();
  // Showing the bar again for the same text, as happens when typing ends, leaves it where it was
  // dragged.
  if (record.id !== targetId) placedByHand = false;
  targetId = record.id;
  fill(record);
  // At once: where it last was, it might catch the second press of a double-click.
  if (placedByHand) return;
  measure();
  draw();
}

const toolButtons = new Map<BarTool, HTMLElement>();

/** Other features may come with theirs after the bar was first seen. */
function addTools(): void {
  // Each new button goes directly before "More", so the tools stand in the order of `barTools`.
  const more = control('[data-command=more]');
  for (const tool of barTools) {
    // A button is made once for each tool and kept; later showings only decide anew whether it is
    // hidden, since `fits` may answer differently.
    let button = toolButtons.get(tool);
    if (!button) {
      button = toolButton(tool);
      toolButtons.set(tool, button);
      more.before(button);
    }
    button.hidden = !(tool.fits?.() ?? true);
  }
}

function toolButton({ icon, label, extra, press }: BarTool): HTMLElement {
  const button = make('button', { type: 'button', className: 'icon-button', title: label, ariaLabel: label }, '@');
  if (icon !== '@') iconButton(button, icon, label);
  button.classList.toggle('extra', !!extra);
  // The text is looked up at the click, because one button serves every text that the bar is shown
  // for.
  button.onclick = run(() => {
    const text = target();
    return text && press(text, button);
  });
  return button;
}

export function hideTextFormat(): void {
  barElement().hidden = true;
}

function fill(target: BoardText): void {
  fillToggles(target);
  // While someone types, the fields show the text's own values. Otherwise a style that all its
  // parts share wins over the text's own: if every part has size 30 in a text of size 20, the
  // field says 30.
  const text = editorOf(target) ? target : asShown(target);
  control<HTMLSelectElement>('[data-style=textRole]').value = text.textRole ?? 'body';
  control<HTMLSelectElement>('[data-style=fontFamily]').value = text.fontFamily ?? 'Segoe UI';
  const size = control<HTMLInputElement>('[data-style=fontSize]');
  // Not while a size is being typed there.
  if (document.activeElement !== size) size.valueAsNumber = Math.round(fontSize(text));
  for (const button of barElement().querySelectorAll<HTMLElement>('[data-align]'))
    button.ariaPressed = String(button.dataset['align'] === (text.textAlign ?? 'left'));
  const color = control<HTMLInputElement>('[type=color]');
  color.title = color.ariaLabel = isNote(text) ? 'Note colour' : 'Text colour';
  color.value = isNote(text) ? (text.noteColor ?? noteColor) : (text.color ?? textColor);
}

const toggles = ['bold', 'italic', 'underline', 'strike'] as const;

/**
 * While typing, the toggles tell about the selection in the editor, otherwise about the whole
 * text. Only a plain true counts as pressed, so a style without one common value shows as off.
 */
function fillToggles(text: BoardText): void {
  const editor = editorOf(text);
  const shown = asShown(text);
  for (const key of toggles)
    control(`[data-toggle=${key}]`).ariaPressed = String((editor ? editor._styleValue(key) : shown[key]) === true);
}

/**
 * The keys are the values of `data-command` on the bar's buttons; `press` calls the entry without
 * checking that there is one.
 */
const commands: Readonly<Record<string, (text: BoardText) => void>> = {
  styles: boardTextStyles,
  bullets: (text) => list(text, false),
  numbers: (text) => list(text, true),
  link: editTextLink,
  // The bar changes its size here, so its place has to be worked out again.
  more() {
    const all = barElement().classList.toggle('all');
    control('[data-command=more]').textContent = all ? 'Less' : 'More';
    positionTextFormat();
  },
  // Hiding comes last: a canvas text that is kept shows the bar again when its typing ends.
  finish() {
    finishTyping();
    hideTextFormat();
  },
};

/**
 * Lists are made only in an open editor. Without one, or if the editor reports that it did
 * nothing, the toast tells why; a text that may not be formatted gets no message.
 */
function list(text: BoardText, numbered: boolean): void {
  if (mayFormat(text) && !editorOf(text)?._list(numbered)) toast('Select the lines to format first.');
}

/**
 * `ariaPressed` holds the state of a toggle, and a press asks for the opposite: 'true' gives
 * false. The `fill` at the end then shows what has really come of it, even if the format was
 * refused.
 */
function press(button: HTMLElement): void {
  const text = target();
  const { toggle, align, command } = button.dataset;
  if (!text) return;
  if (command) commands[command]!(text);
  if (toggle) format(text, toggle as (typeof toggles)[number], button.ariaPressed !== 'true');
  if (align) format(text, 'textAlign', align);
  if (toggle || align) fill(text);
}

function choose(field: HTMLInputElement | HTMLSelectElement): void {
  const text = target();
  if (!text) return;
  if (field.dataset['style'] === 'textRole') chooseRole(text, field.value as TextRole);
  else format(text, 'fontFamily', field.value);
  // A role also sets size and bold, so the other controls have to be filled again too.
  fill(text);
}

function tryValue(field: HTMLInputElement): void {
  const text = target();
  // A number field that is empty or out of its range for a moment, as while a size is being typed,
  // changes nothing.
  if (!text || !field.validity.valid || !field.value) return;
  if (field.type === 'color') tryFormat(text, isNote(text) ? 'noteColor' : 'color', field.value);
  else tryFormat(text, 'fontSize', field.valueAsNumber);
}

/**
 * Asks again whether the bar is hidden, as it may have been closed between the request and the
 * frame. Measuring is kept apart from drawing, so that layout is read before styles are written.
 */
const placing = {
  measure: () => !barElement().hidden && measure(),
  draw: () => !barElement().hidden && draw(),
};
/**
 * Handed from `measure` to `draw`, in window pixels. Undefined means that the text is gone, and
 * `draw` then hides the bar.
 */
let place: { x: number; y: number } | undefined;

/** Keeps the bar beside its text, unless the user has put it somewhere. */
export function positionTextFormat(): void {
  if (!barElement().hidden && !placedByHand) nextFrame(placing);
}

function measure(): void {
  const box = shownText();
  const { width, height } = barElement().getBoundingClientRect();
  const top = viewport.y + viewport.top;
  // Above the text if there is room, otherwise below it, each with a gap of 8. With `top` 60 and a
  // bar 40 high, a text at 200 gets the bar at 152; one at 100 and 50 high is nearer than 112, so
  // the bar goes to 158.
  place = box && {
    x: besideTools(box.x, width),
    y: clamp(box.y >= top + height + 12 ? box.y - height - 8 : box.y + box.h + 8, innerHeight - height, top),
  };
}

/** Where a bar of this width begins that would like to begin at `x`: in the window, and clear of the tools. */
export function besideTools(x: number, width: number): number {
  const rail = document.getElementById('toolbox')?.getBoundingClientRect();
  // The left limit wins if both can't be kept. In a window 1000 wide, a bar of 400 that would
  // begin at 700 begins at 590; without a visible toolbox it never begins left of 66.
  return Math.max((rail?.width ? rail.right : 58) + 8, Math.min(x, innerWidth - width - 10));
}

function draw(): void {
  if (place) moveTo(place.x, place.y);
  else hideTextFormat();
}

/**
 * Keeps 8 pixels free at both ends; if the space is too small for that, the start wins. With an
 * end of 700, 720 becomes 692.
 */
const clamp = (at: number, end: number, start = 0): number => Math.max(start + 8, Math.min(at, end - 8));

function moveTo(x: number, y: number): void {
  const { style } = barElement();
  style.left = `${x}px`;
  style.top = `${y}px`;
}

/** How far the frame and handles of a canvas text stand out, in screen pixels. */
const frame = 10;

/** Where the text is seen in the window, if it is still there. */
function shownText(): Rect | undefined {
  const text = target();
  if (!text) return undefined;
  const out = isNote(text) ? 0 : frame;
  const { x, y, w, h } = isNote(text) ? turnedBounds(text, text.rotation) : seenBounds(text, parentOf(text));
  // The frame is added after the zoom, since it has the same size on the screen at any zoom. At
  // zoom 2 and without offsets, a canvas text at y 50 and 20 high is seen from 90, with a height
  // of 60.
  const at = camera();
  return {
    x: viewport.x + at.x + x * at.z,
    y: viewport.y + at.y + y * at.z - out,
    w: w * at.z,
    h: h * at.z + 2 * out,
  };
}

function dragByHand(grip: HTMLElement): void {
  whileHeld(grip, (from) => {
    const box = barElement().getBoundingClientRect();
    // Where in the bar the grip was taken; keeping this distance stops the bar from jumping to the
    // pointer.
    const [dx, dy] = [from.clientX - box.x, from.clientY - box.y];
    return {
      move(to) {
        // Set by the first move and not by the press, so a mere click on the grip leaves the bar
        // following its text.
        placedByHand = true;
        moveTo(clamp(to.clientX - dx, innerWidth - box.width), clamp(to.clientY - dy, innerHeight - box.height));
      },
    };
  });
}

/** The keys go to the text again, or to the board. */
function leaveBar(): void {
  if (!typing) {
    document.getElementById('viewport')!.focus({ preventScroll: true });
    return;
  }
  const { editor } = typing;
  // Read before the focus moves, which could change the selection, and put back afterwards.
  const { selectionStart, selectionEnd } = editor;
  editor.focus({ preventScroll: true });
  restoreSelection(editor, selectionStart, selectionEnd);
}

export function installFormatBar(): void {
  const bar = barElement();
  companions.add('#text-format');
  companions.add('.color-picker');
  control('[data-style=textRole]').append(...textRoles.map((role) => make('option', { value: role }, roleName(role))));
  control('[data-style=fontFamily]').append(...fonts.map((font) => make('option', {}, font)));
  dragByHand(control('.grip'));

  // The text keeps the focus and its selection, unless a field is used.
  bar.addEventListener('mousedown', (event) => {
    // Number fields and lists need the focus to work; buttons and the colour field do without it.
    if (!(event.target as Element).closest('input:not([type=color]), select')) event.preventDefault();
  });
  // After a colour was chosen one goes on writing.
  bar.addEventListener('focusin', ({ relatedTarget }) => {
    if (typing && relatedTarget instanceof Element && relatedTarget.closest('.color-picker')) leaveBar();
  });
  returnKeys(bar, leaveBar);
  bar.addEventListener(
    'click',
    run((event: Event) => {
      if (event.target instanceof HTMLInputElement && event.target.type === 'color') {
        event.preventDefault();
        pickColor(event.target);
      }
      // Buttons of `barTools` carry none of these attributes and answer by their own `onclick`.
      const button = (event.target as Element).closest<HTMLElement>(
        'button[data-toggle], [data-align], [data-command]',
      );
      if (button) press(button);
    }),
  );
  bar.addEventListener(
    'input',
    run((event: Event) => event.target instanceof HTMLInputElement && tryValue(event.target)),
  );
  // A list takes effect here; for an input, the value was already tried on 'input', and this ends
  // its undo step without waiting for the pause.
  bar.addEventListener(
    'change',
    run(({ target }: Event) => (target instanceof HTMLSelectElement ? choose(target) : settleFormat())),
  );

  document.addEventListener('rich-selection', () => {
    if (typing && typing.record.id === targetId) fillToggles(typing.record);
  });
  hearAll([selectionChanged, typingEnded], () => {
    const [chosen, ...others] = [...selected, ...selectedAnnotations, ...groupSelection];
    // Beside several objects it would seem to be for all of them.
    if (typing?.record.id !== targetId && (chosen !== targetId || others.length)) hideTextFormat();
  });
  boardLoaded.hear(hideTextFormat);
  // Undo or someone else's change may alter the styles, so the controls are filled again. If the
  // text was removed, placing the bar hides it.
  boardChanged.hear(() => {
    const text = barElement().hidden ? undefined : target();
    if (text) fill(text);
    positionTextFormat();
  });
  hearAll([cameraMoved, touched], positionTextFormat);
  addEventListener('resize', positionTextFormat);
}
