// The one gesture that may be under way, from the press to the release. A second finger ends the first
// gesture before its own begins; another board drops it without a change.

import { holdFrames } from '../../../chrome/page/drag.ts';
import type { Point } from '../../../model/scene.ts';
import { run } from '../../../page/results.ts';
import { busyWith } from '../board/busy.ts';
import { localPoint, worldPoint } from '../board/camera.ts';
import type { Edit } from '../board/edits.ts';
import { boardLeaves } from '../board/scene.ts';
import { tool } from '../board/tool.ts';
import { typing } from '../text/typing.ts';
import { nodes } from '../view/items.ts';
import { type Press, readPress } from './press.ts';

export type Pointer = { readonly event: PointerEvent; readonly at: Point; readonly screen: Point };

export type Gesture = {
  /** Its edit, which ends with it. */
  readonly edit?: Edit;
  /** Items and drawings being dragged; embedded frames take no pointer meanwhile. */
  dragged?(): Iterable<string>;
  /** Edits records, and redraws those alone. */
  move(to: Pointer): void;
  /** Without a point it was cancelled: nothing new is made, nested or dropped. */
  end?(at?: Pointer): void;
  /** Something else comes in between: keeps what has been made so far. Without this it is cancelled. */
  settle?(): void;
  /** The board is gone, or all is taken back: take marks off the page, change nothing. */
  drop?(): void;
};

/** A press answers a gesture, 'done' when it was dealt with, or nothing to let the next be asked. */
export type Start = (press: Press) => Gesture | 'done' | undefined;

export let interaction: Gesture | undefined;
let pointer = 0;

export function installGestures(viewport: HTMLElement, begin: Start): void {
  viewport.addEventListener(
    'pointerdown',
    run((event: PointerEvent) => {
      if (interaction) settleInteraction();
      const press = readPress(event);
      // Words that are marked elsewhere would be copied instead of what is pressed.
      if (press.on !== 'controls' && !typing) getSelection()?.empty();
      const started = begin(press);
      // Where the browser is kept from selecting and dragging by itself, it doesn't move the focus either.
      if (event.defaultPrevented && !typing) viewport.focus({ preventScroll: true });
      if (!started || started === 'done') return;
      interaction = started;
      captureBoardPointer(viewport, event.pointerId);
    }),
  );
  const mine = (event: PointerEvent): boolean => !!interaction && event.pointerId === pointer;
  viewport.addEventListener(
    'pointermove',
    run((event: PointerEvent) => {
      if (mine(event)) interaction!.move(where(event));
    }),
  );
  // On the window: a release may reach it though the capture has gone.
  addEventListener(
    'pointerup',
    run((event: PointerEvent) => mine(event) && finishInteraction(event)),
  );
  addEventListener(
    'pointercancel',
    run((event: PointerEvent) => mine(event) && finishInteraction()),
  );
  viewport.addEventListener('lostpointercapture', () => {
    makeWay(false);
    mark(new Set());
  });

  boardLeaves.hear(() => {
    const dropped = interaction;
    interaction = undefined;
    release(viewport);
    dropped?.drop?.();
  });
  busyWith.add(() => !!interaction);
}

/** Ends the gesture: with the release, or without one when it was cancelled. */
export const finishInteraction = (event?: PointerEvent): void =>
  finish((gesture) => gesture.end?.(event && where(event)));

/** For a command, a save or another finger in the middle of it. */
export const settleInteraction = (): void => finish((gesture) => (gesture.settle ? gesture.settle() : gesture.end?.()));

/** Whoever changes their mind: the board is as it was before the press. Answers whether a gesture was changing it. */
export function cancelInteraction(): boolean {
  if (!interaction?.edit) {
    finishInteraction();
    return false;
  }
  finish(({ edit, drop }) => {
    drop?.();
    edit!.cancel();
  });
  return true;
}

function finish(end: (gesture: Gesture) => void): void {
  const ending = interaction;
  if (!ending) return;
  // First, so that whatever the end brings about finds no gesture under way.
  interaction = undefined;
  try {
    end(ending);
  } finally {
    ending.edit?.commit();
    release(document.getElementById('viewport')!);
  }
}

const where = (event: PointerEvent): Pointer => ({ event, at: worldPoint(event), screen: localPoint(event) });

let letFrames = (): void => {};

/**
 * Embedded frames stop taking the pointer before the first move can cross into one, and the words on an empty board don't
 * cover what is begun there. Each is told by itself: after a class for all of them the browser would search the whole board.
 */
function makeWay(isDragging: boolean): void {
  letFrames();
  letFrames = isDragging ? holdFrames(document.getElementById('viewport')!) : () => {};
  document.getElementById('welcome')?.classList.toggle('gives-way', isDragging && tool !== 'select');
}

function captureBoardPointer(viewport: HTMLElement, id: number): void {
  pointer = id;
  makeWay(true);
  viewport.setPointerCapture(id);
  markDraggedAssets();
}

function release(viewport: HTMLElement): void {
  makeWay(false);
  viewport.classList.remove('panning');
  if (viewport.hasPointerCapture(pointer)) viewport.releasePointerCapture(pointer);
}

/** Marks the elements of what the gesture drags, and no others. */
export const markDraggedAssets = (): void => mark(new Set(interaction?.dragged?.()));

let marked: Element[] = [];

function mark(ids: ReadonlySet<string>): void {
  for (const element of marked) element.classList.remove('dragging-asset');
  marked = [...ids].flatMap((id) => {
    const element = nodes.get(id) ?? document.querySelector(`#annotations [data-annotation="${CSS.escape(id)}"]`);
    return element ? [element] : [];
  });
  for (const element of marked) element.classList.add('dragging-asset');
}
