// Drawings of the board that are put onto an item, and go wherever it goes from then on.

import { attach } from '../../../model/drawings.ts';
import type { Annotation } from '../../../model/scene.ts';
import { button, cancelButton, openDialog } from '../../../page/dialog.ts';
import { make } from '../../../page/elements.ts';
import { edit } from '../board/edits.ts';
import { scene } from '../board/scene.ts';
import { selectedDrawings } from '../board/selection.ts';
import { itemLocked } from '../board/shown.ts';

/**
 * Asked twice, when drawings are offered and again when they are attached, as the answer may
 * change while the dialog is open.
 */
const isFree = (drawing: Annotation): boolean => !drawing.parent && !itemLocked(drawing);

export const attachableDrawings = (): Annotation[] => selectedDrawings().filter(isFree);

/** Asks which item they go onto. */
export function chooseAsset(drawings: readonly Annotation[]): void {
  // With no unlocked image, video or PDF on the board, the list stays empty and the dialog's main
  // button is disabled.
  const items = scene.items.filter((item) => ['image', 'video', 'pdf'].includes(item.type) && !itemLocked(item));
  const list = make(
    'select',
    { ariaLabel: 'Drawing attachment asset' },
    ...items.map(({ id, name, type }) => make('option', { value: id }, name || type)),
  );
  // Looks the item up again by its id. If it has gone or been locked since, nothing is attached
  // and the dialog stays open.
  const attachTo = (): void => {
    const item = scene.items.find(({ id }) => id === list.value);
    if (!item || itemLocked(item)) return;
    edit(() => {
      // A drawing that was deleted, attached or locked meanwhile is passed over, and the rest
      // still go onto the item in one edit.
      for (const drawing of drawings) if (scene.annotations.includes(drawing) && isFree(drawing)) attach(drawing, item);
    });
    dialog.close();
  };
  const dialog = openDialog(
    'Attach drawings to asset',
    list,
    make(
      'footer',
      {},
      cancelButton(),
      button('Attach drawings', attachTo, { className: 'primary', disabled: !items.length }),
    ),
  );
}
