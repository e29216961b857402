// What the table's menu offers for the grid.

import { make } from '../../../page/elements.ts';
import { labelled } from '../../../page/inputs.ts';
import type { MenuEntry } from '../../../page/menu.ts';
import { run } from '../../../page/results.ts';
import { toast } from '../../../page/toast.ts';
import { typedValue } from '../cells/typed-value.ts';
import { openForm } from '../chrome/form.ts';
import { endRange, isEditable, selectedCells, selectRows, setCells } from '../state/selection.ts';
import { isLocked, table } from '../state/tables.ts';
import { showAllRecords, view } from '../state/view.ts';

/**
 * Whether it can be used is settled when the entry is made: not in a locked table, nor in a view
 * other than the grid.
 */
export const setSelected = (): MenuEntry => ({
  label: 'Set selected',
  icon: 'edit',
  isDisabled: isLocked() || view.view !== 'table',
  run() {
    // The cells are gathered before the form opens and `save` uses this same list, whatever is
    // selected by then. Cells that can not be edited are left out, so a selection of calculated
    // ones alone counts as empty.
    const cells = selectedCells().filter(isEditable);
    if (!cells.length) {
      toast('Select cells first.');
      return;
    }
    const field = make('input', { autocomplete: 'off' });
    const save = (): void => {
      // They are all of one type, or this fails.
      const storing = setCells(cells, typedValue(cells[0]!.column, field.value));
      // The range ends only once storing has answered with success; otherwise it stays selected.
      void run(async () => (await storing) && endRange())();
    };
    openForm({ title: 'Set selected cells', confirm: 'Apply', toasts: true, save }, labelled('Value', field));
  },
});

export const report = (): MenuEntry => ({
  label: 'Report / request',
  icon: 'bug',
  run() {
    const context = `Table: ${table().name} · ${view.view ?? 'table'}`;
    // The event goes to the window, and whoever listens there opens the report. This module needs
    // to know nothing but the event's name and its `detail`.
    dispatchEvent(new CustomEvent('open-bug-report', { detail: { context } }));
  },
});

export const resetView = (): MenuEntry => ({
  label: 'Reset view',
  icon: 'undo',
  run() {
    selectRows([]);
    showAllRecords();
  },
});
