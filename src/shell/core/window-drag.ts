// The canvas window has no frame of the system's to move it by. Its page reports a drag, and the core keeps the
// window under the pointer.

import { clamp } from '../../model/clamp.ts';
import type { Rect, Size } from '../../model/scene.ts';
import type { HostWindow } from '../../platform/host.ts';

export type DragAction = 'start' | 'move' | 'stop';
type Point = { x: number; y: number };

type Drag = {
  /** Pointer and bounds when it began, or came off the edge of the screen. */
  from: Point;
  bounds: Rect;
  maximized: boolean;
  moved: boolean;
  placed?: Point;
  ends: NodeJS.Timeout;
};

/** A shorter way is a click. */
const threshold = 6;
/** A drag whose end got lost ends by itself. */
const longest = 30_000;
/** How far below the top of the window the pointer holds one that was maximised. */
const grip = 24;
/** Where a point of the page is 1.25 of the screen, a window may be read as so much larger than it was made. */
const rounding = 2;

/** Answers what takes the page's reports. */
export function setupWindowDrag(window: HostWindow): (action: DragAction) => Promise<void> {
  let drag: Drag | undefined;
  // Moves keep this size, so that rounding on screens with odd scales doesn't add up from one drag to the next.
  let anchor: Size | undefined;
  // Bounds are read and set in turn; of moves that come meanwhile, only the last matters.
  let turn: Promise<void> = Promise.resolve();
  let waiting: Point | undefined;

  const end = () => {
    clearTimeout(drag?.ends);
    drag = undefined;
  };
  for (const news of ['blur', 'closed'] as const) window.on(news, end);
  window.on('resize', () => inTurn(keepSize));

  function inTurn(step: () => Promise<void>): Promise<void> {
    // A window that closes during the drag ends it.
    turn = turn.then(step).catch(end);
    return turn;
  }

  async function start(from: Point): Promise<void> {
    end();
    const { state, ...bounds } = await window.bounds();
    const maximized = state === 'maximized';
    if (!maximized && !(anchor && isAlike(bounds, anchor))) anchor = { w: bounds.w, h: bounds.h };
    drag = {
      from,
      bounds: maximized ? bounds : { ...bounds, ...anchor },
      maximized,
      moved: false,
      ends: setTimeout(end, longest).unref(),
    };
  }

  async function move(): Promise<void> {
    const pointer = waiting;
    waiting = undefined;
    if (!drag || !pointer || !window.isFocused()) return;
    const { from, bounds } = drag;
    if (!drag.moved && Math.hypot(pointer.x - from.x, pointer.y - from.y) < threshold) return;
    drag.moved = true;
    if (drag.maximized) return takeOff(drag, pointer);
    const next = moved(bounds, from, pointer);
    if (next.x === drag.placed?.x && next.y === drag.placed.y) return;
    drag.placed = next;
    await window.setBounds(next);
  }

  /** A maximised window comes off the edge of the screen under the pointer, at the same part of its width. */
  async function takeOff(drag: Drag, pointer: Point): Promise<void> {
    const normal = await window.normalBounds();
    const { w, h } = anchor && isAlike(normal, anchor) ? anchor : normal;
    await window.restore();
    drag.bounds = takenOff(drag.bounds, { w, h }, drag.from, pointer);
    drag.from = pointer;
    drag.maximized = false;
    anchor = { w, h };
    await window.setBounds(drag.bounds);
  }

  /** A system may suggest another size on a screen with another scale. */
  async function keepSize(): Promise<void> {
    if (!drag?.moved || drag.maximized) return;
    const { x, y, ...size } = await window.bounds();
    const { bounds } = drag;
    if (!isAlike(size, bounds)) await window.setBounds({ ...bounds, x, y });
  }

  return async (action) => {
    const pointer = window.pointer();
    if (action === 'start') return inTurn(() => start(pointer));
    if (action !== 'move' && action !== 'stop') return;
    waiting = pointer;
    await inTurn(move);
    if (action === 'stop') end();
  };
}

const isAlike = (a: Size, b: Size): boolean => Math.max(Math.abs(a.w - b.w), Math.abs(a.h - b.h)) <= rounding;

const moved = ({ x, y, w, h }: Rect, from: Point, to: Point): Rect => ({
  x: Math.round(x + to.x - from.x),
  y: Math.round(y + to.y - from.y),
  w,
  h,
});

function takenOff(maximized: Rect, { w, h }: Size, from: Point, pointer: Point): Rect {
  const ratio = clamp((from.x - maximized.x) / maximized.w, 0, 1);
  const below = Math.min(grip, Math.max(0, from.y - maximized.y));
  return { x: Math.round(pointer.x - w * ratio), y: pointer.y - below, w, h };
}
