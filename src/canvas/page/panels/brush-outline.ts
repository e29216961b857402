// A circle in place of the pointer: what the pen or the highlighter would draw there, in its true size.

import type { Point } from '../../../model/scene.ts';
import { findBesideBoard } from '../../../page/elements.ts';
import { nextFrame } from '../../../page/frames.ts';
import { canEdit } from '../board/access.ts';
import { spaceDown, tool, toolChanged } from '../board/tool.ts';
import { brushWidth } from '../gestures/draw.ts';
import { editable, isUi } from '../view/targets.ts';
import { viewportElement } from '../view/world.ts';

/** Where the pointer is in the window, while it is there. */
let pointer: Point | undefined;
/**
 * The last answer of measure. Finding it reads the layout, so it is kept here for draw, which then
 * only writes.
 */
let shows = false;

const measure = (): void => {
  shows = !!pointer && isForBrush(pointer);
};
/**
 * One object for all calls, so nextFrame is handed the same work however many events ask for it.
 */
const work = { measure, draw };

const scheduleBrushCursor = (): void => nextFrame(work);

export function installBrushOutline(): void {
  const follow = ({ clientX: x, clientY: y }: PointerEvent): void => {
    pointer = { x, y };
    scheduleBrushCursor();
  };
  // Captured at the window, so an element that stops the event on its way down or up doesn't keep
  // it from here.
  for (const type of ['pointermove', 'pointerdown', 'pointerup'] as const) addEventListener(type, follow, true);
  // These tell no position, but they can change what lies under a resting pointer, or whether
  // Space is held.
  for (const type of ['keydown', 'keyup', 'input', 'wheel'])
    addEventListener(type, scheduleBrushCursor, { capture: true, passive: true });
  new MutationObserver(scheduleBrushCursor).observe(document.body, { attributeFilter: ['class', 'data-tool'] });
  const forget = (): void => {
    pointer = undefined;
    updateBrushCursor();
  };
  addEventListener('blur', forget);
  document.documentElement.addEventListener('pointerleave', forget);
  toolChanged.hear(updateBrushCursor);
}

function updateBrushCursor(): void {
  measure();
  draw();
}

function draw(): void {
  const outline = document.getElementById('brush-cursor')!;
  const { classList } = document.body;
  outline.hidden = !shows;
  // The observer above hears this change as well. The pass that follows finds the class as it
  // should be and writes nothing, so it comes to rest.
  if (classList.contains('brush-cursor-active') !== shows) classList.toggle('brush-cursor-active', shows);
  if (!shows || !pointer) return;
  const size = `${brushWidth()}px`;
  Object.assign(outline.style, { transform: `translate(${pointer.x}px, ${pointer.y}px)`, width: size, height: size });
}

/**
 * The tests that need no layout come first, and elementFromPoint is asked last. It gives null
 * outside the window; contains(null) is false, so isUi and editable never get null.
 */
function isForBrush({ x, y }: Point): boolean {
  if ((tool !== 'pen' && tool !== 'highlighter') || spaceDown || !canEdit()) return false;
  if (document.body.classList.contains('panning') || findBesideBoard('dialog:modal')) return false;
  const target = document.elementFromPoint(x, y);
  return viewportElement().contains(target) && !isUi(target) && !editable(target);
}
