// How the user left the films and PDFs of boards that others keep: where a film stands, which page shows. Nobody else gets
// any of it, so it stays with this page. A board of this computer has it in its file.

import type { Item } from '../../../model/scene.ts';
import { keep, keptFields } from '../../../page/storage.ts';
import { beforeComparing } from '../board/edits.ts';
import { boardLeaves, scene } from '../board/scene.ts';
import { beforeSaving } from './settle.ts';

type View = Pick<Item, 'page' | 'playback'>;
type Views = Record<string, Record<string, View>>;

const key = 'own-views';
/** Boards; those that were seen last. */
const most = 40;

/** The board that shows, if others keep it. */
let shownBoard: string | undefined;

export function installOwnViews(): void {
  const remember = (): void => {
    if (shownBoard) rememberView(shownBoard);
  };
  boardLeaves.hear(remember);
  beforeSaving.add(remember);
  addEventListener('pagehide', remember);
}

/** Keeps how the board on this page looks, under the id that it will have when it is opened again. */
export function rememberView(board: string): void {
  for (const write of beforeComparing) write();
  const views = keptFields(key) as Views;
  delete views[board];
  const seen = scene.items.flatMap(({ id, page, playback }): [string, View][] =>
    (page ?? 1) > 1 || playback?.time || playback?.muted === false || playback?.loop
      ? [[id, { ...(page && { page }), ...(playback && { playback }) }]]
      : [],
  );
  if (seen.length) views[board] = Object.fromEntries(seen);
  keep(key, JSON.stringify(Object.fromEntries(Object.entries(views).slice(-most))));
}

/** The items of such a board as the user left them; those of any other board as they are. */
export function withView(board: string | undefined, items: Item[]): Item[] {
  shownBoard = board;
  const views = board ? (keptFields(key) as Views)[board] : undefined;
  return views ? items.map((item) => ({ ...item, ...views[item.id] })) : items;
}
