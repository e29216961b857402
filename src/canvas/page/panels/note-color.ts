// The colour of the selected sticky notes, which new ones take from then on.

import type { Item } from '../../../model/scene.ts';
import { hearAll } from '../../../page/announcement.ts';
import { nextFrame } from '../../../page/frames.ts';
import { run } from '../../../page/results.ts';
import { noteColor } from '../../text-style.ts';
import { beginEdit, boardChanged, type Edit } from '../board/edits.ts';
import { storePreferences } from '../board/preferences.ts';
import { boardLeaves } from '../board/scene.ts';
import { selectedItems, selectionChanged } from '../board/selection.ts';
import { itemLocked } from '../board/shown.ts';
import { unsettled } from '../text/typing.ts';
import { redraw } from '../view/items.ts';
import { menuEntries } from './menu-entries.ts';

/**
 * Ties a colour input to the selected notes that have neither a widget nor a palette. While the
 * user tries colours, `paint` recolours the notes within one open edit, held in `trying`; `keep`
 * commits it and stores the colour as a preference. At rest the input follows the selection
 * instead.
 */
const isPlain = ({ type, widget, palette }: Item): boolean => type === 'note' && !widget && !palette;

export function installNoteColor(): void {
  menuEntries.add({ id: 'note-color-control', edits: true, fits: ({ items }) => items.some(isPlain) });
  const input = document.getElementById('note-color') as HTMLInputElement;
  /** While the user tries colours, all of them are one edit. */
  let trying: Edit | undefined;

  const work = (): void => {
    // Shows the first plain note's colour, or the default if there is none. During a trial it
    // would overwrite what the user is picking.
    if (!trying) input.value = selectedItems().find(isPlain)?.noteColor ?? noteColor;
  };
  hearAll([selectionChanged, boardChanged], () => nextFrame(work));
  const keep = (): void => {
    // Several events lead here, so a second call after the commit must find nothing to do.
    if (!trying) return;
    trying.commit();
    trying = undefined;
    storePreferences({ noteColor: input.value });
  };
  boardLeaves.hear(keep);
  unsettled.add(keep);

  const paint = (): void => {
    // The first `input` event opens the edit before any note changes; ten more events reuse it,
    // and `keep` commits once.
    trying ??= beginEdit();
    for (const item of selectedItems()) {
      // Locked notes in a mixed selection keep their colour.
      if (!isPlain(item) || itemLocked(item)) continue;
      item.noteColor = input.value;
      redraw(item);
    }
  };
  input.addEventListener('input', run(paint));
  input.addEventListener('change', run(keep));
}
