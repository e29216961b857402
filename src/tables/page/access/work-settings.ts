// Which fields members with assigned-work access may update. Only the owner decides it.

import { button, cancelButton, openDialog } from '../../../page/dialog.ts';
import { make } from '../../../page/elements.ts';
import { type Choice, choicesOf, fillSelect, labelled, selectOf } from '../../../page/inputs.ts';
import { attempt, pressedOnce } from '../../../page/results.ts';
import { toast } from '../../../page/toast.ts';
import { usualStates, type WorkPolicy } from '../../records/work-policy.ts';
import type { Column, Table } from '../../table.ts';
import { refusalOf } from '../chrome/form.ts';
import { needsCloud } from '../state/local-store.ts';
import { getWorkspace, mutate, place, refresh, state, table } from '../state/tables.ts';
import { askTeam } from './ask-team.ts';

/**
 * Each role with the column types that can fill it, in the order the dialog shows them. `states`
 * is left out because it holds three options of the status column and not a column's id.
 */
const roles: readonly [role: Exclude<keyof WorkPolicy, 'states'>, label: string, types: readonly Column['type'][]][] = [
  ['assignee', 'Direct assignee', ['person']],
  ['status', 'Work status', ['choice']],
  ['start', 'Actual start', ['datetime']],
  ['finish', 'Actual finish', ['datetime']],
  ['notes', 'Work notes', ['longtext', 'text']],
  ['photos', 'Completion photos', ['photos']],
];

/**
 * These have no ids, as each table gets its own when the fields are added.
 */
const standard: readonly Omit<Column, 'id'>[] = [
  { name: 'Assigned to', type: 'person' },
  { name: 'Work status', type: 'choice', options: usualStates },
  { name: 'Actual start', type: 'datetime' },
  { name: 'Actual finish', type: 'datetime' },
  { name: 'Work notes', type: 'longtext' },
  { name: 'Completion photos', type: 'photos' },
];

/**
 * Goes by the exact name and not the type: a table that already has a text column named Work notes
 * keeps it and gets only what else is missing. It changes the given table in place, so it is
 * passed to `mutate`.
 */
function addStandardFields({ columns }: Table): void {
  for (const field of standard)
    if (!columns.some(({ name }) => name === field.name)) columns.push({ id: crypto.randomUUID(), ...field });
}

/**
 * Takes the columns and the policy as they are on opening and doesn't follow later changes. That
 * is why both adding fields and saving close the dialog.
 */
export function openWorkSettings(): void {
  const { id: tableId, columns } = table();
  const policy = state!.workPolicy;
  const fields = roles.map(([role, label, types]) => {
    // A role offers only columns of fitting type, so Actual start lists datetime columns and no
    // others.
    const fitting = columns.filter(({ type }) => types.includes(type));
    return { role, label, select: selectOf(choicesOf(fitting, 'Choose…'), policy?.[role]) };
  });
  const status = fields.find(({ role }) => role === 'status')!.select;
  // The position ties label and state together: without a policy the first, Scheduled state, falls
  // back to `usualStates[0]`.
  const states = ['Scheduled state', 'In-progress state', 'Completed state'].map((label, at) => ({
    ...{ label, usual: policy?.states?.[at] ?? usualStates[at]!, select: selectOf([]) },
  }));
  const drawStates = (): void => {
    // With no status column chosen there are no options, and each state offers only the empty
    // choice.
    const options = columns.find(({ id }) => id === status.value)?.options ?? [];
    // Filling again passes the saved or usual state as the selection, so a state picked by hand is
    // not kept when the status column changes.
    for (const { select, usual } of states)
      fillSelect(select, [['', 'Choose…'], ...options.map((option): Choice => [option, option])], usual);
  };
  status.addEventListener('change', drawStates);
  // The state selects were made empty, so they have to be filled once before any change event.
  drawStates();

  const error = make('p', { className: 'field-error', role: 'alert' }, place?.askTeam ? '' : needsCloud);
  // Shared by saving and disabling. `dialog` is assigned below, before either button can be
  // pressed.
  const press = (request: () => Promise<unknown>, done: string) => (from: HTMLButtonElement) =>
    pressedOnce(from, async () => {
      // After a refusal the dialog stays open with the choices and the reason.
      if (!(await attempt((text) => (error.textContent = text), request))) return;
      // Opened again, it shows what has been saved.
      try {
        // The change is stored by now. If reading it back fails, the `finally` still closes the
        // dialog and reports success of the request.
        await getWorkspace().refresh();
        await refresh();
      } finally {
        dialog.close();
        toast(done);
      }
    });
  const add = button('Add missing standard work fields', (from) =>
    pressedOnce(from, async () => {
      // An empty text means that the change went through, so the error line itself tells whether
      // to go on.
      error.textContent = await refusalOf(() => mutate(addStandardFields));
      if (error.textContent) return;
      dialog.close();
      toast('Fields saved. Reopen Assigned-work settings to choose their roles.');
    }),
  );
  const save = button(
    'Save work policy',
    press(() => {
      // Gives an object such as `{ assignee: 'c1', status: 'c2' }` with a key for each role. A
      // role left open holds an empty string.
      const chosen = Object.fromEntries(fields.map(({ role, select }) => [role, select.value]));
      // The states go in as a list in the order scheduled, in progress, completed, the order in
      // which they are read back on opening.
      const config = { ...chosen, states: states.map(({ select }) => select.value) } as unknown as WorkPolicy;
      return askTeam('tables-work-policy', { tableId, config });
    }, 'Assigned-work policy saved.'),
    { className: 'primary' },
  );
  // Sends the same action as saving, with `remove` in place of a policy. Hidden where there is no
  // policy to remove.
  const disable = button(
    'Disable assigned-work policy',
    press(
      () => askTeam('tables-work-policy', { tableId, remove: true }),
      'Assigned-work updates disabled. Membership and records are unchanged.',
    ),
    { className: 'danger', hidden: !policy },
  );
  const text =
    'Only explicitly invited members with Update assigned work access can edit records directly assigned to their workspace account. Crew membership alone grants no access. Viewers remain read-only.';
  const dialog = openDialog(
    'Assigned-work settings',
    make('p', {}, text),
    make(
      'div',
      { className: 'work-roles' },
      ...[...fields, ...states].map(({ label, select }) => labelled(label, select)),
    ),
    make('div', { className: 'project-action-row' }, add, disable),
    ...[error, make('footer', {}, cancelButton('Close'), save)],
  );
  dialog.classList.add('medium');
}
