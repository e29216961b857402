// Under the grid of a table that has no records yet.

import { isolated } from '../../../model/isolated.ts';
import { button } from '../../../page/dialog.ts';
import { make } from '../../../page/elements.ts';
import { addTableRow } from '../state/add-record.ts';
import { isLocked, table } from '../state/tables.ts';
import { view } from '../state/view.ts';
import { useTemplate } from '../templates/template-list.ts';
import type { Block } from './block.ts';

export function blankTable(): Block {
  const title = make('h2', { dir: 'auto' });
  const add = button('Add first record', () => addTableRow(), { className: 'primary' });
  const use = button('Use template', useTemplate);
  return {
    element: make('div', { className: 'project-empty' }, title, add, use),
    draw() {
      const { name, rows } = table();
      // Every other view has its own places to add one.
      this.element.hidden = rows.length > 0 || view.view !== 'table';
      title.textContent = `Start your ${isolated(name)} table`;
      add.disabled = use.disabled = isLocked();
    },
  };
}
