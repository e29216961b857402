// Drawings on the file that shows: those of the others at their moment, and one's own while it is being made.

import { activeAt } from '../../../media/time.ts';
import { clamp } from '../../../model/clamp.ts';
import { strokePath } from '../../../model/outlines.ts';
import type { Point } from '../../../model/scene.ts';
import { announcement, hearAll } from '../../../page/announcement.ts';
import { byId, make } from '../../../page/elements.ts';
import { nextFrame } from '../../../page/frames.ts';
import { svgNode } from '../../../page/svg.ts';
import type { GuestThread } from '../../links/guests.ts';
import { type Line, lineBase, linesOf, strokeLimits } from '../../links/threads.ts';
import { frame, moved, pause } from './playback.ts';
import { chosen, fileShown, shown, threadsChanged, threadsOn } from './review.ts';
import { surface, surfaceChanged, video } from './stage.ts';

/** One's own, which hasn't been sent yet. */
export let lines: readonly Line[] = [];
/**
 * Tells of a change in the strokes and also of drawing being turned on or off, as both decide what
 * the sheet shows.
 */
export const linesChanged = announcement();

export let isDrawing = false;

const colors = { Red: '#e8562f', Yellow: '#f5c04e', Green: '#8fd6a8', Blue: '#6ec5f0', White: '#ffffff' };
let color = colors.Red;

const sheet = svgNode('svg', { class: 'ink', 'aria-hidden': 'true', preserveAspectRatio: 'none' });

export function setLines(next: readonly Line[]): void {
  // The list is replaced and never changed in place, so whoever kept the earlier one still has it
  // whole.
  lines = next;
  linesChanged.tell();
}

export function draw(isOn: boolean): void {
  isDrawing = isOn;
  document.body.classList.toggle('drawing', isOn);
  // The film has to stand still, or the strokes would be made over changing frames.
  if (isOn) pause();
  byId('pens').hidden = !isOn;
  linesChanged.tell();
}

/** On a video a drawing shows at its moment, on a picture with its comment; without one, all of them do. */
function isSeen({ id, time, end_time: end, isDrawing: isAlone }: GuestThread): boolean {
  // On a picture, drawings without a comment show at all times, the others if nothing is chosen or
  // their own comment is.
  if (!video) return isAlone || !chosen || chosen === id;
  // Without an end after its beginning, a drawing lasts one second: one at 3 shows from 3 to 4,
  // and with an end at 5 from 3 to 5.
  const length = end !== null && end > time ? end - time : 1;
  return activeAt({ videoStart: time, videoEnd: time + length }, frame());
}

/**
 * What the sheet holds now, as text, so that show can leave it alone while nothing has changed.
 */
let drawn = '';

function show(): void {
  if (!surface) {
    sheet.remove();
    return;
  }
  // The surface can be another element after a change of file; appending moves the one sheet
  // there.
  if (sheet.parentElement !== surface) surface.append(sheet);
  const { clientWidth: width, clientHeight: height } = surface;
  // The sheet is lineBase units wide at any size, and its height follows the surface: 800 by 450
  // pixels give 0.5625 of lineBase. So a line has the same thickness in both directions and scales
  // with the picture. A surface without width counts as square, which avoids dividing by zero.
  const high = width ? (lineBase * height) / width : lineBase;
  // While one's own is being made, the others' would only be in the way.
  const seen = isDrawing || lines.length ? lines : threadsOn(shown).filter(isSeen).flatMap(linesOf);
  const now = JSON.stringify([high, seen]);
  if (now === drawn && sheet.childElementCount === seen.length) return;
  drawn = now;
  sheet.setAttribute('viewBox', `0 0 ${lineBase} ${high}`);
  sheet.replaceChildren(...seen.map((line) => path(line, high)));
}

function path({ stroke, style: { color, width, opacity } }: Line, high: number): SVGPathElement {
  // Stored points are shares from 0 to 1, so they fit the surface at any size.
  const points = stroke.map(([x, y]): Point => ({ x: x * lineBase, y: y * high }));
  return svgNode('path', { d: strokePath(points), stroke: color, 'stroke-width': width, opacity });
}

/** So exactly that nobody sees the difference. */
const rounded = (share: number): number => Math.round(clamp(share, 0, 1) * 10_000) / 10_000;

/**
 * While points is set, a stroke is being made; each event adds to it and puts the whole stroke in
 * the list anew.
 */
function installPen(): void {
  let points: [number, number][] | undefined;
  const add = (event: PointerEvent): void => {
    const { left, top, width, height } = surface!.getBoundingClientRect();
    // A press has none.
    const moves = event.getCoalescedEvents?.() ?? [];
    // The browser may fold several moves into one event; taking them all keeps fast curves round.
    // Places beyond the edge are moved onto it by rounded.
    for (const { clientX, clientY } of moves.length ? moves : [event])
      points!.push([rounded((clientX - left) / width), rounded((clientY - top) / height)]);
    // A long stroke keeps its form with half of its points.
    if (points!.length > strokeLimits.points) points = points!.filter((_, at) => at % 2 === 0);
    const style = { color, width: byId<HTMLInputElement>('pen-width').valueAsNumber, opacity: 1 };
    // Puts the growing stroke after the count lines that were there at the press. With two of
    // them, the list stays at three however often the pointer moves. The points are copied because
    // the array goes on growing.
    setLines([...lines.slice(0, count), { stroke: [...points!], style }]);
  };
  let count = 0;
  const picture = byId('picture');
  picture.addEventListener('pointerdown', (event) => {
    const isOnBar = byId('pens').contains(event.target as Node);
    // The bar with the pens can lie within the picture, and a press on it must not leave a stroke.
    if (!isDrawing || !surface || isOnBar || event.button !== 0 || lines.length >= strokeLimits.strokes) return;
    event.preventDefault();
    // Moves and the release still arrive here when the pointer leaves the picture, so a stroke
    // can't stay open.
    picture.setPointerCapture(event.pointerId);
    // Has to be set before add, which cuts the list at this count.
    count = lines.length;
    points = [];
    add(event);
  });
  picture.addEventListener('pointermove', (event) => points && add(event));
  for (const end of ['pointerup', 'pointercancel']) picture.addEventListener(end, () => (points = undefined));
}

export function installInk(): void {
  hearAll([moved, threadsChanged, surfaceChanged, linesChanged, fileShown], () => nextFrame(show));
  new ResizeObserver(() => nextFrame(show)).observe(byId('picture'));
  byId('pen-colors').append(
    ...Object.entries(colors).map(([name, value]) => {
      const button = make('button', {
        type: 'button',
        title: name,
        ariaLabel: name,
        ariaPressed: String(value === color),
      });
      button.style.setProperty('--color', value);
      button.addEventListener('click', () => {
        color = value;
        for (const each of byId('pen-colors').children) each.ariaPressed = String(each === button);
      });
      return button;
    }),
  );
  // With no strokes left this is still an empty list, so the button needs no check.
  byId('pen-undo').addEventListener('click', () => setLines(lines.slice(0, -1)));
  byId('pen-done').addEventListener('click', () => draw(false));
  installPen();
}
