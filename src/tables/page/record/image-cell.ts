// Cells that hold images: small pictures side by side. More are added by a button, the clipboard or a drop.

import { button, signButton } from '../../../page/dialog.ts';
import { make } from '../../../page/elements.ts';
import { icon } from '../../../page/icons.ts';
import { run } from '../../../page/results.ts';
import { ofTeam } from '../access/ask-team.ts';
import type { Cell, CellKind } from '../cells/cell.ts';
import { addImages, type ImageHolder, imagesOf, imageTypes, removeImage, takesImages } from './image-upload.ts';
import { enlarge, smallImage } from './image-views.ts';

/**
 * The cell that each element shows now. Both maps hold their elements weakly, so elements that
 * leave the page can be freed.
 */
const cells = new WeakMap<HTMLElement, Cell>();
const drawn = new WeakMap<HTMLElement, string>();

export const images: CellKind = {
  draw(element, cell) {
    // The listeners are added once for each element, and ask for its cell only when something is
    // pasted or dropped. An element that is given another cell therefore needs no new listeners.
    // The cell must be stored after this check, or the listeners would never be added.
    if (!cells.has(element))
      takesImages(
        element,
        () => cells.get(element),
        () => cells.get(element)!.isLocked,
      );
    cells.set(element, cell);
    const ids = imagesOf(cell);
    // Sums up what the pictures and buttons depend on. The lock is part of it because it decides
    // whether images can be removed and added.
    const now = JSON.stringify([ids, cell.isLocked, cell.column.id]);
    // The content is checked as well, since something else may have replaced it while the summary
    // stayed the same. Skipping the work keeps the image elements, which would otherwise be made
    // anew at each draw.
    if (drawn.get(element) === now && element.querySelector('.table-image-cell')) return;
    drawn.set(element, now);
    const pictures = ids.map((id) => imageFigure(cell, id, cell.isLocked));
    const add = addButton(cell, 'Add images', cell.isLocked);
    element.replaceChildren(make('div', { className: 'table-image-cell' }, ...pictures, add));
  },
  // Editing means choosing files. In a locked cell the button is disabled, so the click does
  // nothing.
  edit: (element) => element.querySelector<HTMLElement>('.table-image-add')?.click(),
};

function imageFigure(holder: ImageHolder, id: string, isStill: boolean): HTMLElement {
  const look = { className: 'table-image-thumb', tabIndex: -1 };
  const open = button([smallImage(holder, id)], () => enlarge(holder, id), look);
  open.title = open.ariaLabel = 'Enlarge image';
  const figure = make('figure', { className: 'table-image-item' }, open);
  if (isStill) return figure;
  const remove = signButton('close', 'Remove image', () => removeImage(holder, id), {
    className: 'on-picture',
    tabIndex: -1,
  });
  figure.append(remove);
  return figure;
}

/** Lets the user choose files. `added` runs once they are there. */
export function addButton(holder: ImageHolder, label: string, isStill: boolean, added = (): void => {}): HTMLElement {
  const choose = (): void => {
    ofTeam();
    // A new input for each choice, so picking the same file again still counts as a change.
    // `accept` only narrows what the dialog offers; `addImages` checks the types itself.
    const files = make('input', { type: 'file', multiple: true, accept: imageTypes.join(), title: label });
    const send = async (): Promise<void> => {
      if (await addImages(holder, [...files.files!])) added();
    };
    files.addEventListener('change', run(send));
    files.click();
  };
  const made = button([icon('plus')], choose, { className: 'table-image-add', disabled: isStill, tabIndex: -1 });
  made.title = made.ariaLabel = label;
  return made;
}
