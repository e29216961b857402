// A board that has no tables yet.

import { make } from '../../../page/elements.ts';
import { sceneName } from '../board/host.ts';
import { close, isLocked } from '../state/tables.ts';
import { createTableDialog } from './create-table.ts';
import type { Block } from './order.ts';

export function emptyBoard(): Block {
  const title = make('h2', { dir: 'auto' });
  const create = make('button', { type: 'button', className: 'primary' }, 'New table');
  create.addEventListener('click', createTableDialog);
  const back = make('button', { type: 'button' }, 'Back to Board');
  back.addEventListener('click', close);
  const text = 'This board has no tables yet. Create a table to use Table, Kanban, Calendar and Timeline.';
  return {
    element: make('div', { className: 'project-empty' }, title, make('p', {}, text), create, back),
    draw() {
      title.textContent = `Tables for ${sceneName}`;
      create.disabled = isLocked();
    },
  };
}
