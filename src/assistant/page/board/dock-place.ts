// Where the assistant stands: at the bottom right of the board, clear of whatever else is there.

import { observeChatClearance } from '../../../chat/page/panel/width.ts';
import { clamp } from '../../../model/clamp.ts';
import { findBesideBoard } from '../../../page/elements.ts';
import { nextFrame } from '../../../page/frames.ts';
import { bottomBars, clearBars } from '../../../page/toast.ts';

/** What is around it, in pixels of the window. */
export type Around = {
  width: number;
  height: number;
  table: boolean;
  /** Where what is shown of the table ends, and how much of it the horizontal scroll bar takes with all below. */
  records?: { bottom: number; scrollbar: number };
  /** At the left: the tools, or the list of tables. */
  side?: { left: number; right: number; bottom: number };
  /** How wide the chat, the board beside a table or another panel is at the right. */
  taken: number;
  /** Bars in the middle of the lower edge. */
  bars?: readonly { top: number; right: number }[];
};
export type Place = { left: number; right: number; bottom: number; isConstrained: boolean };

export function dockPlace({ width, height, table, records, side, taken, bars = [] }: Around): Place {
  const isNarrow = width <= 600;
  let left = 24;
  let right = isNarrow ? 12 : 24;
  if (side && side.right > side.left && side.left < width / 2 && (table || side.bottom > height - 80))
    left = Math.max(left, side.right + 12);
  if (taken) right = Math.max(right, taken + 12);
  right = clamp(right, 12, width - 68);
  if (width - left - right < 180) left = 12;
  let bottom = records ? Math.max(20, height - records.bottom + records.scrollbar + 20) : isNarrow ? 16 : 20;
  for (const bar of bars)
    if (width - right - bar.right - 12 >= 180) left = Math.max(left, bar.right + 12);
    else bottom = Math.max(bottom, height - bar.top + 12);
  return { left, right, bottom, isConstrained: width - left - right < 360 };
}

/** Answers the way to stop. */
export function keepClear(dock: HTMLElement): () => void {
  const [ends, root] = [new AbortController(), document.documentElement];
  const { signal } = ends;
  let [chat, board] = [0, 0];
  let watched: (Element | null | undefined)[] = [];
  let place: Place | undefined;

  const work = {
    measure() {
      if (signal.aborted) return;
      const table = document.body.classList.contains('project-table-open');
      const side = table ? findBesideBoard('.project-sidebar') : document.getElementById('toolbox');
      const view = table ? findBesideBoard('.project-view') : null;
      const grid = view?.querySelector<HTMLElement>('.project-grid-wrap, .project-kanban');
      if (view) changes.observe(view, { childList: true });
      // A record opens beside its table, one of another board in a panel of its own.
      const tables = table ? findBesideBoard('.project-table-panel') : null;
      if (tables) changes.observe(tables, { childList: true });
      const panels = tables
        ? [...tables.children].filter((each) => each.matches('.record-panel'))
        : [document.getElementById('layers-panel')];
      const panel = panels.find((each) => each?.checkVisibility()) ?? panels[0];
      const reach = panel?.getBoundingClientRect();
      const reachesDown = !!reach?.width && reach.bottom > innerHeight - 80;
      watch([dock, side, view, grid, ...panels]);
      // A table without records is short, and has its start below it.
      const start = view?.parentElement?.querySelector('.project-view + .project-empty:not([hidden])');
      const { bottom = 0 } = (start ?? view)?.getBoundingClientRect() ?? {};
      const scrolls = !start && grid && grid.scrollWidth > grid.clientWidth;
      const scrollbar = scrolls ? bottom - grid.getBoundingClientRect().top - grid.clientTop - grid.clientHeight : 0;
      place = dockPlace({
        ...{
          width: innerWidth,
          height: innerHeight,
          table,
          taken: Math.max(chat + board, reachesDown ? innerWidth - reach.left : 0),
        },
        ...(side && { side: side.getBoundingClientRect() }),
        bars: [...bottomBars].flatMap((bar) => {
          const box = dock.contains(bar()) ? undefined : bar()?.getBoundingClientRect();
          return box?.width ? [box] : [];
        }),
        ...(bottom && { records: { bottom, scrollbar } }),
      });
    },
    draw() {
      if (!place || signal.aborted) return;
      dock.style.setProperty('--assistant-safe-left', `${place.left}px`);
      dock.style.setProperty('--assistant-safe-right', `${place.right}px`);
      dock.style.setProperty('--assistant-table-bottom', `${place.bottom}px`);
      dock.classList.toggle('is-constrained', place.isConstrained);
      clearBars();
    },
  };
  const soon = (): void => nextFrame(work);
  const sizes = new ResizeObserver(soon);
  /** Each way to look at a table builds its parts anew. */
  const watch = (next: (Element | null | undefined)[]): void => {
    if (next.every((element, at) => element === watched[at])) return;
    watched = next;
    sizes.disconnect();
    for (const element of next) if (element) sizes.observe(element);
  };

  const changes = new MutationObserver(soon);
  changes.observe(document.body, { childList: true, attributeFilter: ['class'] });
  addEventListener('resize', soon, { signal });
  // A panel that slides in is measured on its way, too.
  addEventListener('animationend', ({ target }) => watched.includes(target as Element) && soon(), { signal });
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
