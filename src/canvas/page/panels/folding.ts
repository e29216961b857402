// Which layers and groups are folded in the palette, as long as the page lives. Nothing of it is on the board.

import { announcement } from '../../../page/announcement.ts';

/** Ids of layers and of groups. */
export let folded: ReadonlySet<string> = new Set();
export const foldingChanged = announcement();

export function setFolded(id: string, isFolded: boolean): void {
  if (folded.has(id) === isFolded) return;
  const others = new Set(folded);
  if (isFolded) others.add(id);
  else others.delete(id);
  folded = others;
  foldingChanged.tell();
}
