// Long texts: one line in the cell, and a larger place to write beside it, which stores while the user types.

import { isolated } from '../../../model/isolated.ts';
import { make } from '../../../page/elements.ts';
import { openFloating } from '../../../page/floating.ts';
import { iconButton } from '../../../page/icons.ts';
import { run } from '../../../page/results.ts';
import { cellTextLimit, stored } from '../../table.ts';
import { plainValue } from '../../values/values.ts';
import { applyCellValue } from '../state/selection.ts';
import { flushes, settledInJournal } from '../state/tables.ts';
import type { Cell, CellKind } from './cell.ts';
import { leaveByTab } from './leave-by-tab.ts';
import { editText } from './text-editor.ts';

/** In milliseconds after the last key. */
const patience = 300;

/**
 * The cell last drawn in each element. The Expand button outlives a redraw, so its listener looks
 * the cell up here when pressed; a cell captured when the button was made could be out of date.
 */
const cells = new WeakMap<HTMLElement, Cell>();

export const longtext: CellKind = {
  draw(element, cell) {
    cells.set(element, cell);
    // A span that is already there means the button is too: both are kept, and only their texts
    // change.
    let text = element.querySelector('span');
    if (!text) {
      text = make('span', { className: 'project-long', dir: 'auto' });
      const expand = iconButton(make('button', { type: 'button', tabIndex: -1 }), 'arrow', 'Expand')!;
      expand.classList.add('tiny');
      expand.addEventListener('click', () => expandText(element, cells.get(element)!));
      element.replaceChildren(text, expand);
    }
    // A selected cell would show its lines one below the other.
    text.textContent = plainValue(stored(cell.row, cell.column.id)).replace(/\s+/g, ' ');
    // Set on every draw, as a kept button may still carry an earlier column name.
    element.querySelector('button')!.ariaLabel = `Expand ${isolated(cell.column.name)}`;
  },
  edit: editText,
  isText: true,
};

function expandText(element: HTMLElement, { row, column, isLocked }: Cell): void {
  const field = make('textarea', {
    ...{ rows: 8, ariaLabel: `Expanded ${isolated(column.name)}`, readOnly: isLocked, maxLength: cellTextLimit },
  });
  // The text last handed on for storing, which `write` compares with to skip needless changes.
  let written = (field.value = plainValue(stored(row, column.id)));
  let timer = 0;
  // Runs after a pause in typing, on a flush and on closing. It clears the timer first, so that no
  // second run follows for the same text. A locked cell is never written.
  const write = (): Promise<void> => {
    clearTimeout(timer);
    const text = field.value;
    if (!isLocked && text !== written) void run(applyCellValue)(row, column, text);
    written = text;
    return settledInJournal();
  };
  // Each input starts the wait again: letters at 0, 200 and 400 ms lead to one write, at 700 ms.
  field.addEventListener('input', () => {
    clearTimeout(timer);
    timer = window.setTimeout(write, patience);
  });
  const panel = make(
    'div',
    { className: 'project-longtext-popover', role: 'dialog', ariaLabel: column.name },
    make('h3', { className: 'muted', dir: 'auto' }, column.name),
    field,
  );
  // While the panel is open, a flush can store what is typed without waiting for the timer.
  const leaveFlushes = flushes.add(write);
  const close = openFloating(panel, element, {
    gap: 6,
    // Closing may come before the timer has run out, so the last letters are written here.
    closed() {
      leaveFlushes();
      void write();
      element.focus({ preventScroll: true });
    },
  });
  leaveByTab(panel, close);
  field.focus();
}
