// Tables of a local board that becomes a team board: the account that saves it takes the place of its one member.

import { holds } from '../field-types.ts';
import { stored, type Table } from '../table.ts';
import { storedViews } from '../views/saved-views.ts';
import { localMember } from './local-tables.ts';

export function cloudTableCopy<Kept extends Table>(table: Kept, account: string): Kept {
  const copy = structuredClone(table);
  for (const { id } of copy.columns.filter(({ type }) => holds(type) === 'person'))
    for (const row of copy.rows) if (stored(row, id) === localMember.id) row.values[id] = account;
  if (copy.savedViews)
    copy.savedViews = storedViews(copy.savedViews).map((view) =>
      view.ownerId === localMember.id ? { ...view, ownerId: account } : view,
    );
  return copy;
}
