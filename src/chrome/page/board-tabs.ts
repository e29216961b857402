// The tabs of the title bar: the boards opened lately beside the open one, and Board and Organize under them.

import type { Result } from '../../bridge/bridge.ts';
import { isolated } from '../../model/isolated.ts';
import { button } from '../../page/dialog.ts';
import { make } from '../../page/elements.ts';
import { call, pressedOnce } from '../../page/results.ts';

export type RecentBoard = { readonly id: string; readonly name: string };
export type RecentBoards = {
  list(): Promise<Result<RecentBoard[]>>;
  /** Saves the open board and opens this one in its place. */
  open(id: string): Promise<unknown>;
};

/** Answers how to read the list again, which whoever opens boards does after each. */
export function installRecentBoards({ list, open }: RecentBoards): () => Promise<void> {
  const tabs = document.getElementById('recent-board-tabs')!;
  const untitled = document.getElementById('new-board-tab')!;

  async function refresh(): Promise<void> {
    const boards = await call(list()).catch(() => undefined);
    // Better yesterday's tabs than none.
    if (boards) tabs.replaceChildren(...boards.map(tab), untitled);
  }
  function tab({ id, name }: RecentBoard): HTMLButtonElement {
    const press = async (tab: HTMLButtonElement): Promise<void> => {
      await pressedOnce(tab, () => open(id));
      await refresh();
    };
    return button([make('span', { dir: 'auto' }, name)], press, { title: `Open ${isolated(name)}` });
  }

  void refresh();
  return refresh;
}

let organized = false;

/** The tables' panel says whether it can be opened on this board, and whether it is open. */
export function showOrganize({ available, open }: { available: boolean; open: boolean }): void {
  const strip = document.getElementById('collection-tabs')!;
  const [board, organize] = strip.querySelectorAll('button');
  strip.hidden = !available && !open;
  organized ||= open;
  organize!.disabled = !available;
  organize!.textContent = organized ? 'Organize' : '+ Organize';
  organize!.ariaSelected = String(open);
  board!.ariaSelected = String(!open);
}

/** Another board: it has not been organized yet. */
export function clearCollectionChrome(): void {
  organized = false;
  showOrganize({ available: false, open: false });
}
