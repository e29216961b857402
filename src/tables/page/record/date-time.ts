// Fields for instants, which show them as the clocks of the table's time zone do. Where a clock change leaves a doubt, the
// user can write the offset himself.

import { isolated } from '../../../model/isolated.ts';
import { dateField } from '../../../page/date-field.ts';
import { make } from '../../../page/elements.ts';
import { labelled } from '../../../page/inputs.ts';
import { holds } from '../../field-types.ts';
import { type Column, type Range, stored, type Value } from '../../table.ts';
import { dateRange, instant, localTimestamp, zonedInstant } from '../../values/dates.ts';
import type { CellKind } from '../cells/cell.ts';
import { display } from '../cells/display.ts';
import { drawOpener } from '../cells/opener.ts';
import { FieldFault, openForm } from '../chrome/form.ts';
import { writeCell } from '../state/selection.ts';
import { table } from '../state/tables.ts';

export type DateTimeFields = {
  readonly element: HTMLElement;
  /** The value to store. Fails with the reason why there is none. */
  read(): Value;
};

/**
 * A column that holds "moments" gets a start and an end, others a single moment under the column's
 * own name. Passing the value through Object lets undefined, null or a string be taken apart
 * without an error; start and end then fall back to empty strings.
 */
export function dateTimeFields({ name, type }: Column, value: Value | undefined, zone = 'UTC'): DateTimeFields {
  const isRange = holds(type) === 'moments';
  const { start = '', end = '' } = Object(value) as Partial<Range>;
  const moments = isRange
    ? [momentField('Start', start, zone), momentField('End', end, zone)]
    : [momentField(name, value, zone)];
  const element = make(
    'div',
    { className: 'date-time-fields' },
    make('p', { className: 'muted' }, `Timezone: ${zone}`),
    make('div', { className: 'field-row' }, ...moments.map(({ field }) => field)),
    make(
      'details',
      { className: 'folds' },
      make('summary', {}, 'Advanced'),
      ...moments.map(({ override }) => override),
    ),
  );
  return {
    element,
    // Moments are read in order, so a fault in the start is reported before one in the end. A
    // range with both sides empty gives the empty string, while one with a single side goes on to
    // dateRange.
    read() {
      const [start, end] = moments.map(({ read }) => read());
      if (!isRange) return start!;
      return start || end ? dateRange({ start, end }, true) : '';
    },
  };
}

function momentField(label: string, value: Value | undefined, zone: string) {
  const before = typeof value === 'string' ? value : '';
  // The local text is kept whole so that read can tell whether the user changed anything. Without
  // a "T" in it, the time falls back to an empty string.
  const shown = localTimestamp(before, zone);
  const [day, time = ''] = shown.split('T');
  const date = dateField(label, day);
  const clock = make('input', { type: 'time', value: time, ariaLabel: `${isolated(label)} time` });
  const offset = make('input', { placeholder: 'Optional: 2026-11-01T01:30:00-04:00', spellcheck: false });
  // A fault made inside a try block passes through its own catch as well. Handing a FieldFault on
  // unchanged keeps the field it names, instead of pointing at the date each time.
  const because = (error: unknown, field: HTMLElement): never => {
    throw error instanceof FieldFault ? error : new FieldFault((error as Error).message, field);
  };
  return {
    field: make('div', { className: 'date-and-time' }, labelled(label, date.element), clock),
    override: labelled(`${isolated(label)} ISO offset override`, offset),
    // An offset that is filled in wins, and the date and clock are then not looked at. An
    // untouched moment returns the stored text itself, so its seconds and fractions survive.
    read(): string {
      const text = offset.value.trim();
      try {
        if (text) return instant(text);
      } catch (error) {
        because(error, offset);
      }
      try {
        const [day, time] = [date.read(), clock.value];
        // Half a time has no value, and must not empty the cell.
        if (clock.validity.badInput || !day !== !time)
          because(new Error(`Check ${isolated(label)}.`), day ? clock : date.input);
        // The fields know no seconds.
        if (`${day}T${time}` === shown) return before;
        // By now day and time are both filled or both empty, so an empty day returns the empty
        // string and clears the moment. Cutting to five characters turns "09:00:12" into "09:00".
        return day && zonedInstant(`${day}T${time.slice(0, 5)}`, zone);
      } catch (error) {
        return because(error, date.input);
      }
    },
  };
}

/** In a cell: its text, and a dialog that changes it. */
export const dateTime: CellKind = {
  draw(element, cell) {
    drawOpener(element, cell, display(cell.row, cell.column), () => dateTime.edit!(element, cell));
  },
  edit(_, { row, column }) {
    const fields = dateTimeFields(column, stored(row, column.id), table().timeZone);
    // The read may throw, and then writeCell is not reached and the cell keeps its value.
    const save = (): void => writeCell(row, column, fields.read());
    openForm({ title: column.name, confirm: 'Apply', save }, fields.element);
  },
};
