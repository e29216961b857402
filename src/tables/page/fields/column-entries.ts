// The menu of a field: its settings, its place, and how the view treats it.

import { confirmDialog } from '../../../chrome/page/dialogs.ts';
import { isolated } from '../../../model/isolated.ts';
import type { IconName } from '../../../page/icons.ts';
import type { MenuEntry } from '../../../page/menu.ts';
import { holds } from '../../field-types.ts';
import { deleteColumns } from '../../formulas/column-delete.ts';
import { type Column, columnLimit, stored, type Table } from '../../table.ts';
import { fitColumn } from '../grid/columns.ts';
import { selectCell } from '../state/selection.ts';
import { isLocked, mutate, save, state, table } from '../state/tables.ts';
import { updateView, view } from '../state/view.ts';
import { editField, openFieldEditor } from './field-editor.ts';

/**
 * Makes the menu's entry for one column, with label and disabled state as of that moment.
 */
type Entry = (column: Column) => MenuEntry;

/**
 * Gives -1 for a column that the table no longer has.
 */
const placeOf = ({ id }: Column): number => table().columns.findIndex((column) => column.id === id);
const isFull = (): boolean => table().columns.length >= columnLimit;

/** An entry that changes the table; `isFor` tells which places it fits. */
const change =
  (
    label: string,
    icon: IconName | undefined,
    isFor: (at: number) => boolean,
    run: (column: Column, at: number) => unknown,
  ): Entry =>
  (column) => ({
    ...{ label, ...(icon && { icon }), isDisabled: isLocked() || !isFor(placeOf(column)) },
    // The place is looked up again on the click, as the table may have changed since the menu was
    // made.
    run: () => run(column, placeOf(column)),
  });

/**
 * Unlike the entries of change, these ask neither for the lock nor for the column's place.
 */
const always =
  (label: string, icon: IconName | undefined, run: (column: Column) => unknown): Entry =>
  (column) => ({ label, ...(icon && { icon }), run: () => run(column) });

const move = ({ id }: Column, by: number): Promise<boolean> =>
  mutate(({ columns }) => {
    // Looked up in the columns that mutate hands over, since these are the ones to be changed.
    const from = columns.findIndex((column) => column.id === id);
    const to = from + by;
    // The first column neither moves nor gives up its place. The inner splice runs first, so the
    // target counts in the shortened list: in A, B, C, D, moving B by 1 goes from 1 to 2, leaves
    // A, C, D and gives A, C, B, D.
    if (from > 0 && to > 0 && to < columns.length) columns.splice(to, 0, ...columns.splice(from, 1));
  });

const sort = ({ id }: Column, sortDirection: 1 | -1): void => updateView({ sortColumn: id, sortDirection });

const hide: Entry = (column) => ({
  ...{ label: 'Hide column', icon: 'eyeoff', isDisabled: placeOf(column) === 0 },
  // The selection goes first, so that no active cell is left in a column that isn't shown.
  run() {
    selectCell(undefined);
    updateView({ hidden: [...view.hidden, column.id] });
  },
});

/**
 * Each inner list is a group of the menu. The first column is special throughout: nothing is
 * inserted before it, and it can't be moved, hidden or deleted. Hence "Move left" needs a place
 * above 1, as from 1 it would lead to 0. Freezing takes a number of columns, not a place: the
 * column at 2 freezes three.
 */
export const fieldEntries: readonly (readonly Entry[])[] = [
  [
    change('Edit column', 'edit', () => true, editField),
    change(
      'Insert left',
      'plus',
      (at) => at > 0 && !isFull(),
      (_, at) => openFieldEditor(undefined, { at }),
    ),
    change(
      'Insert right',
      'plus',
      () => !isFull(),
      (_, at) => openFieldEditor(undefined, { at: at + 1 }),
    ),
  ],
  [
    change(
      'Move left',
      'left',
      (at) => at > 1,
      (column) => move(column, -1),
    ),
    change(
      'Move right',
      'right',
      (at) => at > 0 && at < table().columns.length - 1,
      (column) => move(column, 1),
    ),
  ],
  [
    always('Sort ascending', 'sortup', (column) => sort(column, 1)),
    always('Sort descending', 'sort', (column) => sort(column, -1)),
  ],
  [
    hide,
    always('Freeze through this column', 'columns', (column) => updateView({ frozen: placeOf(column) + 1 })),
    always('Auto-fit column', 'fit', fitColumn),
  ],
  [change('Delete column', 'trash', (at) => at > 0, remove)],
];

async function remove(column: Column): Promise<void> {
  const { id, name } = column;
  const question = `This column has related assets. Delete ${isolated(name)}?`;
  if (hasAssets(table(), column) && !(await confirmDialog(question, { title: 'Delete column' }))) return;
  // The table is read anew here, as it may have changed while the question stood open.
  await save(deleteColumns(table(), { id }, state!.catalog.tables));
}

/**
 * Decides whether deleting needs a question. An asset column counts by its own cells. For the
 * media types below, the rows' versions and links count instead, whatever the column's cells hold:
 * one row with one link is enough, while empty lists count as none.
 */
const hasAssets = ({ rows }: Table, { id, type }: Column): boolean => {
  if (holds(type) === 'asset') return rows.some((row) => stored(row, id));
  const isOfMedia = holds(type) === 'source' || type === 'thumbnail' || type === 'linked' || type === 'notes';
  return isOfMedia && rows.some(({ versions, links }) => versions?.length || links?.length);
};
