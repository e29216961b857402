// What each member has been told of, on all boards that he may open.

import type { MemberNotification } from '../../cloud/notification.ts';
import { member, viewer } from '../../cloud/service/guards.ts';
import { notificationTables, notify, tellNotified } from '../../cloud/service/notify.ts';
import { isList, isText } from '../../model/reading.ts';
import { Refusal } from '../../service/refusal.ts';
import { boardPlace } from '../../service/streams.ts';
import { on, type Service, type Subject } from '../../service/subject.ts';
import { withCalculationCache } from '../../tables/formulas/calculation-scope.ts';
import { assignedRecords } from '../../tables/service/assigned-records.ts';
import { notificationRoutes, peopleRoutes } from '../routes.ts';

/**
 * The most notices that one request gets. Older ones stay in the store and are left out of the
 * answer.
 */
const longestList = 200;
/** Of a message, in characters. */
const longestText = 120;

/**
 * A row as the query gives it. `record` is still JSON text, and the fields from outer joins are
 * null where a notice has no such task or message.
 */
type Row = Omit<MemberNotification, 'record' | 'task_deleted' | 'text'> & {
  record: string | null;
  task_title: string | null;
  text: string | null;
};

/** What one member has been told of, and how he marks it. */
export function memberNotifications(service: Service) {
  const { store, now } = service;
  const recordsNow = assignedRecords(store);

  /** Names of records are worked out for it, all within one budget. */
  const of = (account: string): MemberNotification[] => withCalculationCache(() => list(account));

  function list(account: string): MemberNotification[] {
    // Made anew for each list and used for all its rows, so that records are shown as they are
    // now.
    const recordOf = recordsNow();
    // Access is checked in the query, before the limit, so notices of boards that are closed to
    // the account take no places from others. Tasks and messages come by outer joins: a notice
    // whose task is gone stays, with an empty title and `task_deleted`, while a mention whose
    // message is marked as deleted drops out. The place of a message is the prefix from
    // `boardPlace('')` followed by the id of the board.
    return store
      .all<Row>(
        `SELECT n.id, n.kind, b.id AS board_id, b.name AS board_name, a.name AS actor, n.about AS message_id,
                n.parent AS parent_id, n.read_at, n.record, t.title AS task_title, t.due_date,
                substr(c.text, 1, @longestText) AS text
         FROM notifications n
         JOIN boards b ON b.id = n.board AND b.deleted_at IS NULL
         JOIN accounts a ON a.id = n.actor
         LEFT JOIN board_members m ON m.board = b.id AND m.account = n.account
         LEFT JOIN tasks t ON t.board = n.board AND t.id = n.about
         LEFT JOIN messages c ON n.kind = 'mention' AND c.place = @places || n.board AND c.id = n.about
         WHERE n.account = @account AND coalesce(c.deleted, 0) = 0 AND (b.owner = @account OR m.role IS NOT NULL OR b.visibility = 'team')
         ORDER BY n.number DESC LIMIT @longestList`,
        { account, longestList, longestText, places: boardPlace('') },
      )
      .map(({ record, task_title, due_date, text, ...told }) => ({
        ...told,
        ...(text && { text }),
        ...(told.kind === 'task' && {
          task_title: task_title ?? '',
          due_date: due_date ?? '',
          task_deleted: !task_title,
        }),
        ...(record && { record: recordOf(told.board_id, told.message_id, JSON.parse(record)) }),
      }));
  }

  // Marks a notice as read, or as unread if `unread` is exactly true. The last condition lets a
  // row change only if its state flips: reading what is already read changes 0 rows, so the first
  // time of reading is kept. An id of another account matches nothing and is passed over in
  // silence.
  function read(account: string, { id, unread }: { id?: unknown; unread?: unknown }): void {
    if (!isText(id)) throw new Refusal(400, 'Choose a notification.');
    const { changes } = store.run(
      'UPDATE notifications SET read_at = @at WHERE id = @id AND account = @account AND (read_at IS NULL) <> (@at IS NULL)',
      { id, account, at: unread === true ? null : now() },
    );
    // Other pages of the account ask again when they are told, so a request that changed nothing
    // stays quiet.
    if (changes) tellNotified(service, account);
  }
  return { of, read };
}

export const notifications: Subject = {
  name: 'notifications',
  tables: [notificationTables],

  handlers(service) {
    const { store } = service;
    const told = memberNotifications(service);

    return [
      on(notificationRoutes.notifications, member, ({ account }) => ({
        me: account.id,
        notifications: told.of(account.id),
      })),

      on(notificationRoutes.read, member, async ({ account, body }) => {
        told.read(account.id, await body());
        return {};
      }),

      on(peopleRoutes.inviteToCall, viewer, async ({ account, board, body }) => {
        const { users } = await body();
        // One wrong entry refuses the whole list. Whether an id belongs to somebody who may open
        // the board isn't checked here, so unknown ids don't lead to a refusal.
        if (!isList(users, 1000) || !users.every((id) => isText(id))) throw new Refusal(400, 'Choose who to invite.');
        // The notices for all who are invited are written within one `store.write`.
        store.write(() => notify(service, { kind: 'call', board: board.id, by: account.id, to: users as string[] }));
        return {};
      }),
    ];
  },
};
