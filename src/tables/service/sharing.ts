// Who lets which board read what of a table.

import { roleOn } from '../../cloud/service/board-access.ts';
import { boardOwner, editor, viewer } from '../../cloud/service/guards.ts';
import { isList, isText } from '../../model/reading.ts';
import { Refusal } from '../../service/refusal.ts';
import { on, type Subject } from '../../service/subject.ts';
import type { NewGrant, OutsideLink } from '../changes/requests.ts';
import { tableSharingRoutes } from '../routes.ts';
import { rowLimit, type Table } from '../table.ts';
import { grantsOf, grantTables, mayShare, sharedTable } from './shared-tables.ts';
import { namedTable, tableList } from './stored-tables.ts';

/**
 * For `grants`, `grant`, `revoke` and `impact` the board of the route is the one that gives, for
 * `shared` the one that receives. So its owner decides what leaves a board, and whoever may view
 * the other board can read it there.
 */
export const tableSharing: Subject = {
  name: 'table sharing',
  tables: [grantTables],

  handlers: ({ store, now }) => [
    on(tableSharingRoutes.grants, boardOwner, ({ board }) => ({
      grants: grantsOf(store, 'board', board.id).map(({ id, table, destination, records, fields }) => ({
        id,
        source_table: table,
        destination_board: destination,
        destination_name: store.get<{ name: string }>('SELECT name FROM boards WHERE id = ?', destination)!.name,
        recordIds: records,
        fieldIds: fields,
      })),
    })),

    on(tableSharingRoutes.grant, boardOwner, async ({ account, board, body, newId: id }) => {
      const { sourceTable, destinationBoard, recordIds, fieldIds, confirmTeam } = await body();
      const { table } = namedTable(store, board.id, sourceTable);
      // A board that doesn't exist and one that the caller can't open get the same answer, so
      // nobody finds out by trying ids which boards there are.
      const there = isText(destinationBoard) ? roleOn(store, destinationBoard, account.id) : undefined;
      if (!there || there.board.id === board.id) throw new Refusal(400, 'Choose another board that you can open.');
      if (there.board.visibility === 'team' && confirmTeam !== true)
        throw new Refusal(400, 'Confirm that everyone who can open the other board may read this.');
      const { records, fields } = readGrant(table, { recordIds, fieldIds });
      // Should there be a grant with this id already, it stays as it was and the answer is the
      // same. The ids were checked against the table as it is now; `sharedTable` looks again at
      // each reading.
      store.run(
        'INSERT OR IGNORE INTO table_grants VALUES (?, ?, ?, ?, ?, ?, ?)',
        ...[id, board.id, table.id, there.board.id, JSON.stringify(records), JSON.stringify(fields), now()],
      );
      return { id };
    }),

    on(tableSharingRoutes.revoke, boardOwner, ({ board, path }) => {
      // The board is part of the condition so that an owner can't end the grants of other boards
      // by their ids. Revoking what is already gone succeeds as well.
      store.run('DELETE FROM table_grants WHERE id = ? AND board = ?', path.grant, board.id);
      return {};
    }),

    on(
      tableSharingRoutes.shared,
      viewer,
      ({ board, query }) => {
        const shared = sharedTable(store, board.id, query.board ?? '', query.table ?? '');
        if (!shared) throw new Refusal(404, 'This table is no longer shared with this board.');
        return shared;
      },
      'large',
    ),

    // Of boards that the caller can't open, he doesn't learn the names.
    on(tableSharingRoutes.impact, editor, ({ account, board, query: { table: id } }) => {
      const given = grantsOf(store, 'board', board.id).filter(({ table }) => table === id);
      // Each receiving board is looked at once, however many grants it has. The links are found in
      // the columns that `tableList` returns, so no records are read.
      const effects = [...new Set(given.map(({ destination }) => destination))].flatMap(
        (destination): OutsideLink[] => {
          const there = roleOn(store, destination, account.id)?.board;
          if (!there) return [];
          return tableList(store, destination).tables.flatMap(({ table }) =>
            table.columns
              .filter(({ targetBoard, targetTable }) => targetBoard === board.id && targetTable === id)
              .map((column) => ({ board: there.name, table: table.name, field: column.name })),
          );
        },
      );
      return { effects };
    }),
  ],
};

function readGrant(
  table: Table,
  { recordIds, fieldIds }: { [Name in keyof NewGrant]?: unknown },
): { records: readonly unknown[]; fields: readonly unknown[] } {
  // The sets take unknown values because the ids come unchecked from the request; one of a wrong
  // type is simply not found.
  const rows = new Set<unknown>(table.rows.map(({ id }) => id));
  const columns = new Set<unknown>(table.columns.filter((column) => mayShare(table, column)).map(({ id }) => id));
  // `every` is true of an empty list, hence the check of the length. For the fields there is none:
  // with no field chosen, the other board still gets the names of the records.
  if (!isList(recordIds, rowLimit) || recordIds.length === 0 || !recordIds.every((id) => rows.has(id)))
    throw new Refusal(400, 'Choose current records of this table.');
  if (!isList(fieldIds) || !fieldIds.every((id) => columns.has(id)))
    throw new Refusal(400, 'Choose fields that can be shared.');
  return { records: recordIds, fields: fieldIds };
}
