// What members see of the tables of a board.

import type { BoardRow, Role } from '../../cloud/service/board-access.ts';
import { everybodyOn } from '../../cloud/service/members.ts';
import type { Account } from '../../cloud/service/sessions.ts';
import type { Store } from '../../service/store.ts';
import type { Catalog, StoredTable } from '../changes/requests.ts';
import { visibleViews } from '../views/saved-views.ts';
import { referenceSources } from './shared-tables.ts';
import { tableList } from './stored-tables.ts';

/** Somebody on a board, as the guards know him. */
export type Member = { readonly account: Account; readonly board: BoardRow; readonly role: Role };

export function catalogOf(store: Store, { account, board, role }: Member, list = tableList(store, board.id)): Catalog {
  return {
    revision: list.revision,
    me: account.id,
    access: role,
    members: everybodyOn(store, board).map(({ id, name, role }) => ({ id, name, role })),
    tables: list.tables.map(({ table }) => table),
    referenceSources: referenceSources(store, board.id),
    workPolicies: list.policies,
    migrationRequired: list.isNew,
  };
}

/** For records that still name somebody who has left the board or the workspace. */
export function othersThan(members: Catalog['members'], store: Store): Catalog['others'] {
  const known = new Set(members.map(({ id }) => id));
  return store
    .all<{ id: string; name: string }>('SELECT id, name FROM accounts WHERE is_test = 0')
    .filter(({ id }) => !known.has(id));
}

/** Without the private views of others. */
export const shownTo = (account: string, table: StoredTable): StoredTable => ({
  ...table,
  savedViews: visibleViews(table.savedViews, account),
});
