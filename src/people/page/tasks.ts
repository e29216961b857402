// What members of the board ask each other to look at or to do: the list of it, and the form for something new.

import type { Profile } from '../../cloud/routes.ts';
import { isolated } from '../../model/isolated.ts';
import { startOf } from '../../model/start-of.ts';
import { dateField } from '../../page/date-field.ts';
import { make } from '../../page/elements.ts';
import { uid } from '../../page/ids.ts';
import { choicesOf, labelled, selectOf } from '../../page/inputs.ts';
import { call } from '../../page/results.ts';
import { type NewTask, priorities, type TargetKind, type Task, type TaskKind } from '../task.ts';
import { faultLine, fillLater, openPeopleDialog } from './dialog.ts';
import { decorateMentions } from './mention-buttons.ts';
import { openProfile } from './profile.ts';

export type TaskTarget = { id: string; kind: TargetKind; name: string };
export type TaskPanel = {
  /** None where no team board is open. */
  boardId: string | undefined;
  /** Something on the board that a new task is about. */
  target?: TaskTarget | undefined;
  /** The id of the task that the user came for. */
  focus?: string | undefined;
  /**
   * Decides on the form and on the button that completes or reopens a task. The list is shown
   * without it too.
   */
  canEdit: boolean;
  /** Shows on the board what the task is about. */
  onLocate(task: Task): void;
  /** Hears what was sent under the title that was proposed: the text of a note, as far as it was written. */
  onTitled?(task: NewTask): void;
};

/**
 * With a target the panel offers the form and lists only what concerns that item; without one it
 * lists everything on the board. It does not update in place: after a change it is opened anew and
 * loads again.
 */
export function taskPanel(panel: TaskPanel): void {
  const { boardId, target, focus, canEdit, onLocate, onTitled } = panel;
  const dialog = openPeopleDialog(target ? 'Mention or assign' : 'Board mentions & tasks', 'tasks medium');
  dialog.ariaLabel = 'Board mentions and tasks';
  if (!boardId) {
    dialog.append(make('p', {}, 'Open a shared board to mention teammates or assign tasks.'));
    return;
  }
  // Drops the target, so the whole list appears. The parameter hides the outer `focus`: without an
  // argument no entry is marked.
  const again = (focus?: string): void => taskPanel({ ...panel, target: undefined, focus });

  const entry = (task: Task): HTMLElement => {
    const { id, kind, assignee, title, priority, due_date, completed, notes } = task;
    // An empty due date falls out: "normal · Due 2027-01-08 · Open", but "normal · Open" without
    // one.
    const state = [priority, due_date && `Due ${due_date}`, completed ? 'Completed' : 'Open']
      .filter(Boolean)
      .join(' · ');
    const fault = faultLine();
    const locate = fault.button('Show on board', () => {
      // First out of the way, since the dialog would cover what is shown on the board.
      dialog.close();
      onLocate(task);
    });
    const turn = fault.button(completed ? 'Reopen' : 'Complete', async () => {
      // The opposite of what this entry was drawn with, not of what the service may hold by now.
      await call(board.chat('task-status', { id, completed: !completed, boardId }));
      // Somebody who has closed the dialog while waiting should not get it back.
      if (dialog.open) again();
    });
    return make(
      'article',
      { className: `people-card${id === focus ? ' is-focus' : ''}` },
      make('strong', { dir: 'auto' }, `${isolated(`@${assignee}`)} - ${isolated(title)}`),
      make('span', {}, kind === 'task' ? state : 'Mention'),
      ...(notes ? [make('p', { dir: 'auto' }, notes)] : []),
      make('footer', {}, locate, ...(canEdit && kind === 'task' ? [turn] : [])),
      fault,
    );
  };

  // The two requests run side by side, and nothing is drawn until both have answered. If one
  // fails, the whole loading fails.
  void fillLater(
    dialog,
    'Loading mentions and tasks…',
    () => Promise.all([call(board.chat('members', { boardId })), call(board.chat('tasks', { boardId }))]),
    ([{ members, me }, { tasks }]) => {
      if (target && canEdit) {
        // Whoever presses "Send" at once means somebody else.
        const others = members.filter(({ id }) => id !== me);
        // The callback runs only after a submit, when `form` has long been assigned.
        const form = taskForm(boardId, target, members, others[0]?.id, (task, isProposed) => {
          if (isProposed) onTitled?.(task);
          // The form is no longer in the page if the dialog was closed while sending. Then the
          // task is sent, but the panel does not return.
          if (form.isConnected) again(task.id);
        });
        dialog.append(form);
        // The person and the action are choices, so the first input is the title, already filled
        // with the proposal.
        form.querySelector('input')?.focus();
      }
      const shown = tasks.filter(({ target_id }) => !target || target_id === target.id);
      const list = make('div', { className: 'people-list' }, ...shown.map(entry));
      // On the finished list, so that names in titles and notes become links as well. The place
      // has no `kind`, which makes it a board.
      decorateMentions(list, members, (id) => openProfile(id, { id: boardId }));
      if (shown.length) dialog.append(list);
      else if (!target)
        dialog.append(make('p', {}, 'Select a board item, then use @ to mention someone or assign a task.'));
      // There is no such entry if the task is unknown or belongs to another target; then nothing
      // scrolls.
      dialog.querySelector('.is-focus')?.scrollIntoView({ block: 'center' });
    },
  );
}

