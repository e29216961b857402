// Dates, and ranges of them.

import { button, cancelButton, openDialog } from '../../../page/dialog.ts';
import { make } from '../../../page/elements.ts';
import { isolated } from '../../../text/isolated.ts';
import { type Range, stored } from '../../table.ts';
import { dateOnly } from '../../values/dates.ts';
import { plainValue } from '../../values/values.ts';
import { applyCellValue } from '../state/selection.ts';
import type { CellKind } from './kinds.ts';
import { drawOpener } from './opener.ts';
import { editText } from './text-editor.ts';

const shownDate = new Intl.DateTimeFormat(undefined, {
  // As in the fields for dates, which know no other.
  calendar: 'gregory',
  ...{ year: 'numeric', month: '2-digit', day: '2-digit', timeZone: 'UTC' },
});

/** As the user's country writes it. */
export const dateText = (value: unknown): string =>
  dateOnly(value) ? shownDate.format(Date.parse(value)) : plainValue(value as string);

export function rangeText(value: unknown): string {
  const { start, end } = Object(value) as Partial<Range>;
  return start && end ? [start, end].map((day) => isolated(dateText(day))).join(' → ') : '';
}

export const date: CellKind = {
  draw(element, { row, column }) {
    element.textContent = dateText(stored(row, column.id));
  },
  edit: editText,
  isText: true,
};

export const daterange: CellKind = {
  draw(element, cell) {
    drawOpener(element, cell, rangeText(stored(cell.row, cell.column.id)), () => daterange.edit!(element, cell));
  },
  edit(_element, { row, column }) {
    const range = Object(stored(row, column.id)) as Partial<Range>;
    const [start, end] = (['start', 'end'] as const).map((side) =>
      make('input', { type: 'date', value: range[side] ?? '' }),
    );
    const labelled = (text: string, field: HTMLElement) => make('label', {}, make('span', {}, text), field);
    const error = make('p', { className: 'field-error', role: 'alert' });
    const apply = button(
      'Apply',
      async () => {
        if (!start!.value || !end!.value || start!.value > end!.value) {
          error.textContent = 'Choose an end date on or after the start.';
          (start!.value ? end! : start!).focus();
          return;
        }
        const storing = applyCellValue(row, column, { start: start!.value, end: end!.value });
        dialog.close();
        await storing;
      },
      { className: 'primary' },
    );
    const dialog = openDialog(
      column.name,
      make('div', { className: 'field-row' }, labelled('Start', start!), labelled('End', end!)),
      error,
      make('footer', {}, cancelButton(), apply),
    );
  },
};
