// What cards show of their records.

import { make } from '../../../page/elements.ts';
import { ticked } from '../../../page/inputs.ts';
import { cardFields } from '../../views/lanes.ts';
import { openForm } from '../chrome/form.ts';
import { table } from '../state/tables.ts';
import { updateView, view } from '../state/view.ts';

/**
 * Asks which fields Kanban cards show and whether empty lanes are hidden, and stores both answers
 * in one update of the view. The boxes start with the fields now in effect for the table and view.
 * The first column isn't offered.
 */
export function askCardFields(): void {
  const chosen = new Set(cardFields(table(), view));
  const boxes = table()
    .columns.slice(1)
    .map((column) => ({ column, box: make('input', { type: 'checkbox', checked: chosen.has(column) }) }));
  const hides = make('input', { type: 'checkbox', checked: !!view.hideEmptyLanes });
  const fields = boxes.map(({ column, box }) => ticked(column.name, box));
  openForm(
    {
      ...{ title: 'Kanban card fields', confirm: 'Apply' },
      save() {
        // Keeps the order of the table's columns. With no box ticked, an empty list is stored,
        // which is not the same as having no setting.
        const cardFields = boxes.flatMap(({ column, box }) => (box.checked ? [column.id] : []));
        updateView({ cardFields, hideEmptyLanes: hides.checked });
      },
    },
    ...[make('div', { className: 'project-ticks' }, ...fields), ticked('Hide empty lanes', hides)],
  );
}
