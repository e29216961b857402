// Assigned work: a member invited to update assigned work may change only the work fields of records assigned
// directly to them. The grid opens those cells; every change set passes the same rule again before it is queued.

import { isolated } from '../../model/isolated.ts';
import { type Column, own, type Row, stored, type Table } from '../table.ts';
import { TableValidationError } from '../validation/refusal.ts';

/** The owner's rule for one table. Fields by id, '' where a role is not used. */
export type WorkPolicy = {
  /** The person field that names a record's direct assignee. */
  assignee: string;
  status: string;
  start: string;
  finish: string;
  notes: string;
  photos: string;
  /** The status options for scheduled, in progress and completed. */
  states?: readonly string[];
};

export const usualStates = ['Scheduled', 'In progress', 'Completed'];

/** The ids of the fields that an assigned member may edit. */
function workFields(policy: WorkPolicy | undefined): string[] {
  if (!policy) return [];
  return [policy.status, policy.start, policy.finish, policy.notes, policy.photos].filter(Boolean);
}

export function canEditAssigned(row: Row, column: Column, policy: WorkPolicy | undefined, userId: string): boolean {
  return !!policy && !!userId && stored(row, policy.assignee) === userId && workFields(policy).includes(column.id);
}

/** Answers true, or fails with what an assigned member may not do. */
export function assertAssignedChange(
  before: Table | undefined,
  after: Table | undefined,
  policy: WorkPolicy | undefined,
  userId: string,
): true {
  if (!before || !after || !policy)
    refuse('Assigned-work access needs an owner-configured work policy for this table.');
  const outline = ({ rows, ...table }: Table) => [{ savedViews: [], ...table }, rows.map(({ id }) => id)];
  if (!isSame(outline(before), outline(after)))
    refuse('Assigned-work access cannot change table structure, settings, record membership or ordering.');
  for (const [index, row] of before.rows.entries()) assertRecordChange(row, after.rows[index]!, before, policy, userId);
  return true;
}

function assertRecordChange(before: Row, after: Row, table: Table, policy: WorkPolicy, userId: string): void {
  const { values: old, audit: _written, ...record } = before;
  const { values, audit: _rewritten, ...changed } = after;
  const isKept = isSame(record, changed);
  const ids = [...new Set([...Object.keys(old), ...Object.keys(values)])];
  const edited = ids.filter((id) => !isSame(own(old, id), own(values, id)));
  if (isKept && edited.length === 0) return;
  if (!userId || own(old, policy.assignee) !== userId)
    refuse(
      'You can update only records directly assigned to your workspace account. Crew membership does not grant edit access.',
    );
  if (!isKept)
    refuse('Assigned-work access cannot change record identity, Sections, linked assets or management settings.');
  const foreign = edited.find((id) => !workFields(policy).includes(id));
  if (foreign !== undefined) {
    const name = table.columns.find((column) => column.id === foreign)?.name ?? 'this field';
    refuse(`Assigned-work access cannot change ${isolated(name)}. Ask an editor.`);
  }
  if (edited.includes(policy.status))
    assertStep(own(old, policy.status), own(values, policy.status), policy.states ?? usualStates);
  const finish = own(values, policy.finish);
  // A start that is missing or unreadable is NaN, which nothing comes after.
  if (finish && !(Date.parse(String(finish)) >= Date.parse(String(own(values, policy.start)))))
    refuse('Actual finish must be on or after actual start.');
}

function assertStep(before: unknown, after: unknown, states: readonly string[]): void {
  const step = states.indexOf(before as string);
  if (step >= 0 && step + 1 < states.length && states[step + 1] === after) return;
  refuse(`Move status one step at a time: ${states.map(isolated).join(' → ')}. An editor can correct earlier states.`);
}

function isSame(a: unknown, b: unknown): boolean {
  return JSON.stringify(a) === JSON.stringify(b);
}

function refuse(sentence: string): never {
  throw new TableValidationError(403, sentence);
}
