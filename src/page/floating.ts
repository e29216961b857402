// What floats beside something: menus, pick lists, popovers. It stands within the window, and the browser closes it with
// Escape or a press beside it, the newest first. The focus then goes back to what it stood beside.

import { isKeyboardFree } from './keyboard.ts';

/** An element, or a point of the window. */
export type Beside = Element | { readonly x: number; readonly y: number };

export type Placing = {
  /** Between it and what it stands beside; in pixels. */
  readonly gap?: number;
  /** Level with the right edge of what it stands beside, not with the left. */
  readonly alignEnd?: boolean;
};

const edge = 8;

/** Below what it stands beside, above it where that has more room, and always within the window. */
export function placeBeside(element: HTMLElement, beside: Beside, { gap = 6, alignEnd = false }: Placing = {}): void {
  const isPoint = !(beside instanceof Element);
  // It stays where it was, once that has gone: a record that was chosen away, for instance.
  if (!isPoint && !beside.isConnected) return;
  const at = isPoint ? new DOMRect(beside.x, beside.y, 0, 0) : beside.getBoundingClientRect();
  const { offsetWidth: width, offsetHeight: height } = element;
  const below = isPoint ? at.y : at.bottom + gap;
  const above = at.top - gap - height;
  const isAbove = !isPoint && below + height > innerHeight - edge && above >= edge;
  putWithin(element, alignEnd ? at.right - width : at.left, isAbove ? above : below);
}

/** At a place in the window, or as near to it as the window allows. */
export function putWithin(element: HTMLElement, left: number, top: number): void {
  const { offsetWidth: width, offsetHeight: height, style } = element;
  style.left = `${within(left, innerWidth - width)}px`;
  style.top = `${within(top, innerHeight - height)}px`;
}

const within = (wanted: number, room: number): number => Math.max(edge, Math.min(wanted, room - edge));

type Floating = Placing & {
  /** Called once, however it closed. The element has left the page by then. */
  readonly closed?: () => void;
};

/** Shows a new element beside what opened it. Answers the way to close it. */
export function openFloating(element: HTMLElement, beside: Beside, { closed, ...placing }: Floating = {}): () => void {
  const before = document.activeElement;
  element.popover = 'auto';
  const { style } = element;
  [style.inset, style.margin, style.position] = ['auto', '0', 'fixed'];
  // Within what is open already, or that would close, and nothing outside a dialog can be used.
  const parent = beside instanceof Element && beside.closest('dialog[open], [popover]');
  (parent || document.querySelector('dialog[open]') || document.body).append(element);
  const place = (): void => placeBeside(element, beside, placing);
  const sizes = new ResizeObserver(place);
  let isOpen = true;
  const left = (): void => {
    if (!isOpen) return;
    isOpen = false;
    sizes.disconnect();
    removeEventListener('resize', place);
    element.remove();
    for (const back of [beside, before])
      if (back instanceof HTMLElement && isKeyboardFree()) back.focus({ preventScroll: true });
    closed?.();
  };
  const close = (): void => {
    if (element.matches(':popover-open')) element.hidePopover();
    left();
  };
  element.addEventListener('toggle', (event) => {
    if (event.target === element && !element.matches(':popover-open')) left();
  });
  // The browser would only empty a search field first, and what is typed next would still go into what has closed.
  element.addEventListener('keydown', (event) => {
    if (event.key !== 'Escape' || event.isComposing || event.defaultPrevented) return;
    event.preventDefault();
    event.stopPropagation();
    close();
  });
  element.showPopover();
  place();
  sizes.observe(element);
  addEventListener('resize', place);
  return close;
}
