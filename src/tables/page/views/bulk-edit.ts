// One value for a field of many records.

import { button, cancelButton, confirmByEnter, openDialog } from '../../../page/dialog.ts';
import { make } from '../../../page/elements.ts';
import { counted } from '../../../text/counted.ts';
import { holds, ownTypes, readonlyTypes } from '../../field-types.ts';
import type { Row, Value } from '../../table.ts';
import { labelled, selectOf } from '../chrome/inputs.ts';
import { type FieldInput, fieldInput } from '../record/field-inputs.ts';
import { mutate, table } from '../state/tables.ts';
import { refusalOf } from './ask-name.ts';

export function editSelectedRecords(selected: readonly Row[]): void {
  const columns = table().columns.filter(({ type }) => !readonlyTypes.has(type) && !ownTypes.has(type));
  const field = selectOf(columns.map(({ id, name }) => [id, name]));
  const place = make('div', { className: 'project-new-value' });
  const error = make('p', { className: 'field-error', role: 'alert' });
  let input: FieldInput | undefined;

  const draw = (): void => {
    const column = columns.find(({ id }) => id === field.value);
    error.textContent = '';
    if (!column) return;
    input = fieldInput(column, column === table().columns[0]);
    input.write('');
    const { element } = input;
    if (element instanceof HTMLSelectElement && element.options[0]) element.options[0].textContent = 'Clear value';
    const isOne = element.matches('input, select, textarea') || holds(column.type) === 'tick';
    place.replaceChildren(isOne ? labelled('New value', element) : element);
  };
  field.addEventListener('change', draw);
  draw();

  const ids = new Set(selected.map(({ id }) => id));
  const store = (value: Value): Promise<boolean> =>
    mutate((copy) => {
      const isName = field.value === copy.columns[0]?.id;
      for (const row of copy.rows) {
        if (!ids.has(row.id)) continue;
        row.values[field.value] = structuredClone(value);
        if (isName) row.primaryCell = { mode: 'text' };
      }
    });
  const apply = button(
    `Apply to ${counted(ids.size, 'record')}`,
    async () => {
      error.textContent = await refusalOf(async () => store(input!.read()));
      if (!error.textContent) dialog.close();
    },
    { className: 'primary', disabled: !columns.length },
  );
  confirmByEnter(place, apply);
  const note = `${ids.size} selected records will be updated. Other fields stay unchanged.`;
  const dialog = openDialog(
    'Edit selected records',
    labelled('Field to update', field),
    place,
    make('p', {}, note),
    error,
    make('footer', {}, cancelButton(), apply),
  );
}
