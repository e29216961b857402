// New sticky notes and checklists.

import { checklistData } from '../../../model/rows.ts';
import type { Item, Rect } from '../../../model/scene.ts';
import { uid } from '../../../page/ids.ts';
import { normalizeLinks } from '../../../text/links.ts';
import { noteName } from '../../note-name.ts';
import { noteAbout } from '../../placing.ts';
import { addItems } from '../board/add-items.ts';
import { centerPoint } from '../board/camera.ts';
import { prefs } from '../board/preferences.ts';
import { openChecklist } from './checklist.ts';
import { awaitFirstLetter } from './first-letter.ts';

/** Adds a note on top of everything and selects it. */
export function createNote(text: string, rect: Rect): Item {
  const note = { text };
  normalizeLinks(note);
  const added = add({ name: noteName(note.text), ...note, ...box(rect) });
  if (!text) awaitFirstLetter(added);
  return added;
}

/** A note that nobody drew, in the middle of the view. */
export const addTextNote = (text = ''): Item => createNote(text, noteAbout(centerPoint(), prefs));

/** A checklist with one empty row, ready to be written in. */
export function createChecklist(rect: Rect): Item {
  const fields = { name: 'Checklist', text: '', ...box(rect), fontSize: 18, checklist: checklistData() };
  const list = add(fields);
  openChecklist(list);
  return list;
}

const box = ({ x, y, w, h }: Rect): Rect => ({ x, y, w, h });

function add(fields: Rect & Pick<Item, 'name'> & Partial<Item>): Item {
  const item: Item = { id: uid(), type: 'note', ...fields, noteColor: prefs.noteColor, locked: false };
  addItems(item);
  return item;
}
