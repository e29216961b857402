// Tables of a team board that a local board takes over: its one member stands for the account that had them open.

import { holds } from '../field-types.ts';
import { type Member, stored, type Table } from '../table.ts';
import { jsonBytes } from '../validation/sizes.ts';
import { storedViews } from '../views/saved-views.ts';
import { type LocalTables, localMember, storeBytes } from './local-tables.ts';
import type { StoredTable } from './requests.ts';

/** As many stores as it takes, since a board holds less than a team's may come to. */
export function localStores(
  tables: readonly Table[],
  account: string,
  people: readonly Pick<Member, 'id' | 'name'>[],
): LocalTables[] {
  const stores: LocalTables[] = [];
  let room = 0;
  for (const each of tables) {
    const table = localTableCopy(each, account, people);
    const size = jsonBytes(table) + 100;
    if (size > room) {
      stores.push({ version: 1, id: `local-${crypto.randomUUID()}`, revision: 0, tables: [], receipts: [], trash: {} });
      room = storeBytes - 1000;
    }
    room -= size;
    stores.at(-1)!.tables.push({ table, revision: 0 });
  }
  return stores;
}

/** A local board knows nobody else: fields that name others keep their names as text. */
function localTableCopy(table: Table, account: string, people: readonly Pick<Member, 'id' | 'name'>[]): StoredTable {
  const copy = structuredClone(table) as StoredTable;
  const names = new Map(people.map(({ id, name }) => [id, name]));
  for (const column of copy.columns.filter(({ type }) => holds(type) === 'person')) {
    const { id } = column;
    const filled = copy.rows.filter((row) => stored(row, id));
    const isOwn = filled.every((row) => row.values[id] === account);
    if (!isOwn) column.type = 'text';
    for (const row of filled)
      row.values[id] = isOwn ? localMember.id : (names.get(`${row.values[id]}`) ?? row.values[id]!);
  }
  copy.savedViews = storedViews(copy.savedViews).map((view) => ({ ...view, ownerId: localMember.id }));
  return copy;
}
