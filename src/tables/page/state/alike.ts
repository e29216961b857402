// Whoever shows a table draws only what has become another object. So records, fields and sections that stayed as they
// were remain the very same objects, whoever changed the table.

import { same, sameMembers } from '../../../model/shared.ts';
import type { StoredTable } from '../../changes/requests.ts';

/** Puts what `last` has alike into `next`, which is a copy of our own. */
export function keepAlike(next: StoredTable, last: StoredTable | null | undefined): void {
  if (!last) return;
  next.columns = alike(next.columns, last.columns);
  next.rows = alike(next.rows, last.rows);
  if (next.sections) next.sections = alike(next.sections, last.sections ?? []);
  if (next.savedViews && same(next.savedViews, last.savedViews)) next.savedViews = last.savedViews;
}

function alike<Item extends { readonly id: string }>(next: Item[], last: Item[]): Item[] {
  if (next === last) return last;
  const known = new Map(last.map((item) => [item.id, item]));
  const items = next.map((item) => {
    const before = known.get(item.id);
    return before && same(item, before) ? before : item;
  });
  return sameMembers(items, last) ? last : items;
}
