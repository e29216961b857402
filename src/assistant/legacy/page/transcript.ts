// What was said about this board before, a page at a time, and what is half written.

import { make } from '../../../page/elements.ts';
import { call } from '../../../page/results.ts';
import type { TranscriptPage } from '../requests.ts';
import { copyButton } from './copy.ts';
import { richText } from './rich-text.ts';

/** In milliseconds. */
const pause = 400;

export type TranscriptOptions = {
  id: string;
  log: HTMLElement;
  prompt: HTMLTextAreaElement;
  includeBoard: HTMLInputElement;
  onError(error: unknown): void;
};

/**
 * Ties the log, the prompt and the checkbox to one conversation. load fills them, typing saves the
 * draft after a pause, and dispose ends both. The state below is shared by these, so a view that
 * was disposed of isn't meant to be loaded again.
 */
export function transcriptView({ id, log, prompt, includeBoard, onError }: TranscriptOptions) {
  // Where the next older page starts, as the last answer gave it; null means that there is nothing
  // earlier, which hides the button.
  let before: number | null = null;
  let timer = 0;
  let isReleased = false;
  /** Nothing takes the place of a draft that hasn't been read yet. */
  let isKnown = false;

  const more = make('button', { type: 'button', className: 'assistant-history-more', hidden: true });
  more.textContent = 'Load earlier messages';
  more.addEventListener('click', () => void load(true));
  log.before(more);

  const save = async (): Promise<void> => {
    // A save that is still waiting is dropped, since this one takes the current text.
    clearTimeout(timer);
    const draft = { conversationId: id, text: prompt.value, includeBoard: includeBoard.checked };
    await call(board.ai('conversation-draft', draft)).catch(onError);
  };
  const typed = (): void => {
    // Text typed before the first page arrives counts as the draft from here on, so dispose saves
    // it.
    isKnown = true;
    clearTimeout(timer);
    timer = window.setTimeout(save, pause);
  };
  prompt.addEventListener('input', typed);

  async function load(isOlder = false): Promise<void> {
    more.disabled = true;
    try {
      const page = await call(
        board.ai('conversation', { conversationId: id, ...(isOlder && before !== null && { before }) }),
      );
      // The panel may have been disposed of during the call; a late answer must not write into
      // elements that others may be using by then.
      if (isReleased) return;
      const entries = page.turns.flatMap(entriesOf);
      if (isOlder) {
        // Keeps the same messages in view while older ones are put above them. A log 1000 high,
        // scrolled to 40, that grows to 1600 is then scrolled to 640.
        const { scrollHeight, scrollTop } = log;
        log.prepend(...entries);
        log.scrollTop = scrollTop + log.scrollHeight - scrollHeight;
      } else {
        isKnown = true;
        log.replaceChildren(...entries);
        // What was typed while the page was loading wins over the stored draft.
        if (!prompt.value) prompt.value = page.draft;
        if (page.includeBoard !== undefined) includeBoard.checked = page.includeBoard;
        log.scrollTop = log.scrollHeight;
      }
      before = page.before;
      more.hidden = before === null;
    } catch (error) {
      onError(error);
    } finally {
      more.disabled = false;
    }
  }

  return {
    load,
    /** What is half written is kept, unless nobody should. */
    dispose(isKept = true): void {
      isReleased = true;
      clearTimeout(timer);
      prompt.removeEventListener('input', typed);
      // save reads the prompt and the checkbox before it first waits, so the caller may empty them
      // right after dispose.
      if (isKnown && isKept) void save();
      more.remove();
    },
  };
}

function entriesOf({ prompt, answer, outcome }: TranscriptPage['turns'][number]): HTMLElement[] {
  // The blank line makes the outcome a paragraph of its own in richText, unless the answer leaves
  // a code block open.
  const said = outcome ? `${answer}\n\nResult: ${outcome}` : answer;
  return [entry('user', richText(prompt)), entry('assistant', richText(said))].map((element) => {
    copyButton(element);
    return element;
  });
}

export const entry = (role: 'user' | 'assistant', ...content: (Node | string)[]): HTMLElement =>
  make('div', { className: `assistant-entry ${role}` }, ...content);
