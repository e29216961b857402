// All that somebody was given to do: records with his name in them, and tasks.

import type { Store } from '../../service/store.ts';
import { withCalculationCache } from '../../tables/formulas/calculation-scope.ts';
import { recordNotificationDetails } from '../../tables/records/record-details.ts';
import { everybody } from '../../tables/service/assigned-records.ts';
import { readable } from '../../tables/service/related-tables.ts';
import { currentTable } from '../../tables/service/stored-tables.ts';
import { stored } from '../../tables/table.ts';
import type { Assignments } from '../test-user.ts';

/**
 * The limit for each kind, not for both together. Both searches may gather more than this, which
 * is how findWork knows that something was left out.
 */
const most = 200;

export const assignedWork = (store: Store, account: string): Assignments =>
  withCalculationCache(() => findWork(store, account));

function findWork(store: Store, account: string): Assignments {
  // The LEFT JOIN keeps boards on which the account has no membership, so that those with team
  // visibility count as well. Looking for the id in the content merely narrows the choice: it may
  // stand anywhere in there, so the rows are checked by their person columns below.
  const tables = store.all<{ board: string; id: string; name: string }>(
    `SELECT t.board, t.id, b.name FROM project_tables t JOIN boards b ON b.id = t.board AND deleted_at IS NULL
     LEFT JOIN board_members m ON m.board = b.id AND account = @account
     WHERE position IS NOT NULL AND (role IS NOT NULL OR visibility = 'team') AND instr(content, @account)`,
    { account },
  );
  const members = everybody(store);
  const records: Assignments['records'] = [];
  for (const { board, id, name } of tables) {
    // Stops once there are more than 200, as exactly 200 wouldn't tell whether another follows. It
    // is checked between tables, so one large table can go well beyond the limit; the slice at the
    // end cuts that off.
    if (records.length > most) break;
    const table = currentTable(store, board, id)!.table;
    const people = table.columns.filter(({ type }) => type === 'person');
    const rows = table.rows.filter((row) => people.some((column) => stored(row, column.id) === account));
    // Left out for tables without a matching row, which saves its work where no title is going to
    // be read.
    if (rows.length) readable(store, board, table);
    for (const row of rows) {
      const { name: title } = recordNotificationDetails(table, row, members);
      records.push({ boardId: board, boardName: name, tableId: id, tableName: table.name, recordId: row.id, title });
    }
  }
  // Asks for 201 at most, highest numbers first. The one too many is never handed out; it just
  // sets `truncated`.
  const tasks = store.all<{ boardName: string; title: string; completed: number }>(
    `SELECT b.name AS boardName, title, completed FROM tasks t JOIN boards b ON b.id = t.board AND deleted_at IS NULL
     LEFT JOIN board_members m ON m.board = b.id AND account = @account
     WHERE assignee = @account AND kind = 'task' AND (role IS NOT NULL OR visibility = 'team')
     ORDER BY number DESC LIMIT @most`,
    { account, most: most + 1 },
  );
  // With 200 records and 200 tasks `truncated` is false; a 201st of either kind makes it true, and
  // 200 of that kind are returned. SQLite has no booleans, so `completed` arrives as 1 or 0.
  return {
    records: records.slice(0, most),
    tasks: tasks.slice(0, most).map((task) => ({ ...task, completed: task.completed === 1 })),
    truncated: records.length > most || tasks.length > most,
  };
}
