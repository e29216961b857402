// Stacking levels of items on the page. Rewriting the levels of thousands of elements takes longer than a
// press may, so items keep theirs as long as the order allows: a raised item takes a free level above, and
// when an undo puts it back it finds its old one free.

import { rising } from '../model/moves.ts';

/** Items lie on levels 1 to 8999; drawings, folded groups and handles above them. */
export const topLevel = 8999;

/** The present level of an item, if it has one. */
type Levels = Pick<ReadonlyMap<string, number>, 'get'>;

/**
 * Levels that rise with `order`, changing as few of the present ones as possible. Answers only the ids whose
 * level is new.
 */
export function relevel(order: readonly string[], levels: Levels): Map<string, number> {
  const keep = rising(order.map((id) => levels.get(id) ?? 0));
  const changed = new Map<string, number>();
  let below = 0;
  for (let i = 0; i < order.length; ) {
    if (keep[i]) {
      below = levels.get(order[i]!)!;
      i++;
      continue;
    }
    let end = i;
    while (end < order.length && !keep[end]) end++;
    const above = end < order.length ? levels.get(order[end]!)! : topLevel + 1;
    const count = end - i;
    if (above - below <= count) return spread(order, levels);
    // At the top take the next free ones, or the room above would be halved with every raise.
    const step = end < order.length ? (above - below) / (count + 1) : 1;
    for (let n = 1; i < end; i++, n++) changed.set(order[i]!, Math.floor(below + step * n));
    below = Math.floor(below + step * count);
  }
  return changed;
}

/** All anew, with equal room between them and some left at the top. */
export function spread(order: readonly string[], levels: Levels): Map<string, number> {
  const step = Math.max(1, Math.floor((topLevel * 0.6) / Math.max(1, order.length)));
  const changed = new Map<string, number>();
  for (const [i, id] of order.entries()) if (levels.get(id) !== (i + 1) * step) changed.set(id, (i + 1) * step);
  return changed;
}