/**
 * An item without text still needs a title, for the field is required. The 200 is the `maxLength`
 * of that field.
 */
export const titleOf = (text: string): string => startOf(text || 'Board item', 200);

function taskForm(
  boardId: string,
  target: TaskTarget,
  members: readonly Profile[],
  proposed: string | undefined,
  sent: (task: NewTask, isProposed: boolean) => void,
): HTMLFormElement {
  // Sent twice because an answer was lost, it is still one task.
  const id = uid();
  // With nobody else on the board `proposed` is `undefined`, and no one in particular is asked
  // for.
  const person = selectOf(choicesOf(members), proposed);
  const kind = selectOf([
    ['mention', 'Notify about this item'],
    ['task', 'Assign a task'],
  ]);
  const title = make('input', { required: true, maxLength: 200, dir: 'auto' });
  // Kept for comparison when the form is sent: "Vase" left as it was counts as proposed, an edited
  // title does not.
  const proposedTitle = titleOf(target.name);
  title.value = proposedTitle;
  const notes = make('textarea', { maxLength: 4000, rows: 2, dir: 'auto' });
  const priority = selectOf(
    priorities.map((each) => [each, each]),
    'normal',
  );
  const due = dateField('Due date');
  const send = make('button', { type: 'submit', className: 'primary' }, 'Send');
  const fault = faultLine();
  const pair = (...fields: HTMLElement[]): HTMLElement => make('div', { className: 'people-pair' }, ...fields);
  const forTask = pair(labelled('Priority', priority), labelled('Due date', due.element));
  const showFields = (): void => void (forTask.hidden = kind.value !== 'task');
  kind.addEventListener('change', showFields);
  // Once by hand, as no `change` comes for the first choice, "mention", which needs neither field.
  showFields();

  const form = make(
    'form',
    {},
    pair(labelled('@ Person', person), labelled('Action', kind)),
    labelled('Title', title),
    labelled('Notes', notes),
    forTask,
    fault,
    make('footer', {}, send),
  );
  form.addEventListener('submit', async (event) => {
    event.preventDefault();
    if (send.disabled) return;
    let dueDate = '';
    // A date that cannot be read is reported and nothing is sent. For a mention the field is not
    // read at all, or a bad date in the hidden field would block it.
    if (kind.value === 'task' && !(await fault.attempt(() => (dueDate = due.read())))) return;
    const task: NewTask = {
      ...{ id, assigneeId: person.value, kind: kind.value as TaskKind, title: title.value, notes: notes.value },
      ...{ priority: priority.value as NewTask['priority'], dueDate },
      ...{ targetId: target.id, targetKind: target.kind },
    };
    // `sent` is called only after success. After a failure the form stays as it is, with the same
    // `id` for the next attempt.
    if (await fault.attempt(() => call(board.chat('task-save', { ...task, boardId })), send))
      sent(task, task.title === proposedTitle);
  });
  return form;
}
