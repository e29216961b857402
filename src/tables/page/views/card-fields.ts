// What cards show of their records.

import { button, cancelButton, openDialog } from '../../../page/dialog.ts';
import { make } from '../../../page/elements.ts';
import { cardFields } from '../../views/lanes.ts';
import { ticked } from '../chrome/inputs.ts';
import { table } from '../state/tables.ts';
import { updateView, view } from '../state/view.ts';

export function askCardFields(): void {
  const chosen = new Set(cardFields(table(), view));
  const boxes = table()
    .columns.slice(1)
    .map((column) => ({ column, box: make('input', { type: 'checkbox', checked: chosen.has(column) }) }));
  const hides = make('input', { type: 'checkbox', checked: !!view.hideEmptyLanes });
  const apply = button(
    'Apply',
    () => {
      const cardFields = boxes.flatMap(({ column, box }) => (box.checked ? [column.id] : []));
      updateView({ cardFields, hideEmptyLanes: hides.checked });
      dialog.close();
    },
    { className: 'primary' },
  );
  const fields = make(
    'div',
    { className: 'project-ticks' },
    ...boxes.map(({ column, box }) => ticked(column.name, box)),
  );
  const dialog = openDialog(
    'Kanban card fields',
    ...[fields, ticked('Hide empty lanes', hides), make('footer', {}, cancelButton(), apply)],
  );
}
