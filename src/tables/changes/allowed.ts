// Which changes of tables a board takes from whom. The page asks before it keeps a change, the online service before it
// stores one.

import { holds } from '../field-types.ts';
import { assertAssignedChange } from '../records/work-policy.ts';
import { fullTable, own, rowLimit, stored, type Table } from '../table.ts';
import { TableValidationError } from '../validation/refusal.ts';
import { validateTable } from '../validation/table-validation.ts';
import type { Catalog, StoredTable } from './requests.ts';

/** By table id; null stands for no table. */
type Versions = ReadonlyMap<string, StoredTable | null>;

export function assertAllowed(
  { changes, before, order }: { changes: Versions; before: Versions; order?: readonly string[] | undefined },
  { access, me, workPolicies }: Pick<Catalog, 'access' | 'me' | 'workPolicies'>,
): void {
  if (access === 'viewer') refuse('This board is view only.');
  if (access !== 'assigned') return;
  if (order) refuse('Assigned-work access cannot reorder tables.');
  for (const [id, table] of changes)
    assertAssignedChange(before.get(id) ?? undefined, table ?? undefined, own(workPolicies, id), me);
}

function refuse(sentence: string): never {
  throw Object.assign(new Error(sentence), { status: 403, code: 'PERMISSION' });
}

/** Records may keep people who have left the board. */
export function assertValid(table: Table, before: Table | null | undefined, members: Catalog['members']): void {
  // Two may add records at the same time: each had room for them.
  if (before && table.rows.length > rowLimit) throw new TableValidationError(400, fullTable);
  const people = members.map(({ id }) => id);
  validateTable(table, new Set([...people, ...(before ? peopleIn(before) : [])]));
}

function peopleIn({ columns, rows }: Table): string[] {
  const fields = columns.filter(({ type }) => holds(type) === 'person');
  return rows.flatMap((row) => fields.map(({ id }) => stored(row, id)).filter((id) => typeof id === 'string'));
}
