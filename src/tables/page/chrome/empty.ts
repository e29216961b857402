// A board that has no tables yet.

import { isolated } from '../../../model/isolated.ts';
import { button } from '../../../page/dialog.ts';
import { make } from '../../../page/elements.ts';
import { icon } from '../../../page/icons.ts';
import { sceneName } from '../board/host.ts';
import { close, isLocked } from '../state/tables.ts';
import { viewKinds } from '../views/views.ts';
import type { Block } from './block.ts';
import { createTableDialog } from './create-table.ts';

/**
 * Builds what a board shows instead of a table: a row of disabled view tabs, and under it a
 * section with a heading, a button that opens the form for a new table and one that calls `close`.
 * The elements are made once; `draw` then writes just the scene's name and whether a table may be
 * created.
 */
export function emptyBoard(): Block {
  const title = make('h2', { dir: 'auto' });
  const create = button('New table', createTableDialog, { className: 'primary' });
  const back = button('Back to Board', close);
  const text = 'This board has no tables yet. Create a table to use Table, Kanban, Calendar and Timeline.';
  const start = make('section', { className: 'project-empty' }, title, make('p', {}, text), create, back);
  /** What there will be. */
  const layouts = viewKinds.map(({ label, icon: name }) =>
    make(
      'button',
      { type: 'button', role: 'tab', disabled: true, title: `Create or select a table to use ${label}` },
      ...[icon(name), label],
    ),
  );
  const tabs = make(
    'div',
    { className: 'project-layouts', role: 'tablist', ariaLabel: 'Organize layouts' },
    ...layouts,
  );
  return {
    element: make(
      'div',
      { className: 'project-no-tables' },
      make('div', { className: 'project-view-tabs' }, tabs),
      start,
    ),
    draw() {
      // Read at each drawing, since the imported name can have changed since the block was made.
      start.ariaLabel = `Organize for ${isolated(sceneName)}`;
      title.textContent = `Tables for ${isolated(sceneName)}`;
      // The lock bars creating alone; the way back stays open.
      create.disabled = isLocked();
    },
  };
}
