// One value written into many selected cells, or all of them cleared: every cell or none.

import { isolated } from '../../model/isolated.ts';
import { holds, ownTypes, readonlyTypes } from '../field-types.ts';
import { canEditAssigned, type WorkPolicy } from '../records/work-policy.ts';
import { type Column, copyTable, type Member, type Row, type Table, type Value } from '../table.ts';
import { coerce } from './cell-input.ts';

/**
 * Leaving out `access` means 'viewer', which is refused, so a caller has to state the right to
 * edit.
 */
export type BatchOptions = {
  clear?: boolean;
  access?: string;
  policy?: WorkPolicy;
  /** The user's member id. */
  me?: string;
  members?: readonly Member[];
};

/**
 * Works in two passes: the first checks and converts every target into `edits`, the second writes.
 * Any fault is thrown before the first write, and the writes go to a copy, so the caller's table
 * stays as it was.
 */
export function editCellBatch(
  table: Table,
  targets: readonly { readonly rowId: string; readonly columnId: string }[],
  value: unknown,
  { clear = false, access = 'viewer', policy, me = '', members = [] }: BatchOptions = {},
): Table {
  // 'assigned' gets through here but is asked again for each cell below.
  if (access !== 'owner' && access !== 'editor' && access !== 'assigned')
    throw new Error('You do not have permission to edit these cells.');
  const copy = copyTable(table);
  const rows = new Map(copy.rows.map((row) => [row.id, row]));
  const columns = new Map(copy.columns.map((column) => [column.id, column]));
  const edits = new Map<string, { row: Row; column: Column; value: Value }>();
  let kind: string | undefined;
  for (const { rowId, columnId } of targets) {
    const row = rows.get(rowId);
    const column = columns.get(columnId);
    if (!row || !column) throw new Error('A selected record or field no longer exists. Select the cells again.');
    if (edits.has(`${rowId} ${columnId}`)) continue;
    // Fields in `ownTypes` can be cleared in bulk but not set; read-only ones can be neither.
    if (readonlyTypes.has(column.type) || (!clear && ownTypes.has(column.type)))
      throw new Error(`${isolated(column.name)} cannot be changed with a bulk value. Use its own editor.`);
    if (access === 'assigned' && !canEditAssigned(row, column, policy, me))
      throw new Error(`You cannot edit ${isolated(column.name)} on this record. No selected cells were changed.`);
    // Long text counts as text, and the first cell sets the kind for the rest: text, longtext,
    // number fails at the third.
    const columnKind = column.type === 'longtext' ? 'text' : column.type;
    if (!clear && columnKind !== (kind ??= columnKind))
      throw new Error('Select cells of the same field type, or clear the selection instead.');
    edits.set(`${rowId} ${columnId}`, { row, column, value: clear ? '' : convert(column, value, members) });
  }
  if (edits.size === 0) throw new Error('Select editable cells first.');
  for (const { row, column, value } of edits.values()) {
    // Clearing removes the key; the '' kept in `edits` is never written.
    if (clear) delete row.values[column.id];
    else row.values[column.id] = value;
    if (column === copy.columns[0]) row.primaryCell = { mode: 'text' };
  }
  return copy;
}

function convert(column: Column, value: unknown, members: readonly Member[]): Value {
  try {
    // A list is matched exactly, as options may begin or end with blanks, and repeats are dropped:
    // Blue, Red, Blue becomes Blue, Red. A plain text goes to `coerce`, which splits it at commas.
    if (holds(column.type) === 'choices' && Array.isArray(value)) {
      if (!value.every((tag) => column.options?.includes(tag))) throw new Error('Choose supported tags.');
      return [...new Set(value)];
    }
    // `coerce` turns its input into text, which would spoil a link object, so only the address is
    // passed. The label comes back empty.
    const isLink = holds(column.type) === 'link' && typeof value === 'object' && value !== null && 'url' in value;
    return coerce(column, isLink ? value.url : value, members);
  } catch (error) {
    throw new Error(`${isolated(column.name)}: ${(error as Error).message}`, { cause: error });
  }
}
