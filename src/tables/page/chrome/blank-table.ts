// Under the grid of a table that has no records yet.

import { make } from '../../../page/elements.ts';
import { addTableRow } from '../state/add-record.ts';
import { isLocked, table } from '../state/tables.ts';
import { button } from './dialog.ts';
import type { Block } from './order.ts';

export function blankTable(): Block {
  const title = make('h2', { dir: 'auto' });
  const add = button('Add first record', () => addTableRow(), { className: 'primary' });
  return {
    element: make('div', { className: 'project-empty' }, title, add),
    draw() {
      const { name, rows } = table();
      this.element.hidden = rows.length > 0;
      title.textContent = `Start your ${name} table`;
      add.disabled = isLocked();
    },
  };
}
