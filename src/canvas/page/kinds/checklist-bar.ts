// The small bar that sets a checklist's font, size and colours. There is at most one.

import { type Font, fonts, type Item } from '../../../model/scene.ts';
import { hearAll } from '../../../page/announcement.ts';
import { make } from '../../../page/elements.ts';
import { nextFrame } from '../../../page/frames.ts';
import { run } from '../../../page/results.ts';
import { checklistInk, fontSize, noteColor } from '../../text-style.ts';
import { cameraMoved, viewport } from '../board/camera.ts';
import { boardChanged, edit } from '../board/edits.ts';
import { boardLeaves, scene } from '../board/scene.ts';
import { touched } from '../board/touched.ts';
import { besideTools } from '../text/format-bar.ts';
import { returnKeys } from '../text/return-keys.ts';
import { isCompanion } from '../text/typing.ts';

type Open = { item: Item; element: HTMLElement; bar: HTMLElement; fill(): void };
let open: Open | undefined;

/**
 * Does nothing harmful when no bar is open. The listener has to be removed with the same function
 * and the same capture flag it was added with, or it would stay on the window.
 */
export function closeChecklistFormat(): void {
  open?.bar.remove();
  open = undefined;
  removeEventListener('pointerdown', leave, true);
}

/**
 * Presses inside the bar or its checklist keep the bar, as do those on whatever `isCompanion`
 * accepts; any other press closes it.
 */
function leave({ target }: Event): void {
  const stays = target instanceof Element && (open?.bar.contains(target) || open?.element.contains(target));
  if (!stays && !isCompanion(target)) closeChecklistFormat();
}

/**
 * Asking again for the item whose bar is still in the page changes nothing, so moving from row to
 * row keeps the same bar. For another item the old bar goes first.
 */
export function checklistFormat(item: Item, element: HTMLElement): void {
  if (open?.item === item && open.bar.isConnected) return;
  closeChecklistFormat();

  const set = (change: Partial<Item>): void => edit(() => Object.assign(item, change));
  const font = make('select', {}, ...fonts.map((name) => make('option', {}, name)));
  font.onchange = run(() => set({ fontFamily: font.value as Font }));
  const size = make('input', { type: 'number', min: '8', max: '96', step: 'any' });
  // An empty size, or one outside 8 to 96, is not stored. Fractions pass, since the step is `any`.
  size.onchange = run(() => size.value && size.validity.valid && set({ fontSize: size.valueAsNumber }));
  const ink = make('input', { type: 'color' });
  ink.onchange = run(() => set({ color: ink.value }));
  const card = make('input', { type: 'color' });
  card.onchange = run(() => set({ noteColor: card.value }));

  const fill = (): void => {
    font.value = item.fontFamily ?? 'Segoe UI';
    size.valueAsNumber = fontSize(item);
    ink.value = checklistInk(item);
    card.value = item.noteColor ?? noteColor;
  };
  fill();

  const bar = make('div', { className: 'checklist-format vq-bar', role: 'toolbar', ariaLabel: 'Checklist formatting' });
  const fields = { 'Font family': font, 'Text size': size, 'Text color': ink, 'Note color': card };
  for (const [label, field] of Object.entries(fields)) bar.append(labelled(label, field));
  /** Where one was writing. */
  let row: HTMLTextAreaElement | undefined;
  const writeOn = (): void => row?.focus({ preventScroll: true });
  returnKeys(bar, writeOn);
  // `relatedTarget` is what just lost the focus. Coming from a row of this checklist, that row is
  // remembered; coming back from the colour picker, the focus goes on to the remembered row.
  bar.addEventListener('focusin', ({ relatedTarget: from }) => {
    if (from instanceof HTMLTextAreaElement && element.contains(from)) row = from;
    else if (from instanceof Element && from.closest('.color-picker')) writeOn();
  });
  bar.addEventListener('mousedown', (event) => {
    // Pressing a colour's label would otherwise take the focus out of the row.
    if ((event.target as Element).closest('label')) event.preventDefault();
  });
  document.body.append(bar);
  // Must be set before placing, since both steps read `open`.
  open = { item, element, bar, fill };
  addEventListener('pointerdown', leave, true);
  placing.measure();
  placing.draw();
}

/** Colours stand beside their name; font and size speak for themselves. */
function labelled(label: string, field: HTMLInputElement | HTMLSelectElement): HTMLElement {
  field.title = field.ariaLabel = label;
  return field.type === 'color' ? make('label', {}, make('span', {}, label.split(' ')[0]!), field) : field;
}

let at = { x: 0, y: 0 };
const placing = {
  measure(): void {
    if (!open) return;
    const box = open.element.getBoundingClientRect();
    const { width, height } = open.bar.getBoundingClientRect();
    // The bar stands 12 pixels above the checklist, but at least 8 below the viewport's top edge:
    // a box at 300 with a bar 40 high gives 248.
    at = {
      x: besideTools(box.left, width),
      y: Math.max(viewport.y + viewport.top + 8, box.top - height - 12),
    };
  },
  draw(): void {
    if (open) Object.assign(open.bar.style, { left: `${at.x}px`, top: `${at.y}px` });
  },
};

hearAll([cameraMoved, touched], () => {
  if (open) nextFrame(placing);
});
boardChanged.hear(() => {
  if (!open) return;
  // Compares by identity: an equal item in a new object counts as gone and closes the bar.
  if (scene.items.includes(open.item)) {
    open.fill();
    nextFrame(placing);
  } else closeChecklistFormat();
});
boardLeaves.hear(closeChecklistFormat);
