// The records that a field links to: picked from a list, opened from there, or made anew.

import { isolated } from '../../../model/isolated.ts';
import type { StoredTable } from '../../changes/requests.ts';
import { withCalculationCache } from '../../formulas/calculation-scope.ts';
import { attachRelations, relationTarget } from '../../formulas/relations.ts';
import { sectionRecord } from '../../records/row-order.ts';
import { type Column, copyTable, fullTable, linkedIds, type Row, rowLimit, stored, type Table } from '../../table.ts';
import { plainValue } from '../../values/values.ts';
import { recordChoices } from '../../views/filter-conditions.ts';
import { openPickList, type Pick } from '../cells/pick-list.ts';
import { mutateRecord } from '../state/mutate-part.ts';
import { openRecord } from '../state/open-record.ts';
import {
  getWorkspace,
  isCellLocked,
  names,
  notStored,
  place,
  rowNow,
  saveAll,
  selectTable,
  table,
  thisTable,
} from '../state/tables.ts';
import { openSharedRecord } from './shared-record.ts';

export function openLinkedRecords(beside: HTMLElement, row: Row, column: Column): void {
  const { targetBoard, targetTable = '', multiple } = column;
  const home = table().id;
  const isHere = thisTable();
  // Only an explicit `false` limits the field to one link; a column that doesn't say takes up to
  // 100.
  const most = multiple === false ? 1 : 100;
  // Set by `load`. Until then `create` refuses, as the target may not be readable at all.
  let target: Table | undefined;

  const store = async (ids: readonly string[]): Promise<void> => {
    if (!isHere()) throw new Error('Table changed. Reopen the picker.');
    if (ids.length > most) throw new Error(`Select at most ${most} records.`);
    // The picked ids replace the whole list of links, so `ids` must hold the ones to keep as well.
    const isStored = await mutateRecord(row.id, ({ values }) => void (values[column.id] = [...ids]));
    if (!isStored) throw notStored('Links were not saved.');
  };

  /** Both tables change in one step: the new record and the link to it. */
  const create = async (name: string): Promise<void> => {
    if (!target) throw new Error('Wait for records to load.');
    if (!isHere()) throw new Error('Table changed. Reopen the picker.');
    const from = getWorkspace();
    const here = copyTable(table()) as StoredTable;
    // When the field links to its own table, `there` is the same copy as `here`, not a second one.
    // The new record and the link then end up in one table; with two copies, each would lack the
    // change of the other.
    const there = targetTable && targetTable !== home ? (await from.load(targetTable)).table : here;
    if (!there) throw new Error('Choose a target table.');
    if (there.rows.length >= rowLimit) throw new Error(fullTable);
    // The link must be written to the row inside the copy; `row` is the one from when the picker
    // opened, and changing it would store nothing.
    const record = here.rows.find(({ id }) => id === row.id);
    if (!record) throw new Error('This record no longer exists.');
    const made = sectionRecord(there);
    const { id } = made;
    const [primary] = there.columns;
    made.values[primary!.id] = name;
    // A first column with a formula would work out its own name, so the cell is set to text for
    // the typed name to count.
    if (primary!.type === 'formula') made.primaryCell = { mode: 'text' };
    there.rows.push(made);
    // A field for one record swaps its link for the new one. Otherwise the new id goes to the end:
    // a, b becomes a, b and the new record.
    record.values[column.id] = most === 1 ? [id] : [...new Set([...linkedIds(record, column), id])];
    if (!(await saveAll(from, [here, there]))) throw notStored('Record was not saved.');
    // Reads the target again, so that the new record appears in the list.
    await load();
  };

  // The list opens empty, with a caption, and is filled by `load`. `create` may name `load` before
  // it is defined because it runs only after the user acts.
  const list = openPickList({
    ...{ beside, title: column.name, caption: 'Loading records…' },
    // Asks for the row as it is now, so links stored while the list is open are counted.
    selected: () => linkedIds(rowNow(row), column),
    ...{ isMultiple: most > 1, isReadOnly: isCellLocked(row, column), save: store },
    async open(id) {
      if (targetBoard) return openSharedRecord(column, id);
      // The other table has to be open before its record can be, hence the wait. Records of
      // another board take the path above and leave the open table as it is.
      if (targetTable && targetTable !== home) await selectTable(targetTable);
      openRecord(id);
    },
    ...(!targetBoard && { create }),
  });

  const load = async (): Promise<void> => {
    try {
      const { found, board = '' } = await readTarget(column);
      // An answer that comes after the user went to another table is dropped.
      if (!isHere()) return;
      target = found;
      const hint = most === 1 ? 'Select one' : 'Select records';
      list.update(namesOf(found), `${board && `${isolated(board)} / `}${isolated(found.name)} · ${hint}`);
    } catch (error) {
      list.update([], column.name);
      // Failing to read the target changes no links; only the list is emptied.
      list.showError(`${(error as Error).message} Existing links are retained.`);
    }
  };
  void load();
}

/** The table that a field links to, with all that its records' names are made of. */
async function readTarget({ targetBoard, targetTable = '' }: Column): Promise<{ found: Table; board?: string }> {
  if (!targetBoard) {
    // A table that can be reached from the open one is used as it is; only otherwise is it loaded
    // from the workspace, together with the tables its names depend on.
    const near = relationTarget(table(), { targetTable });
    if (near) return { found: near };
    const { table: found, relatedTables } = await getWorkspace().load(targetTable);
    if (!found) throw new Error('Choose a target table.');
    return { found: attachRelations(found, relatedTables, undefined, names) };
  }
  // Gives nothing when no board is open or it has no `askTeam`, and both end in the error below.
  const shared = await place?.askTeam?.('related-table', { targetBoard, targetTable });
  if (!shared) throw new Error('Open the online board to read records of another one.');
  return { found: attachRelations(shared.table, shared.relatedTables, targetBoard), board: shared.sourceBoardName };
}

/**
 * A record goes by the plain text of its first column. All names are made within one calculation
 * cache, so that work shared between them needn't be repeated.
 */
const namesOf = (target: Table): Pick[] =>
  withCalculationCache(() => recordChoices(target, (row) => plainValue(stored(row, target.columns[0]!.id))));
