// A drag within the grid, of records or of a field: a line shows where it would land, words beside the pointer say so.
// It hangs on the document, so it lasts whatever is drawn anew below it.

import { findBesideBoard, make } from '../../../page/elements.ts';

export type Point = { readonly x: number; readonly y: number };

export type Target = {
  readonly caption: string;
  /** Where the line lies, in the window. */
  readonly line?: { readonly left: number; readonly top: number; readonly width: number; readonly height: number };
};

type Moving<T extends Target> = {
  /** What lies under the pointer; asked again whenever the grid has scrolled. */
  find(point: Point): T;
  drop(target: T): void;
  /** However it ended. */
  ended?(): void;
  /** An element that scrolls while the pointer is near its upper or lower edge, or what scrolls and answers if it did. */
  readonly scrolls: HTMLElement | ((point: Point) => boolean);
};

/** In pixels: a smaller movement is a click; so near to an edge the grid scrolls, by so much a frame. */
const least = 5;
const edge = 30;
const scrollStep = 10;

let current: { cancel(): void; refresh(): void } | undefined;

export const cancelMove = (): void => current?.cancel();
/** The grid was drawn anew. */
export const refreshMove = (): void => current?.refresh();

export function startMove<T extends Target>(event: PointerEvent, { find, drop, ended, scrolls }: Moving<T>): void {
  current?.cancel();
  const start = { x: event.clientX, y: event.clientY };
  let point: Point = start;
  let target: T | undefined;
  let frame = 0;
  const line = make('div', { className: 'table-row-insertion' });
  const caption = make('div', { className: 'table-row-drag-caption on-picture one-line', role: 'status' });
  const stop = new AbortController();
  const { signal } = stop;

  const show = (): void => {
    target = find(point);
    caption.textContent = target.caption;
    caption.style.left = `${Math.min(point.x + 14, innerWidth - 230)}px`;
    caption.style.top = `${Math.max(8, point.y - 40)}px`;
    line.hidden = !target.line;
    for (const [side, value] of Object.entries(target.line ?? {})) line.style.setProperty(side, `${value}px`);
  };
  const scroll = (): void => {
    frame = requestAnimationFrame(scroll);
    if (typeof scrolls === 'function' ? scrolls(point) : scrollList(scrolls, point)) show();
  };
  const end = (): void => {
    stop.abort();
    cancelAnimationFrame(frame);
    line.remove();
    caption.remove();
    document.body.classList.remove('table-row-dragging');
    current = undefined;
    ended?.();
  };
  current = { cancel: end, refresh: () => frame && show() };

  document.addEventListener(
    'pointermove',
    (event) => {
      point = { x: event.clientX, y: event.clientY };
      if (!frame) {
        if (Math.hypot(point.x - start.x, point.y - start.y) < least) return;
        // A dialog lies above everything else.
        (findBesideBoard('dialog[open]') ?? document.body).append(line, caption);
        document.body.classList.add('table-row-dragging');
        frame = requestAnimationFrame(scroll);
      }
      event.preventDefault();
      show();
    },
    { signal },
  );
  document.addEventListener(
    'pointerup',
    () => {
      const isActive = !!frame;
      const last = target;
      end();
      if (!isActive) return;
      ignoreClick();
      if (last) drop(last);
    },
    { signal },
  );
  document.addEventListener('pointercancel', end, { signal });
  addEventListener('blur', end, { signal });
  addEventListener(
    'keydown',
    (event) => {
      if (event.key !== 'Escape') return;
      event.preventDefault();
      event.stopImmediatePropagation();
      end();
    },
    { signal, capture: true },
  );
}

function scrollList(list: HTMLElement, { x, y }: Point): boolean {
  const { left, right, top, bottom } = list.getBoundingClientRect();
  if (x < left || x > right) return false;
  const by = y < top + edge ? -scrollStep : y > bottom - edge ? scrollStep : 0;
  list.scrollTop += by;
  return by !== 0;
}

/** The end of a drag is no click on what lies there. */
function ignoreClick(): void {
  const ignore = (event: Event): void => {
    event.preventDefault();
    event.stopImmediatePropagation();
  };
  addEventListener('click', ignore, { capture: true, once: true });
  setTimeout(() => removeEventListener('click', ignore, { capture: true }));
}
