// The pointer over the board tells what the tool in hand does. For the pen and the highlighter a circle takes its place:
// what they would draw there, in its true size.

import type { Point } from '../../../model/scene.ts';
import { findBesideBoard, update } from '../../../page/elements.ts';
import { nextFrame } from '../../../page/frames.ts';
import { canEdit } from '../board/access.ts';
import { spaceDown, type Tool, tool, toolChanged } from '../board/tool.ts';
import { brushWidth } from '../gestures/draw.ts';
import { editable, isUi } from '../view/targets.ts';
import { viewportElement } from '../view/world.ts';

const cursors: Readonly<Partial<Record<Tool, string>>> = { pen: 'none', highlighter: 'none', text: 'text' };

/** Where the pointer is in the window, while it is there. */
let pointer: Point | undefined;
/** What lies there, if a press would use the tool on it. */
let target: HTMLElement | SVGElement | undefined;
/** What has the tool's cursor. Given to the whole board it would go to all that lies there, and stop a full one. */
let pointed: HTMLElement | SVGElement | undefined;

const measure = (): void => {
  target = pointer && toolTarget(pointer);
};
const work = { measure, draw };

const scheduleBrushCursor = (): void => nextFrame(work);

export function installToolCursor(): void {
  const follow = ({ clientX: x, clientY: y }: PointerEvent): void => {
    pointer = { x, y };
    scheduleBrushCursor();
  };
  for (const type of ['pointermove', 'pointerdown', 'pointerup'] as const) addEventListener(type, follow, true);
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
  if (pointed && pointed !== target) pointed.style.cursor = '';
  pointed = target;
  const cursor = target && tool !== 'select' ? (cursors[tool] ?? 'crosshair') : '';
  if (target && target.style.cursor !== cursor) target.style.cursor = cursor;

  const shows = cursor === 'none';
  const outline = document.getElementById('brush-cursor')!;
  const { classList } = document.body;
  update(outline, { hidden: !shows });
  if (classList.contains('brush-cursor-active') !== shows) classList.toggle('brush-cursor-active', shows);
  if (!shows || !pointer) return;
  const size = `${brushWidth()}px`;
  Object.assign(outline.style, { transform: `translate(${pointer.x}px, ${pointer.y}px)`, width: size, height: size });
}

function toolTarget({ x, y }: Point): HTMLElement | SVGElement | undefined {
  if (tool === 'select' || spaceDown || !canEdit()) return undefined;
  if (viewportElement().classList.contains('panning') || findBesideBoard('dialog:modal')) return undefined;
  const found = document.elementFromPoint(x, y) as HTMLElement | SVGElement | null;
  return found && viewportElement().contains(found) && !isUi(found) && !editable(found) ? found : undefined;
}
