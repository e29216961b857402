// The board is saved with what is being typed in its tables. When it moves to a team, the tables look as they did, and
// their undo steps come along.

import { boardClean } from '../../../canvas/page/board/edits.ts';
import { belongings } from '../../../canvas/page/commands/save.ts';
import { beforeSaving } from '../../../canvas/page/commands/settle.ts';
import { getWorkspace, settled, state, workspace } from '../state/tables.ts';
import { moveSettings } from '../state/view.ts';
import { placeKey } from './key.ts';

export function installSaving(): void {
  beforeSaving.add(settled);
  watchTyping();
  belongings.add(() => {
    const steps = workspace?.checkpoint;
    const tables = state?.catalog.tables ?? [];
    const before = placeKey();
    return () => {
      for (const { id } of tables) moveSettings(`${before}:${id}`, `${placeKey()}:${id}`);
      return steps && getWorkspace().adopt(steps);
    };
  });
}

/** A field's text comes into its record when it is left. Whoever closes the window before that must not lose it. */
function watchTyping(): void {
  let field: Element | undefined;
  document.addEventListener('input', ({ target }) => {
    if (target === field || !(target as Element).closest('.project-table-panel')) return;
    field = target as Element;
    board.dirty(true);
  });
  // Something else has been saved meanwhile.
  boardClean.hear(() => {
    if (field && field === document.activeElement) board.dirty(true);
    else field = undefined;
  });
}
