// The photos in the details of a record.

import { button } from '../../../page/dialog.ts';
import { make } from '../../../page/elements.ts';
import { icon } from '../../../page/icons.ts';
import type { Column, Row } from '../../table.ts';
import { isCellLocked } from '../state/tables.ts';
import type { Part } from './edited-field.ts';
import { chooseImage, type ImageHolder, imagesOf, removeImage, takesImages } from './image-upload.ts';
import { enlarge, smallImage } from './image-views.ts';

export function photosPart(row: Row, column: Column): Part {
  const holder = { row, column } satisfies ImageHolder;
  const element = make('div', { className: 'record-photos' });
  // The row of the last draw, which the lock is judged by.
  let latest = row;
  const isStill = (): boolean => isCellLocked(latest, column);
  // Receives `isStill` as a function, so the lock can be asked for when images arrive instead of
  // being fixed now.
  takesImages(element, () => holder, isStill);
  const words = column.imageAttachments ? 'Add image' : 'Add completion photo';
  const add = button([icon('plus'), words], () => chooseImage(holder), { className: 'record-add-photo muted' });

  const figure = (id: string): HTMLElement => {
    const open = button([smallImage(holder, id, 'Completion photo')], () => enlarge(holder, id), {
      className: 'record-photo',
      ariaLabel: 'Open completion photo',
    });
    // The disabled state is set once, when the figure is built. That is why the key in `draw`
    // holds the lock as well as the ids.
    const remove = button('Remove photo', () => removeImage(holder, id), {
      className: 'on-picture',
      disabled: isStill(),
    });
    return make('figure', {}, open, remove);
  };
  let shown = '';
  return {
    element,
    draw(row) {
      latest = row;
      const ids = imagesOf(holder);
      // With the same images and the same lock the figures stay, so their pictures are not built
      // again at each draw.
      const now = JSON.stringify([ids, isStill()]);
      if (now === shown) return;
      shown = now;
      add.disabled = isStill();
      // The add button is one element that is put back after the new figures, and it keeps its
      // listener.
      element.replaceChildren(...ids.map(figure), add);
    },
  };
}
