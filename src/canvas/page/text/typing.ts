// The one text that is being typed on the board, a note or a canvas text, and what ends it. Whoever needs settled
// text (undo, saving, commands) calls `finishTyping` first.

import { announcement, openList } from '../../../page/announcement.ts';
import { normalizeLinks } from '../../../text/links.ts';
import { type RichEditor, richEditor } from '../../../text/page/editor.ts';
import { caretBox, restoreSelection, showCaret } from '../../../text/page/selection.ts';
import { caretAfter } from '../../../text/runs.ts';
import type { BoardText } from '../../text-style.ts';
import { uploads } from '../board/access.ts';
import { cameBack, wentAway } from '../board/away.ts';
import { beginEdit, boardClean, type Edit, markChanged, markUnsaved } from '../board/edits.ts';
import { boardLeaves } from '../board/scene.ts';
import { setTool, tool, toolChanged } from '../board/tool.ts';
import { followCaret } from './follow-caret.ts';

/** 'gone': the board or the text has left the page, and nothing may change any more. */
export type End = 'kept' | 'cancelled' | 'gone';

type Typing = {
  readonly record: BoardText;
  readonly editor: RichEditor;
  /** It joins the board only when it ends. */
  readonly isNew: boolean;
  end(how: End): void;
  /** Opens the editor of the same text anew, if that may be. */
  reopen(): void;
};

type TypingOptions = Pick<Typing, 'reopen'> & {
  readonly isNew?: boolean;
  /** What Escape does. */
  readonly onEscape: End;
  /** The looks of the text as a whole may have changed. */
  restyle(): void;
};

/** In milliseconds: by then it is settled whether a frame may keep the keyboard. */
const longestDoubt = 500;

export let typing: Typing | undefined;
/** Told with the text that stays on the board. */
export const typingEnded = announcement<BoardText>();

/**
 * Makes an element the editor of a text, with the text tool in hand until it ends. `ended` then commits or
 * cancels the edit, in which all that was typed and styled is one undo step.
 */
export function startTyping(
  element: HTMLElement,
  record: BoardText,
  ended: (how: End, edit: Edit) => void,
  { isNew = false, onEscape, reopen, restyle }: TypingOptions,
): RichEditor {
  finishTyping();
  const edit = beginEdit();
  const lastTool = tool;
  const editor = richEditor(element, record);
  const listening = new AbortController();
  const { signal } = listening;
  const end = (how: End): void => {
    // First, since taking away the focus would end it again.
    typing = undefined;
    document.body.classList.remove('writing');
    listening.abort();
    editor._richCleanup();
    editor.contentEditable = 'false';
    if (how !== 'gone') normalizeLinks(record);
    ended(how, edit);
    edit.commit();
    if (tool === 'text') setTool(lastTool);
    if (how === 'kept') typingEnded.tell(record);
  };
  editor.addEventListener('input', markChanged, { signal });
  editor.addEventListener('rich-selection', restyle, { signal });
  editor.addEventListener('input', () => followCaret(() => caretBox(editor)), { signal });
  editor.addEventListener(
    'keydown',
    (event) => {
      event.stopPropagation();
      if (event.isComposing) return;
      if (event.key === 'Escape') end(onEscape);
      // It would go to some button, and what is typed next would press that, or be taken for shortcuts.
      if (event.key === 'Tab') {
        event.preventDefault();
        if (!event.shiftKey) editor._insert('\t');
      }
      if (event.key === 'Enter' && (event.ctrlKey || event.metaKey)) end('kept');
    },
    { signal },
  );
  typing = { record, editor, isNew, end, reopen };
  document.body.classList.add('writing');
  setTool('text');
  return editor;
}

/** Whoever commits changes only after a pause adds the way to do it at once. */
export const unsettled = openList<() => void>();

export function finishTyping(): void {
  typing?.end('kept');
  for (const settle of unsettled) settle();
}

/** Selectors of bars, pickers and dialogs that serve a text. Whoever goes there is still typing. */
export const companions = openList<string>();
companions.add('dialog');

const texts = '.inline-text-editor, .text-handle, .note, .canvas-text-display';
const isIn = (target: EventTarget | null, selectors: Iterable<string>): boolean =>
  target instanceof Element && !!target.closest([...selectors].join());

/** Does it belong to such a bar, picker or dialog? */
export const isCompanion = (target: EventTarget | null): boolean => isIn(target, companions);

const endingPresses = new WeakSet<Event>();

/** Did this press end the typing? Then it does nothing else on an empty part of the board. */
export const endedTyping = (press: Event): boolean => endingPresses.has(press);

/** A widget that takes the keyboard unasked has to give it back, and a note that is still empty would be gone by then. */
function endUnlessBack(left: Typing): void {
  setTimeout(() => {
    if (typing === left && document.activeElement !== left.editor) finishTyping();
  }, longestDoubt);
}

/** `pressedElsewhere` is called for each press that has nothing to do with texts. */
export function installTyping(pressedElsewhere: () => void): void {
  addEventListener(
    'pointerdown',
    (event) => {
      if (isIn(event.target, [...companions, texts])) return;
      if (typing) endingPresses.add(event);
      finishTyping();
      pressedElsewhere();
    },
    // Before the board sees it.
    true,
  );
  document.addEventListener('focusout', ({ target, relatedTarget }) => {
    // While the window has lost the focus, its element keeps it: the user only looks something up.
    if (!typing || document.activeElement === target) return;
    const left = relatedTarget
      ? relatedTarget !== typing.editor && !isCompanion(relatedTarget)
      : target === typing.editor;
    if (!left) return;
    if (relatedTarget instanceof HTMLIFrameElement) endUnlessBack(typing);
    else finishTyping();
  });
  toolChanged.hear(() => {
    if (tool !== 'text') finishTyping();
  });
}

/** Goes on where the user has left off. */
let resume: (() => void) | undefined;

wentAway.hear(() => {
  // Whoever looks for the address of a link needs the words that he has chosen for it.
  if (isCompanion(document.activeElement)) return;
  if (typing) {
    const { record, reopen, editor } = typing;
    const { value, selectionStart, selectionEnd } = editor;
    resume = () => {
      reopen();
      if (typing?.record !== record) return;
      // Others may have written in it meanwhile.
      const now = (at: number): number => caretAfter(value, typing!.editor.value, at);
      restoreSelection(typing.editor, now(selectionStart), now(selectionEnd));
      showCaret(typing.editor);
    };
  }
  finishTyping();
});
cameBack.hear(() => {
  if (!typing) resume?.();
  resume = undefined;
});

boardLeaves.hear(() => {
  resume = undefined;
  typing?.end('gone');
});

// Whatever saves a team board leaves out a text that isn't on it yet.
boardClean.hear(() =>
  queueMicrotask(() => {
    if (uploads() && typing?.isNew && typing.record.text?.trim()) markUnsaved();
  }),
);
