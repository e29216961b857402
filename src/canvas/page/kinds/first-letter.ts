// A new note is selected, and the keys stay the board's: Delete takes it away again. But who draws a note and types
// means to write in it, so its first letter opens it. Until then it has the focus as a text field has it, since input
// methods write nowhere else; for the board it isn't one yet (`editable` in view/targets.ts).

import type { Item } from '../../../model/scene.ts';
import { hearAll } from '../../../page/announcement.ts';
import { nextFrame } from '../../../page/frames.ts';
import { writes } from '../../../page/keyboard.ts';
import { toast } from '../../../page/toast.ts';
import { accessChanged, refusal } from '../board/access.ts';
import { boardChanged } from '../board/edits.ts';
import { groupSelection, selected, selectedAnnotations, selectionChanged } from '../board/selection.ts';
import { itemLocked } from '../board/shown.ts';
import { tool, toolChanged } from '../board/tool.ts';
import { isBlank } from '../view/targets.ts';
import { viewportElement } from '../view/world.ts';
import { type NoteText, noteText } from './note.ts';

/** The new note, until something is written in it or something else is selected. */
let blank: Item | undefined;
let field: NoteText | undefined;

export function awaitFirstLetter(note: Item): void {
  blank = note;
}

export function installFirstLetter(): void {
  hearAll([selectionChanged, boardChanged, toolChanged, accessChanged], () => nextFrame(isAwaited));
  // Before the editor hears them, which begins with them.
  document.addEventListener('compositionstart', ({ target }) => target === field && field?._edit(), true);
  document.addEventListener(
    'beforeinput',
    (event) => {
      if (event.target !== field) return;
      if (event.data) field?._edit();
      // Nobody stores what is written without that.
      if (isBlank(event.target as Element)) event.preventDefault();
    },
    true,
  );
}

/** Is this key the first letter of a new note? Then it goes there by itself. */
export function isFirstLetter(press: KeyboardEvent): boolean {
  const { key, ctrlKey, metaKey, altKey } = press;
  const isCommand = (ctrlKey || metaKey || altKey) && !press.getModifierState('AltGraph');
  const isLetter = key === 'Dead' || key === 'Process' || (key !== ' ' && writes(press));
  if (!isLetter || isCommand) return false;
  if (isAwaited()) return true;
  const reason = tool === 'select' && whyNot();
  if (reason) toast(reason, true);
  // The rest of the word isn't meant for the board either.
  return !!reason;
}

/** Somebody else may have locked the note just now. */
const whyNot = (): string | undefined =>
  blank && (refusal() ?? (itemLocked(blank) ? 'Unlock this note to write in it.' : undefined));

function isAwaited(): boolean {
  const isAlone = selected.size === 1 && !groupSelection.size && !selectedAnnotations.size;
  const isOpened = field && !isBlank(field);
  if (!isAlone || isOpened || !blank || !selected.has(blank.id) || blank.text) blank = undefined;
  const next = (blank && tool === 'select' && !whyNot() && noteText(blank.id)) || undefined;
  if (field !== next) {
    if (field && !isOpened) setBlank(field, false);
    if (next) setBlank(next, true);
    field = next;
  }
  const { activeElement } = document;
  if (activeElement === document.body || activeElement === viewportElement()) field?.focus({ preventScroll: true });
  return !!field;
}

function setBlank(text: NoteText, blank: boolean): void {
  text.classList.toggle('blank', blank);
  text.contentEditable = String(blank);
}
