// The board is saved with what is being typed in its tables, and takes their undo steps along when it moves to a team.

import { boardClean } from '../../../canvas/page/board/edits.ts';
import { belongings } from '../../../canvas/page/commands/save.ts';
import { beforeSaving } from '../../../canvas/page/commands/settle.ts';
import { getWorkspace, settled, workspace } from '../state/tables.ts';

export function installSaving(): void {
  beforeSaving.add(settled);
  watchTyping();
  belongings.add(() => {
    const steps = workspace?.checkpoint;
    return () => steps && getWorkspace().adopt(steps);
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
