// The colour of the selected sticky notes, which new ones take from then on.

import type { Shared } from '../../../model/changes.ts';
import type { Item } from '../../../model/scene.ts';
import { hearAll } from '../../../page/announcement.ts';
import { nextFrame } from '../../../page/frames.ts';
import { run } from '../../../page/results.ts';
import { noteColor } from '../../text-style.ts';
import { beginEdit, boardChanged, commit } from '../board/edits.ts';
import { storePreferences } from '../board/preferences.ts';
import { boardLeaves } from '../board/scene.ts';
import { selectedItems, selectionChanged } from '../board/selection.ts';
import { itemLocked } from '../board/shown.ts';
import { redraw } from '../view/items.ts';
import { menuEntries } from './selection-menu.ts';

const isPlain = ({ type, widget, palette }: Item): boolean => type === 'note' && !widget && !palette;

export function installNoteColor(): void {
  menuEntries.add({ id: 'note-color-control', fits: ({ items }) => items.some(isPlain) });
  const input = document.getElementById('note-color') as HTMLInputElement;
  /** While the user tries colours, all of them are one edit. */
  let before: Shared | undefined;

  const work = {
    draw(): void {
      if (!before) input.value = selectedItems().find(isPlain)?.noteColor ?? noteColor;
    },
  };
  hearAll([selectionChanged, boardChanged], () => nextFrame(work));
  boardLeaves.hear(() => {
    before = undefined;
  });

  const paint = (): void => {
    before ??= beginEdit();
    for (const item of selectedItems()) {
      if (!isPlain(item) || itemLocked(item)) continue;
      item.noteColor = input.value;
      redraw(item);
    }
  };
  input.addEventListener('input', run(paint));
  input.addEventListener(
    'change',
    run(() => {
      paint();
      commit(before);
      before = undefined;
      storePreferences({ noteColor: input.value });
    }),
  );
}
