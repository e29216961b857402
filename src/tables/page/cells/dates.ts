// Dates, and ranges of them.

import { sentence } from '../../../bridge/bridge.ts';
import { dateField } from '../../../page/date-field.ts';
import { button, cancelButton, confirmByEnter, openDialog } from '../../../page/dialog.ts';
import { make } from '../../../page/elements.ts';
import { type Range, stored } from '../../table.ts';
import { labelled } from '../chrome/inputs.ts';
import { applyCellValue } from '../state/selection.ts';
import { dateText, rangeText } from './drawn-text.ts';
import type { CellKind } from './kinds.ts';
import { drawOpener } from './opener.ts';
import { editText } from './text-editor.ts';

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
    const [start, end] = [dateField('Start', range.start), dateField('End', range.end)];
    const error = make('p', { className: 'field-error', role: 'alert' });
    const apply = button(
      'Apply',
      async () => {
        let days: Range;
        try {
          days = { start: start.read(), end: end.read() };
        } catch (fault) {
          error.textContent = sentence(fault);
          return;
        }
        if (!days.start || !days.end || days.start > days.end) {
          error.textContent = 'Choose an end date on or after the start.';
          (days.start ? end : start).input.focus();
          return;
        }
        const storing = applyCellValue(row, column, days);
        dialog.close();
        await storing;
      },
      { className: 'primary' },
    );
    const ends = [labelled('Start', start.element), labelled('End', end.element)];
    const fields = make('div', { className: 'field-row' }, ...ends);
    confirmByEnter(fields, apply);
    const dialog = openDialog(column.name, fields, error, make('footer', {}, cancelButton(), apply));
  },
};
