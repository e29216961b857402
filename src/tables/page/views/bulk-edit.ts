// One value for a field of many records.

import { make } from '../../../page/elements.ts';
import { choicesOf, labelled, selectOf } from '../../../page/inputs.ts';
import { counted } from '../../../text/counted.ts';
import { holds, ownTypes, readonlyTypes } from '../../field-types.ts';
import type { Row, Value } from '../../table.ts';
import { openForm } from '../chrome/form.ts';
import { type FieldInput, fieldInput } from '../record/field-inputs.ts';
import { mutate, table } from '../state/tables.ts';

/**
 * Gives one field of the selected records the same value. The form has a list of fields and, below
 * it, an input that is rebuilt for the field chosen; saving reads the input drawn last. The
 * selection is held as IDs and matched against the copy that `mutate` changes, so records that
 * have gone meanwhile are passed over.
 */
export function editSelectedRecords(selected: readonly Row[]): void {
  const columns = table().columns.filter(({ type }) => !readonlyTypes.has(type) && !ownTypes.has(type));
  const field = selectOf(choicesOf(columns));
  const place = make('div', { className: 'project-new-value' });
  let input: FieldInput | undefined;

  const draw = (): void => {
    const column = columns.find(({ id }) => id === field.value);
    if (!column) return;
    input = fieldInput(column, column === table().columns[0]);
    // The selected records may hold different values, so the input starts out empty instead of
    // with one of theirs.
    input.write('');
    const { element } = input;
    if (element instanceof HTMLSelectElement && element.options[0]) element.options[0].textContent = 'Clear value';
    // A label belongs to a single control. Inputs made of several parts are put in without one.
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
        // Each record gets its own copy. A list or object shared between them would change in all
        // when it is changed in one.
        row.values[field.value] = structuredClone(value);
        // The first column is the record's name. Writing it also makes that cell plain text,
        // whatever its mode was.
        if (isName) row.primaryCell = { mode: 'text' };
      }
    });
  openForm(
    {
      ...{ title: 'Edit selected records', confirm: `Apply to ${counted(ids.size, 'record')}` },
      ...{ look: { disabled: !columns.length }, save: () => store(input!.read()) },
    },
    ...[labelled('Field to update', field), place],
    make('p', {}, `${ids.size} selected records will be updated. Other fields stay unchanged.`),
  );
}
