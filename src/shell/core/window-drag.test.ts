/*
 * Runs `setupWindowDrag` against a window made of plain variables, and checks the bounds that it
 * ends with. `dragged` keeps bounds, state, pointer and listeners in one closure; `at` places the
 * pointer before it sends an action, since the drag code asks the window for the pointer. Awaiting
 * `at` lets the queued steps end before `now` reads the bounds.
 */
import { expect, test } from 'vitest';
import type { Rect } from '../../model/scene.ts';
import type { HostWindow, WindowNews } from '../../platform/host.ts';
import { type DragAction, setupWindowDrag } from './window-drag.ts';

/** A window of 1000 × 600 at 100, 100, or maximised on a screen of 2000 × 1200, and its pointer. */
function dragged({ maximized = false } = {}) {
  let bounds: Rect = maximized ? { x: 0, y: 0, w: 2000, h: 1200 } : { x: 100, y: 100, w: 1000, h: 600 };
  let state: 'maximized' | 'normal' = maximized ? 'maximized' : 'normal';
  let pointer = { x: 0, y: 0 };
  const listeners = new Map<WindowNews, () => void>();
  const send = setupWindowDrag({
    // Stays true even after `blur`, so the last test depends on the listener and not on this
    // question.
    isFocused: () => true,
    pointer: () => pointer,
    bounds: async () => ({ ...bounds, state }),
    normalBounds: async () => ({ x: 100, y: 100, w: 1000, h: 600 }),
    restore: async () => void (state = 'normal'),
    setBounds: async (next: Rect) => void (bounds = next),
    on: (news: WindowNews, listener: () => void) => {
      listeners.set(news, listener);
      return () => {};
    },
  } as Partial<HostWindow> as HostWindow);
  return {
    now: () => Object.values(bounds),
    at: (action: DragAction, x: number, y: number) => {
      pointer = { x, y };
      return send(action);
    },
    resize(next: Partial<Rect>) {
      bounds = { ...bounds, ...next };
      listeners.get('resize')?.();
    },
    blur: () => listeners.get('blur')?.(),
  };
}

test('the window follows the pointer, but not at a click', async () => {
  const { at, now } = dragged();
  await at('start', 300, 110);
  // 4 across and 3 down make a way of 5, below the threshold of 6.
  await at('stop', 304, 113);
  expect(now()).toEqual([100, 100, 1000, 600]);
  await at('start', 300, 110);
  await at('move', 350, 90);
  // Counted from the start and not from the last move: 100 + 100 and 100 + 10 give 200, 110.
  await at('stop', 400, 120);
  expect(now()).toEqual([200, 110, 1000, 600]);
  await at('move', 900, 900);
  expect(now()).toEqual([200, 110, 1000, 600]);
});

test('a maximised window comes off the edge under the pointer', async () => {
  const { at, now } = dragged({ maximized: true });
  await at('start', 500, 100);
  // The pointer held the window at 500 / 2000, a quarter of its width: 510 - 250 = 260. Its height
  // above the pointer is cut to 24: 100 - 24 = 76.
  await at('move', 510, 100);
  expect(now()).toEqual([260, 76, 1000, 600]);
  await at('stop', 520, 130);
  expect(now()).toEqual([270, 106, 1000, 600]);
});

test('the size stays, whatever a screen with another scale suggests', async () => {
  const { at, now, resize } = dragged();
  await at('start', 300, 110);
  await at('move', 400, 110);
  // Not awaited, but its step is queued before that of the stop, and sets 1000 × 600 again.
  resize({ w: 1250, h: 750 });
  await at('stop', 410, 110);
  expect(now()).toEqual([210, 100, 1000, 600]);
  // Rounded by the system: the next move mends it. Resized by the user: that is the new size.
  resize({ w: 1002 });
  // 1002 is within 2 of the size kept, so 1000 is used again; 800 below is not, and becomes the
  // size to keep.
  await at('start', 300, 110);
  await at('stop', 310, 110);
  expect(now()).toEqual([220, 100, 1000, 600]);
  resize({ w: 800 });
  await at('start', 300, 110);
  await at('stop', 310, 110);
  expect(now()).toEqual([230, 100, 800, 600]);
});

test('a window that loses the focus is let go', async () => {
  const { at, now, blur } = dragged();
  await at('start', 300, 110);
  blur();
  await at('move', 400, 110);
  expect(now()).toEqual([100, 100, 1000, 600]);
});
