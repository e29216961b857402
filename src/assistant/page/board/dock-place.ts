// Where the assistant stands: at the bottom right of the board, clear of whatever else is there.

import { observeChatClearance } from '../../../chat/page/panel/width.ts';
import { clamp } from '../../../model/clamp.ts';
import { findBesideBoard } from '../../../page/elements.ts';
import { nextFrame } from '../../../page/frames.ts';

/** What is around it, in pixels of the window. */
export type Around = {
  width: number;
  height: number;
  /** A table is open, with its grid. */
  table: boolean;
  grid?: { bottom: number; scrollbar: number };
  /** At the left: the tools, or the list of tables. */
  side?: { left: number; right: number; bottom: number };
  /** At the right: the chat, and the board beside a table. */
  taken: number;
};
export type Place = { left: number; right: number; bottom: number; isConstrained: boolean };

export function dockPlace({ width, height, table, grid, side, taken }: Around): Place {
  let left = 24;
  let right = width <= 600 ? 12 : 24;
  if (side && side.right > side.left && side.left < width / 2 && (table || side.bottom > height - 80))
    left = Math.max(left, side.right + 12);
  if (taken) right = Math.max(right, taken + 12);
  right = clamp(right, 12, width - 68);
  if (width - left - right < 180) left = 12;
  const bottom = grid ? Math.max(20, height - grid.bottom + grid.scrollbar + 20) : 20;
  return { left, right, bottom, isConstrained: width - left - right < 360 };
}

/** Answers the way to stop. */
export function keepClear(dock: HTMLElement): () => void {
  const [ends, root] = [new AbortController(), document.documentElement];
  const { signal } = ends;
  let [chat, board] = [0, 0];
  let watched: (Element | null)[] = [];
  let place: Place | undefined;

  const work = {
    measure() {
      if (signal.aborted) return;
      const table = document.body.classList.contains('project-table-open');
      const side = table ? findBesideBoard('.project-sidebar') : document.getElementById('toolbox');
      const grid = table ? findBesideBoard<HTMLElement>('.project-grid-wrap') : null;
      watch([dock, side, grid]);
      place = dockPlace({
        ...{ width: innerWidth, height: innerHeight, table, taken: chat + board },
        ...(side && { side: side.getBoundingClientRect() }),
        ...(grid && {
          grid: { bottom: grid.getBoundingClientRect().bottom, scrollbar: grid.offsetHeight - grid.clientHeight },
        }),
      });
    },
    draw() {
      if (!place || signal.aborted) return;
      dock.style.setProperty('--assistant-safe-left', `${place.left}px`);
      dock.style.setProperty('--assistant-safe-right', `${place.right}px`);
      dock.style.setProperty('--assistant-table-bottom', `${place.bottom}px`);
      dock.classList.toggle('is-constrained', place.isConstrained);
    },
  };
  const soon = (): void => nextFrame(work);
  const sizes = new ResizeObserver(soon);
  /** The panel of tables builds its parts anew. */
  const watch = (next: (Element | null)[]): void => {
    if (next.every((element, at) => element === watched[at])) return;
    watched = next;
    sizes.disconnect();
    for (const element of next) if (element) sizes.observe(element);
  };

  const changes = new MutationObserver(soon);
  changes.observe(document.body, { childList: true, attributeFilter: ['class'] });
  addEventListener('resize', soon, { signal });
  const resized = (event: Event): void => {
    board = (event as CustomEvent<{ width: number }>).detail.width;
    soon();
  };
  root.addEventListener('table-board-width', resized, { signal });
  const endChat = observeChatClearance((width) => {
    chat = width;
    soon();
  });
  soon();
  return () => {
    ends.abort();
    sizes.disconnect();
    changes.disconnect();
    endChat();
  };
}
