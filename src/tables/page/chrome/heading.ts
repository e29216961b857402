// Over the table: its name, whether it is saved, what is beside it, undo and redo, and what can be done with all of it.

import { signButton } from '../../../page/dialog.ts';
import { make, update } from '../../../page/elements.ts';
import { openMenu } from '../../../page/menu.ts';
import type { BoardSplit } from '../board/split.ts';
import { isLocked, mutate, saveStatus, state, tableHistory, workspace } from '../state/tables.ts';
import type { Block } from './block.ts';
import { capacity } from './capacity.ts';
import { tableEntries } from './order.ts';

/**
 * Builds the line over the table once and lets `draw` fit it to the current state: with a table,
 * the name field and the menu show, otherwise a plain title. A new name goes through `mutate`,
 * undo and redo through `tableHistory`, and the result comes back with a later `draw`.
 */
export function heading({ boardToggle, sidebarToggle }: BoardSplit): Block {
  const name = make('input', {
    ...{ className: 'project-table-name', ariaLabel: 'Active table name', maxLength: 100, autocomplete: 'off' },
  });
  const rename = async (): Promise<void> => {
    const typed = name.value.trim();
    // An empty name is never stored: the field returns to the name in use, as it does when nothing
    // but blanks around it changed.
    if (!typed || typed === state?.table?.name) name.value = state?.table?.name ?? '';
    else await mutate((table) => (table.name = typed));
  };
  name.addEventListener('change', () => void rename());
  name.addEventListener('keydown', (event) => {
    // Enter and Escape also belong to an input method while it composes a character, and must not
    // end the editing then.
    if (event.isComposing || (event.key !== 'Enter' && event.key !== 'Escape')) return;
    event.preventDefault();
    // Put back before the blur, so that `rename` would find nothing new to store.
    if (event.key === 'Escape') name.value = state?.table?.name ?? '';
    name.blur();
  });
  const title = make('h2', { className: 'project-table-name' }, 'Organize');
  const status = make('span', { className: 'project-save-status muted one-line', role: 'status' });
  const undo = signButton('undo', 'Undo table change', () => tableHistory('undo'));
  const redo = signButton('redo', 'Redo table change', () => tableHistory('redo'));
  // The entries are asked each time the menu opens; those that answer undefined drop out of their
  // group.
  const showMore = (from: HTMLElement): void =>
    openMenu(
      'Table actions',
      tableEntries.map((group) => group.flatMap((entry) => entry() ?? [])),
      from,
      { alignEnd: true },
    );
  const more = signButton('more', 'Table actions', showMore);
  const parts = [sidebarToggle, name, title, status, capacity(), make('span', { className: 'gap' }), boardToggle];
  return {
    element: make(
      'header',
      { className: 'project-collection-heading' },
      ...parts,
      make('span', { className: 'line' }),
      ...[undo, redo, more],
    ),
    draw() {
      const table = state?.table;
      name.hidden = more.hidden = !table;
      title.hidden = !!table;
      // A drawing in the midst of typing must not overwrite the unfinished name.
      if (name !== document.activeElement) name.value = table?.name ?? '';
      name.disabled = isLocked();
      const said = table ? saveStatus : '';
      update(status, { textContent: said, title: said });
      // Without a workspace there is nothing to undo, so the button is disabled as well.
      undo.disabled = isLocked() || !workspace?.canUndo;
      redo.disabled = isLocked() || !workspace?.canRedo;
    },
  };
}
