// A list that may be very long: only the rows in view, and a few beside them, are in the page.

import { put } from './children.ts';
import { nextFrame } from './frames.ts';

export type Row = {
  /** While a row of that key is in view, its element stays: with the focus, and with a half-typed name. */
  readonly key: string;
  /** In pixels; 32 when it doesn't say. */
  readonly height?: number;
  make(): HTMLElement;
  /** Writes what differs. */
  draw?(element: HTMLElement): void;
};

const usual = 32;

type Options = {
  /** How much is there above and below what is in view, so that the focus always finds a next row. In pixels. */
  readonly beyond?: number;
  /** The arrow keys go from row to row, and a row that goes leaves the focus to the one in its place. */
  readonly hasKeys?: boolean;
};

/** Answers the way to show other rows. */
export function rowList(
  list: HTMLElement,
  { beyond = 6 * usual, hasKeys = true }: Options = {},
): (rows: readonly Row[]) => void {
  let rows: readonly Row[] = [];
  /** Where each row begins, and at the end where the last one ends. */
  let tops: readonly number[] = [0];
  let scrolled = 0;
  const elements = new Map<string, HTMLElement>();
  const room = document.createElement('div');
  room.className = 'row-room';
  list.append(room);

  /** The rows in view; those drawn already are drawn again only if they may have changed. */
  const fill = (isChanged: boolean): void => {
    const first = Math.max(
      0,
      tops.findLastIndex((top) => top <= scrolled - beyond),
    );
    // The list is never higher than the window.
    const after = tops.findIndex((top) => top >= scrolled + innerHeight + beyond);
    const shown = new Map<string, number>();
    for (let at = first; at < (after < 0 ? rows.length : Math.min(after, rows.length)); at++)
      shown.set(rows[at]!.key, at);
    /** Where the row stood that has gone with the focus. */
    let left: string | undefined;
    for (const [key, element] of elements) {
      if (shown.has(key)) continue;
      const at = isInHand(element) ? rows.findIndex((row) => row.key === key) : -1;
      if (at >= 0) shown.set(key, at);
      else {
        if (element.contains(document.activeElement)) left = element.style.translate;
        elements.delete(key);
        element.remove();
      }
    }
    let before: Element | null = null;
    for (const [key, at] of [...shown].sort((a, b) => a[1] - b[1])) {
      const row = rows[at]!;
      const known = elements.get(key);
      const element = known ?? row.make();
      elements.set(key, element);
      element.style.translate = `0 ${tops[at]}px`;
      if (!known || isChanged) row.draw?.(element);
      const next: Element | null = before ? before.nextElementSibling : room.firstElementChild;
      if (next !== element) put(room, element, next);
      before = element;
    }
    const all = [...room.children] as HTMLElement[];
    if (left !== undefined && hasKeys) enter(all.find(({ style }) => style.translate === left) ?? all.at(-1));
  };

  const scroll = (): void => fill(false);
  list.addEventListener(
    'scroll',
    () => {
      scrolled = list.scrollTop;
      nextFrame(scroll);
    },
    { passive: true },
  );
  if (hasKeys) list.addEventListener('keydown', walk);

  return (next) => {
    rows = next;
    const ends = [0];
    for (const { height = usual } of rows) ends.push(ends.at(-1)! + height);
    tops = ends;
    room.style.height = `${ends.at(-1)}px`;
    fill(true);
  };
}

/** Such a row stays though it was scrolled away: the focus, or the end of the drag, would be lost with it. */
const isInHand = (element: HTMLElement): boolean => element.matches(':focus-within, .dragging, :has(.invalid)');

/** The arrow keys go from row to row. */
function walk(event: KeyboardEvent): void {
  const { target, key } = event;
  if (!(target instanceof HTMLElement) || target instanceof HTMLInputElement) return;
  const row = target.closest('.row-room > *');
  const next = key === 'ArrowDown' ? row?.nextElementSibling : key === 'ArrowUp' ? row?.previousElementSibling : null;
  if (!next) return;
  event.preventDefault();
  enter(next);
}

const enter = (row: Element | undefined): void =>
  (row?.querySelector<HTMLElement>('.row-name') ?? row?.querySelector<HTMLElement>('button:enabled'))?.focus();
