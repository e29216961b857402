// Schedules of tables for calendar applications, which can't sign in: whoever has the address may read.

import { randomBytes } from 'node:crypto';
import { mayOpen } from '../../cloud/service/board-access.ts';
import { anyone, editor } from '../../cloud/service/guards.ts';
import { hash } from '../../cloud/service/sessions.ts';
import { Refusal } from '../../service/refusal.ts';
import { Reply } from '../../service/reply.ts';
import { on, type Subject } from '../../service/subject.ts';
import { scheduleTypes } from '../field-types.ts';
import { calendarRoutes } from '../routes.ts';
import { calendarText } from '../views/calendar-text.ts';
import { readable } from './related-tables.ts';
import { currentTable, namedTable } from './stored-tables.ts';

/**
 * The primary key allows one calendar for each table of a board. The added column comes last, so
 * the insert below, which names no columns, has to give the account as its sixth value.
 */
const tables = [
  `CREATE TABLE table_calendars (
     board TEXT NOT NULL REFERENCES boards, project_table TEXT NOT NULL, hash TEXT NOT NULL UNIQUE,
     start_field TEXT NOT NULL, end_field TEXT NOT NULL, PRIMARY KEY (board, project_table)
   ) WITHOUT ROWID;`,
  // Who has made the address: it ends with the account.
  'ALTER TABLE table_calendars ADD COLUMN account TEXT',
];
/**
 * The account is null in rows that were there before its column was added; an empty end_field
 * means that no end was chosen.
 */
type Row = { board: string; project_table: string; start_field: string; end_field: string; account: string | null };

export const tableCalendars: Subject = {
  name: 'table calendars',
  tables,

  handlers: ({ store, origin }) => [
    on(calendarRoutes.subscribe, editor, async ({ account, board, body }) => {
      const { tableId, startColumn, endColumn = '' } = await body();
      const { table } = namedTable(store, board.id, tableId);
      // The body comes from outside, so a field counts only if this table has a column with that
      // id and a schedule type.
      const isDate = (field: unknown): field is string =>
        table.columns.some(({ id, type }) => id === field && scheduleTypes.has(type));
      if (!isDate(startColumn) || !(endColumn === '' || isDate(endColumn)))
        throw new Refusal(400, 'Choose a date field of this table.');
      // Only the hash of the token is stored, so this answer is the one place where the full
      // address can be given.
      const token = randomBytes(32).toString('base64url');
      // A second subscription for the same table replaces its row. The old hash goes with it, and
      // the earlier address then gets the 404 below.
      store.run(
        'INSERT OR REPLACE INTO table_calendars VALUES (?, ?, ?, ?, ?, ?)',
        ...[board.id, table.id, hash(token), startColumn, endColumn, account.id],
      );
      return { url: `${origin}/calendar/${token}.ics` };
    }),

    on(calendarRoutes.unsubscribe, editor, ({ board, query: { tableId } }) => {
      store.run(
        'DELETE FROM table_calendars WHERE board = @board AND project_table = coalesce(@table, project_table)',
        { board: board.id, table: tableId ?? null },
      );
      return {};
    }),

    on(
      calendarRoutes.calendar,
      anyone,
      ({ path }) => {
        // The ".ics" ending is not part of the token and must come off before hashing, or no row
        // would match. The join leaves out calendars of deleted boards.
        const found = store.get<Row>(
          `SELECT c.* FROM table_calendars c JOIN boards b ON b.id = board WHERE hash = ? AND deleted_at IS NULL`,
          hash(path.feed.replace(/\.ics$/, '')),
        );
        // It shows no more than its maker may see.
        const isShared = found && (!found.account || mayOpen(store, found.board, found.account));
        const stored = isShared && currentTable(store, found.board, found.project_table);
        // An unknown address, a deleted board, a maker who may no longer open the board and a
        // missing table all end here, with the same answer.
        if (!stored) throw new Refusal(404, 'This calendar is not shared any more.');
        const { table, changedAt } = stored;
        const text = calendarText(readable(store, found.board, table), {
          startColumn: found.start_field,
          ...(found.end_field && { endColumn: found.end_field }),
          boardId: found.board,
          modified: changedAt,
          domain: new URL(origin).hostname,
        });
        return new Reply(200, { 'Content-Type': 'text/calendar; charset=utf-8' }, text);
      },
      'large',
    ),
  ],
};
