// Numbers are shown as their field formats them, and written plainly.

import { stored } from '../../table.ts';
import { formatNumber } from '../../values/values.ts';
import type { CellKind } from './cell.ts';
import { editText } from './text-editor.ts';

/**
 * `formatNumber` gets the whole column, whose settings decide how the value looks.
 */
export const number: CellKind = {
  draw(element, { row, column }) {
    element.textContent = formatNumber(stored(row, column.id), column);
  },
  edit: editText,
  isText: true,
};

/**
 * Editing comes from `number`; `draw` must stand after the spread to replace the one there.
 */
export const seconds: CellKind = {
  ...number,
  draw(element, { row, column }) {
    element.textContent = formatNumber(stored(row, column.id), { separator: false });
  },
};
