// A tick in a cell. With several cells selected it sets them all.

import { make } from '../../../page/elements.ts';
import { run } from '../../../page/results.ts';
import { stored } from '../../table.ts';
import { applyCellValue } from '../state/selection.ts';
import type { Cell, CellKind } from './cell.ts';

/**
 * Draws a tick and stores its opposite. The input and its listener are made once per element, so
 * the map hands `toggle` the cell drawn last. The new value comes from the record, not from the
 * input; a missing value counts as unticked.
 */
const cells = new WeakMap<HTMLElement, Cell>();

const toggle = run(async (element: HTMLElement) => {
  const { row, column } = cells.get(element)!;
  await applyCellValue(row, column, stored(row, column.id) !== true);
});

export const checkbox: CellKind = {
  draw(element, cell) {
    cells.set(element, cell);
    let tick = element.querySelector('input');
    if (!tick) {
      tick = make('input', { type: 'checkbox', tabIndex: -1 });
      tick.addEventListener('change', () => void toggle(element));
      element.replaceChildren(tick);
    }
    tick.checked = stored(cell.row, cell.column.id) === true;
    tick.disabled = cell.isLocked;
    tick.ariaLabel = cell.column.name;
  },
  edit(element, _cell, typed) {
    // F2 passes '' and the space bar ' ', and both toggle; a letter such as 'x' does nothing.
    if (!typed?.trim()) void toggle(element);
  },
};
