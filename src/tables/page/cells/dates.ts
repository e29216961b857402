// Dates, and ranges of them.

import { dateField } from '../../../page/date-field.ts';
import { make } from '../../../page/elements.ts';
import { labelled } from '../../../page/inputs.ts';
import { type Range, stored } from '../../table.ts';
import { FieldFault, openForm } from '../chrome/form.ts';
import { writeCell } from '../state/selection.ts';
import type { CellKind } from './cell.ts';
import { dateText, rangeText } from './drawn-text.ts';
import { drawOpener } from './opener.ts';
import { editText } from './text-editor.ts';

/**
 * A stored value that isn't a plain day still shows, as plain text, because `dateText` falls back
 * to that.
 */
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
    // With nothing stored, `Object` gives an empty object, so both fields open without a day
    // instead of failing on `range.start`.
    const range = Object(stored(row, column.id)) as Partial<Range>;
    const [start, end] = [dateField('Start', range.start), dateField('End', range.end)];
    const save = (): void => {
      const days = { start: start.read(), end: end.read() };
      // The same day at both ends passes. The fault points at the field to mend: from 10 May to 3
      // May marks End, and so does a missing end, but a missing start marks Start.
      if (!days.start || !days.end || days.start > days.end)
        throw new FieldFault('Choose an end date on or after the start.', (days.start ? end : start).input);
      // Both days go in as one value, and only past the check above.
      writeCell(row, column, days);
    };
    const ends = [labelled('Start', start.element), labelled('End', end.element)];
    openForm({ title: column.name, confirm: 'Apply', save }, make('div', { className: 'field-row' }, ...ends));
  },
};
