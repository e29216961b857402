// A press with the select tool on an item: it is selected, raised and ready to be dragged.

import { beginEdit } from '../board/edits.ts';
import { scene } from '../board/scene.ts';
import { selected, setSelection } from '../board/selection.ts';
import { itemLocked } from '../board/shown.ts';
import { coversMore, raise } from '../commands/stacking.ts';
import { noteText } from '../kinds/note.ts';
import type { Start } from './gesture.ts';
import { moveSelection } from './move-items.ts';

export const selectItem: Start = (press) => {
  if (press.on !== 'item' && press.on !== 'note') return undefined;
  const item = scene.items.find(({ id }) => id === press.id);
  if (!item) return undefined;
  if (press.event.shiftKey) {
    setSelection(selected.has(item.id) ? [...selected].filter((id) => id !== item.id) : [...selected, item.id]);
    return 'done';
  }
  if (!selected.has(item.id)) setSelection([item.id]);
  if (itemLocked(item)) return 'done';
  if (press.on === 'item') press.event.preventDefault();
  const edit = beginEdit();
  raise(item, press.at);
  return moveSelection(press, edit, {
    click() {
      // The raise alone is an edit too.
      edit.commit(coversMore(edit.before.items, scene.items));
      setSelection([item.id]);
      if (press.on === 'note') noteText(item.id)?._edit(press.event);
    },
  });
};

/** With the text tool too, a note is there to be written in. */
export const selectNote: Start = (press) => {
  if (press.on !== 'note' || press.event.shiftKey) return undefined;
  return itemLocked(scene.items.find(({ id }) => id === press.id)) ? undefined : selectItem(press);
};
