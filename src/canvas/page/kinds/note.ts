// Sticky notes: a coloured card that shows its text, and becomes its editor when it is clicked.

import { readableInk } from '../../../model/colors.ts';
import type { Item } from '../../../model/scene.ts';
import { make } from '../../../page/elements.ts';
import { paintRich, styleText } from '../../../text/page/paint.ts';
import { placeCaret } from '../../../text/page/selection.ts';
import { noteName } from '../../note-name.ts';
import { fontSize, noteColor } from '../../text-style.ts';
import { canEdit } from '../board/access.ts';
import { amend, type Edit } from '../board/edits.ts';
import { itemLocked } from '../board/shown.ts';
import { shownText } from '../board/shown-text.ts';
import { showTextFormat } from '../text/text-format.ts';
import { type End, startTyping, typing } from '../text/typing.ts';
import { type Face, type Kind, nodes } from '../view/items.ts';
import { scrollIfLong } from '../view/scrolling.ts';

/** The text element of a plain note. */
export type NoteText = HTMLElement & {
  /** Starts editing, with the caret at the pointer. Refuses when the note is locked or the board view only. */
  _edit(pointer?: { clientX: number; clientY: number }): void;
  _finish(): void;
};

export const noteText = (id: string): NoteText | null | undefined => nodes.get(id)?.querySelector<NoteText>('.note');

export const note: Kind = {
  fits: (item) => item.type === 'note' && !item.checklist && !item.widget && !item.palette,
  make: (item, element) => new Note(item, element),
};

/** Notes from before there was a placeholder have it as their text. */
const oldPlaceholder = 'Click to edit this note.';

class Note implements Face {
  readonly #item: Item;
  readonly #text: NoteText;
  /** What was last painted. */
  #shown: Item['text'];
  #shownRuns: Item['textRuns'];
  #isPainted = false;

  constructor(item: Item, element: HTMLElement) {
    const named = { role: 'group', ariaLabel: 'Note' };
    const text = make('div', { className: 'note may-scroll', spellcheck: false, ...named }) as HTMLElement as NoteText;
    text.setAttribute('data-placeholder', 'Click to edit');
    text._edit = (pointer) => this.#edit(pointer);
    text._finish = () => {
      if (this.#isEdited()) typing!.end('kept');
    };
    this.#item = item;
    this.#text = text;
    element.prepend(text);
    this.draw();
  }

  #isEdited(): boolean {
    return typing?.editor === (this.#text as HTMLElement);
  }

  draw(): void {
    const item = this.#item;
    const { text, textRuns } = item;
    paintNote(item);
    scrollIfLong(this.#text);
    if (this.#isEdited() || (this.#isPainted && this.#shown === text && this.#shownRuns === textRuns)) return;
    this.#isPainted = true;
    this.#shown = text;
    this.#shownRuns = textRuns;
    // A copy, since looking at a board must not change it.
    paintRich(this.#text, { ...item, text: text === oldPlaceholder ? '' : shownText(text) });
  }

  #edit(pointer?: { clientX: number; clientY: number }): void {
    const [item, text] = [this.#item, this.#text];
    if (this.#isEdited() || itemLocked(item) || !canEdit()) return;
    text.classList.remove('blank');
    if (item.text === oldPlaceholder) amend(item, { text: '' });
    const textBefore = item.text;
    const ended = (how: End, edit: Edit): void => {
      this.#isPainted = false;
      if (how !== 'gone') {
        if (item.text !== textBefore) item.name = noteName(item.text ?? '');
        edit.commit();
      }
      this.draw();
    };
    startTyping(text, item, ended, {
      onEscape: 'kept',
      reopen: () => noteText(item.id)?._edit(),
      restyle: () => paintNote(item),
    });
    text.focus({ preventScroll: true });
    placeCaret(text, pointer);
    showTextFormat(item);
  }

  end(): void {
    if (this.#isEdited()) typing!.end('gone');
  }
}

/** The card, and the looks of the text as a whole. */
function paintNote(item: Item): void {
  const text = noteText(item.id);
  if (!text) return;
  const color = item.noteColor ?? noteColor;
  // The card stays when the text is left out, seen from afar.
  text.parentElement!.style.backgroundColor = color;
  text.style.color = readableInk(color);
  styleText(text, item, fontSize(item));
}
