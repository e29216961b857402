// What can be done with the selected records, in a line that is only there with any.

import { confirmDialog } from '../../../chrome/page/dialogs.ts';
import { button } from '../../../page/dialog.ts';
import { make } from '../../../page/elements.ts';
import type { Row } from '../../table.ts';
import type { Block } from '../chrome/block.ts';
import { askForSection } from '../sections/move-records.ts';
import { slide } from '../sections/slide.ts';
import { shown } from '../state/records.ts';
import { selectedRows, selectRows } from '../state/selection.ts';
import { isLocked, mutate, table } from '../state/tables.ts';
import { updateView, view } from '../state/view.ts';
import { editSelectedRecords } from './bulk-edit.ts';

/** The selected ones that there still are. */
export const selectedRecords = () => table().rows.filter(({ id }) => selectedRows.has(id));

/** How many of them a search, a filter or a folded group hides. */
const hiddenOf = (rows: readonly Row[]): number => rows.filter(({ id }) => !shown().places.has(id)).length;

/**
 * The buttons are made once and ask for the selected records when clicked, so they work on the
 * selection of that moment.
 */
export function selectionTools(): Block {
  const count = make('b', { role: 'status' });
  const changes = [
    button('Edit selected records…', () => editSelectedRecords(selectedRecords())),
    button('Move to section…', () => askForSection(selectedRecords())),
    button('Remove from section', removeFromSection),
    button('Delete selected', removeSelected, { className: 'danger' }),
  ];
  const clear = button('Clear selection', () => selectRows([]));
  const element = make('div', { className: 'project-selection-tools' }, count, ...changes, clear);
  return {
    element,
    draw() {
      // Selected rows count only in the table view; elsewhere the list is empty and the whole line
      // hides.
      const rows = view.view === 'table' && selectedRows.size ? selectedRecords() : [];
      element.hidden = !rows.length;
      if (!rows.length) return;
      const hidden = hiddenOf(rows);
      // Five selected records, two of them in a folded group, read "5 selected, 2 not shown".
      count.textContent = `${rows.length} selected${hidden ? `, ${hidden} not shown` : ''}`;
      // "Clear selection" isn't among `changes`, so it still works in a locked table.
      for (const change of changes) change.disabled = isLocked();
    },
  };
}

async function removeSelected(): Promise<void> {
  // Taken before the question, so what is deleted is what the question was about, even if the
  // selection changes meanwhile.
  const rows = selectedRecords();
  const hidden = hiddenOf(rows);
  const question = 'Delete selected rows and their unshared media versions? Linked objects stay on the board.';
  const more = hidden ? `${hidden} of the ${rows.length} selected records can't be seen now. ` : '';
  // Visible records without versions are deleted without asking.
  const asks = hidden > 0 || rows.some(({ versions }) => versions?.length);
  if (asks && !(await confirmDialog(more + question, { title: 'Delete selected rows' }))) return;
  const ids = new Set(rows.map(({ id }) => id));
  // Filters the rows of the fresh copy by id, so records added while the dialog was open stay. The
  // selection is cleared only if the deletion was stored.
  if (await mutate((copy) => (copy.rows = copy.rows.filter(({ id }) => !ids.has(id))))) selectRows([]);
}

export async function removeFromSection(): Promise<void> {
  const ids = new Set(selectedRecords().map(({ id }) => id));
  const change = (): Promise<boolean> =>
    mutate((copy) => {
      for (const row of copy.rows) if (ids.has(row.id)) delete row.sectionId;
    });
  // If the change didn't go through, neither the view nor the selection is touched.
  if (!(await slide(change))) return;
  // Switches to sections without grouping, so that the records are seen in their new place.
  updateView({ sections: true, groupBy: '' });
  selectRows([]);
}
