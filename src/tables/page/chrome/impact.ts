// What a deletion takes along, before it happens.

import { isolated, pathOf } from '../../../model/isolated.ts';
import { button, cancelButton, closedWith, openDialog } from '../../../page/dialog.ts';
import { make } from '../../../page/elements.ts';
import type { OutsideLink } from '../../changes/requests.ts';
import { place } from '../state/tables.ts';
import type { TableImpact } from '../state/workspace.ts';

/**
 * Tells the user what a deletion takes along and resolves to whether he confirmed it. The links
 * from other boards are asked for first, then one dialog shows a summary and the fields concerned,
 * and its closing gives the answer. This number limits each of the two lists of lines on its own.
 */
const mostLines = 15;

export async function confirmTableImpact(impact: TableImpact): Promise<boolean> {
  const { table, deletedTable, removedRecords, removedFields, clearedLinks, effects } = impact;
  const outside = await outsideLinks(impact.tableId);
  // The first case that applies is the one told: the whole table, then records, then fields. With
  // 0 records and the fields A and B removed, it reads "Remove A, B."
  const what = deletedTable
    ? `Delete this table and its ${removedRecords} records. `
    : removedRecords
      ? `Delete ${removedRecords} record(s). `
      : `Remove ${removedFields.map(isolated).join(', ')}. `;
  const links = clearedLinks ? `${clearedLinks} incoming record link(s) will be cleared. ` : '';
  const rest =
    'Board assets and Groups stay unchanged. Calculated fields whose source is removed will show a field-settings error. Undo can restore this change.';
  // Links from outside come first. With 20 of them and 3 fields concerned here, 15 + 3 lines are
  // shown.
  const lines = [
    ...outside
      .slice(0, mostLines)
      .map(
        ({ board, table, field }) =>
          `${pathOf(board, table, field)} · external reference remains unavailable after a deletion; its saved identity is retained.`,
      ),
    // What belongs to a deleted table goes with it.
    ...effects
      .filter(({ tableId }) => !deletedTable || tableId !== impact.tableId)
      .map(({ table, field }) => pathOf(table, field))
      // A field can be concerned in several ways.
      .filter((line, at, all) => all.indexOf(line) === at)
      .slice(0, mostLines),
  ];
  const confirm = deletedTable ? 'Delete table' : 'Delete and update links';
  const dialog = openDialog(
    deletedTable ? `Delete table: ${isolated(table)}` : 'Delete referenced data',
    make('p', {}, what + links + rest),
    make('div', { className: 'project-effects' }, ...lines.map((line) => make('p', {}, line))),
    make(
      'footer',
      {},
      cancelButton(),
      button(confirm, () => dialog.close('delete'), { className: 'danger' }),
    ),
  );
  // The word must be the one that the confirming button closes the dialog with.
  return closedWith(dialog, 'delete');
}

async function outsideLinks(tableId: string): Promise<readonly OutsideLink[]> {
  try {
    return (await place!.ask('tables-reference-impact', { tableId })).effects;
  } catch (error) {
    // Only owners may know of them.
    if ((error as { status?: number }).status === 403) return [];
    // Any other failure rejects the whole confirmation before a dialog opens, so a deletion isn't
    // confirmed without knowing its links.
    throw error;
  }
}
