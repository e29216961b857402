// What members of a board ask each other to look at or to do.

import { mayOpen } from '../../cloud/service/board-access.ts';
import { editor, viewer } from '../../cloud/service/guards.ts';
import { notify, tellNotified } from '../../cloud/service/notify.ts';
import { isOneOf, isText } from '../../model/reading.ts';
import { Pace, writing } from '../../service/pace.ts';
import { Refusal } from '../../service/refusal.ts';
import { on, type Subject } from '../../service/subject.ts';
import { dateOnly } from '../../tables/values/dates.ts';
import { taskRoutes } from '../routes.ts';
import { type NewTask, priorities, type Task, targetKinds, taskKinds } from '../task.ts';

/**
 * Bounds one answer, not the table: beyond 2000 the oldest rows are left out of the list, yet can
 * still be saved or completed by their id.
 */
const mostTasks = 2000;

export const tasks: Subject = {
  name: 'tasks',
  tables: [
    `CREATE TABLE tasks (
       number INTEGER PRIMARY KEY, board TEXT NOT NULL REFERENCES boards, id TEXT NOT NULL, kind TEXT NOT NULL,
       assignee TEXT NOT NULL REFERENCES accounts, title TEXT NOT NULL, notes TEXT NOT NULL, priority TEXT NOT NULL,
       due_date TEXT NOT NULL, target TEXT NOT NULL, target_kind TEXT NOT NULL, completed INTEGER NOT NULL DEFAULT 0,
       UNIQUE (board, id)
     );`,
  ],

  // One `Pace` serves all requests to these handlers and counts by account. Only saving draws on
  // it; listing and completing don't.
  handlers(service) {
    const { store, now } = service;
    const pace = new Pace(writing);
    return [
      on(taskRoutes.tasks, viewer, ({ board }) => ({
        tasks: store
          .all<Omit<Task, 'completed'> & { completed: number }>(
            `SELECT t.id, t.kind, a.name AS assignee, t.title, t.notes, t.priority, t.due_date, t.completed,
                    t.target AS target_id
             FROM tasks t JOIN accounts a ON a.id = t.assignee WHERE board = ? ORDER BY number DESC LIMIT ?`,
            ...[board.id, mostTasks],
          )
          .map((task) => ({ ...task, completed: task.completed === 1 })),
      })),

      on(taskRoutes.save, editor, async ({ account, board, body }) => {
        // Read and checked before the pace is taken, so a request that can't be read costs the
        // account nothing.
        const task = readTask(await body());
        const { id, assigneeId, kind } = task;
        pace.take(account.id, now());
        store.write(() => {
          if (!mayOpen(store, board.id, assigneeId)) throw new Refusal(400, 'This person can’t open the board.');
          // Asked before the insert, since afterwards the row would be there in either case.
          const isKnown = store.get('SELECT 1 FROM tasks WHERE board = ? AND id = ?', board.id, id);
          // The conflict is on board and id: sending the same id again changes that row, while the
          // same id on another board is a task of its own. `completed` and `number` aren't among
          // the updated columns, so an edited task stays done and keeps its place in the list.
          store.run(
            `INSERT INTO tasks (board, id, kind, assignee, title, notes, priority, due_date, target, target_kind)
             VALUES (@board, @id, @kind, @assigneeId, @title, @notes, @priority, @dueDate, @targetId, @targetKind)
             ON CONFLICT DO UPDATE SET kind = @kind, assignee = @assigneeId, title = @title, notes = @notes,
               priority = @priority, due_date = @dueDate, target = @targetId, target_kind = @targetKind`,
            { ...task, board: board.id },
          );
          const told = kind === 'task' ? 'task' : 'board-mention';
          notify(service, { kind: told, board: board.id, by: account.id, to: [assigneeId], about: id });
          // Whoever has heard of it reads what is new in it.
          if (isKnown) tellNotified(service, assigneeId);
        });
        return {};
      }),

      on(taskRoutes.setCompleted, editor, async ({ board, path, body }) => {
        // Only a literal `true` completes the task; anything else, even a missing field or the
        // text "true", is stored as 0 and opens it again.
        const { completed } = await body();
        // A mention can't be completed: it matches no row here and ends in the same 404 as an
        // unknown id.
        const { changes } = store.run(
          "UPDATE tasks SET completed = ? WHERE board = ? AND id = ? AND kind = 'task'",
          ...[Number(completed === true), board.id, path.task],
        );
        if (!changes) throw new Refusal(404, 'This task is no longer available.');
        return {};
      }),
    ];
  },
};

/**
 * Every field arrives as `unknown` and leaves checked. Title, notes and day have messages of their
 * own, which tell the user what to change; the remaining fields share a general one.
 */
function readTask({
  id,
  assigneeId,
  kind,
  title,
  notes,
  priority,
  dueDate,
  targetId,
  targetKind,
}: { [Field in keyof NewTask]?: unknown }): NewTask {
  // The length is measured before trimming. Text that is too long, blank or no text at all becomes
  // '' and meets the same refusal.
  const name = isText(title, 200) ? title.trim() : '';
  if (!name) throw new Refusal(400, 'Give it a title of at most 200 characters.');
  if (!isText(notes, 4000)) throw new Refusal(400, 'Notes have at most 4000 characters.');
  // An empty text stands for no due date and passes; a missing field doesn't.
  if (dueDate !== '' && !dateOnly(dueDate)) throw new Refusal(400, 'Choose a day.');
  const isValid =
    isText(id) && /^[\w-]{1,100}$/.test(id) && isText(assigneeId) && isText(targetId, 100) && targetId !== '';
  if (!isValid || !isOneOf(kind, taskKinds) || !isOneOf(priority, priorities) || !isOneOf(targetKind, targetKinds))
    throw new Refusal(400, 'The online service could not read this request.');
  // Built from the named fields alone, so extra ones in the body never reach the statement's
  // parameters.
  return { id, assigneeId, kind, title: name, notes, priority, dueDate, targetId, targetKind };
}
