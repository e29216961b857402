// The board's tables, each to be opened.

import { make } from '../../../page/elements.ts';
import { icon } from '../../../page/icons.ts';
import { run } from '../../../page/results.ts';
import { selectTable, state } from '../state/tables.ts';
import { createTableDialog } from './create-table.ts';
import type { Block } from './order.ts';

export function tableList(): Block {
  const list = make('div', { role: 'list' });
  const add = make('button', { type: 'button', className: 'side-row quiet' }, icon('plus'), 'New table');
  add.addEventListener('click', createTableDialog);
  let drawn: unknown;
  return {
    element: make('section', { ariaLabel: 'Organize' }, make('h4', {}, 'Organize'), list, add),
    draw() {
      if (drawn === state) return;
      drawn = state;
      const { catalog, tableId } = state!;
      list.replaceChildren(
        ...catalog.tables.map(({ id, name }) => {
          const open = make('button', { type: 'button', className: 'side-row', ariaLabel: `Open table ${name}` });
          if (id === tableId) open.ariaCurrent = 'page';
          open.append(icon('table'), make('span', { dir: 'auto' }, name));
          open.addEventListener(
            'click',
            run(() => selectTable(id)),
          );
          return open;
        }),
      );
    },
  };
}
