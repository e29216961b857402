// Moving the window, which has no system frame: by a plain part of the title bar with the left button, and
// from almost anywhere with the right one. The page tells only that the pointer moved; the core knows where it
// is on the screen, and moves the window.

import { hearFirst, isControl } from './drag.ts';

type WindowDrag = 'start' | 'move' | 'stop';

const root = document.documentElement;

/** Between the two presses of a double click, in milliseconds. */
const doubleClick = 400;
const isNear = (a: PointerEvent, b: PointerEvent): boolean =>
  Math.hypot(a.screenX - b.screenX, a.screenY - b.screenY) < threshold;

export function installTitlebarDrag(send: (word: WindowDrag) => void): void {
  let pointer: number | undefined;
  /** The last press on the bar. */
  let last: PointerEvent | undefined;

  const stop = (): void => {
    if (pointer === undefined) return;
    send('stop');
    release(pointer);
    pointer = undefined;
  };
  hearFirst('pointerdown', (event) => {
    const bar = event.target instanceof Element && event.target.closest('#titlebar');
    if (event.button !== 0 || !bar || isControl(event.target) || !isShown(bar)) return;
    event.preventDefault();
    const isSecond = last && event.timeStamp - last.timeStamp < doubleClick && isNear(last, event);
    last = isSecond ? undefined : event;
    if (isSecond) {
      document.getElementById('maximize')?.click();
      return;
    }
    pointer = event.pointerId;
    root.setPointerCapture(pointer);
    send('start');
  });
  hearFirst('pointermove', (event) => {
    if (event.pointerId !== pointer) return;
    if (event.buttons & 1) {
      if (last && !isNear(last, event)) last = undefined;
      send('move');
      event.preventDefault();
    } else stop();
  });
  hearFirst('pointerup', (event) => {
    if (event.pointerId === pointer && event.button === 0) stop();
  });
  hearFirst('pointercancel', stop);
  addEventListener('blur', stop);
}

/** A title bar that hides itself may still be there. */
function isShown(bar: Element): boolean {
  const { visibility, pointerEvents, opacity } = getComputedStyle(bar);
  return visibility !== 'hidden' && pointerEvents !== 'none' && opacity !== '0';
}

/** Pixels on the screen before a right press becomes a move, and no context menu opens any more. */
const threshold = 6;
/** Mice report up to 8000 times a second; the window needs no more than this, in milliseconds. */
const interval = 4;

export function installRightDrag(
  send: (word: WindowDrag) => void,
  { closeMenus = () => {}, ignore = () => false }: { closeMenus?(): void; ignore?(event: PointerEvent): boolean } = {},
): void {
  let drag: { pointer: number; x: number; y: number; moving: boolean; sent: number } | undefined;
  /** The menu that the system asks for when the button is released after a move must not open. */
  let menuless = false;

  const stop = (): void => {
    document.body.classList.remove('window-moving');
    if (!drag) return;
    send('stop');
    release(drag.pointer);
    drag = undefined;
    removeEventListener('pointerrawupdate', follow, true);
  };

  hearFirst('pointerdown', (event) => {
    if (event.button !== 2 || ignore(event)) return;
    menuless = false;
    const { target } = event;
    if (!(target instanceof HTMLElement) && !(target instanceof SVGElement)) return;
    if (target.closest('input, textarea, dialog') || (target instanceof HTMLElement && target.isContentEditable))
      return;
    drag = { pointer: event.pointerId, x: event.screenX, y: event.screenY, moving: false, sent: 0 };
    send('start');
    // Only meanwhile: hearing every report of the mouse would slow down the board.
    addEventListener('pointerrawupdate', follow, true);
  });

  const follow = (event: Event): void => {
    if (!drag || !(event instanceof PointerEvent)) return;
    if (!(event.buttons & 2)) {
      stop();
      return;
    }
    if (!drag.moving && Math.hypot(event.screenX - drag.x, event.screenY - drag.y) >= threshold) {
      drag.moving = true;
      menuless = true;
      closeMenus();
      document.body.classList.add('window-moving');
      capture(drag.pointer);
    }
    if (!drag.moving) return;
    swallow(event);
    if (event.timeStamp - drag.sent < interval) return;
    drag.sent = event.timeStamp;
    send('move');
  };
  hearFirst('pointermove', follow);

  hearFirst('contextmenu', (event) => {
    if (menuless || drag?.moving) swallow(event);
  });
  hearFirst('pointerup', (event) => {
    if (!drag || event.button !== 2) return;
    if (drag.moving) swallow(event);
    stop();
  });
  hearFirst('pointercancel', stop);
  addEventListener('blur', stop);
}

function swallow(event: Event): void {
  event.preventDefault();
  event.stopImmediatePropagation();
}

function capture(pointer: number): void {
  try {
    root.setPointerCapture(pointer);
  } catch {
    // The button was released meanwhile.
  }
}

function release(pointer: number): void {
  if (root.hasPointerCapture(pointer)) root.releasePointerCapture(pointer);
}
