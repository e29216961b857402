// Says what has been selected.

import { isolated } from '../../../model/isolated.ts';
import { atRest } from '../../../page/frames.ts';
import { say } from '../../../page/spoken.ts';
import { travelled } from '../board/history.ts';
import { selected, selectedAnnotations, selectedItems, selectionChanged, selectionGroups } from '../board/selection.ts';

/**
 * Speaks undo, redo and the selection once its changes have come to rest. The last ids spoken of
 * are kept, so a change that ends where it began says nothing.
 */
export function installSpokenSelection(): void {
  travelled.hear((direction) => say(direction === 'undo' ? 'Undone' : 'Done again'));
  let last = '';
  const { wait } = atRest(() => {
    const count = selected.size + selectedAnnotations.size;
    const ids = [...selected, ...selectedAnnotations].join();
    if (ids === last) return;
    // Kept for an empty selection too, so that choosing the same item again is spoken.
    last = ids;
    if (!count) return;
    const [group, ...groups] = selectionGroups();
    // A lone group goes by its own name, however many items it brings along.
    const only = group && !groups.length ? group : count === 1 ? selectedItems()[0] : undefined;
    const name = only?.name?.trim();
    say(name ? `${isolated(name)} selected` : count === 1 ? '1 item selected' : `${count} items selected`);
  });
  selectionChanged.hear(wait);
}
