// The form at the foot of the chat, in which messages are written. It lives as long as the panel and shows the draft of
// the conversation or the thread that is open.

import { isolated } from '../../../model/isolated.ts';
import { hearAll } from '../../../page/announcement.ts';
import { signButton } from '../../../page/dialog.ts';
import { make } from '../../../page/elements.ts';
import { type RichEditor, richEditor } from '../../../text/page/editor.ts';
import { restoreSelection } from '../../../text/page/selection.ts';
import { conversationName } from '../../naming.ts';
import { toggleGifPicker } from '../gifs/picker.ts';
import { gifPicture } from '../gifs/picture.ts';
import { closeMentions, type MentionSource, offerMentions } from '../mentions/list.ts';
import { ask, type ChatContext, context, contextChanged, me, members, stateChanged, threadId } from '../state.ts';
import { attachmentStrip } from './attachments.ts';
import { changeDraft, type Draft, draftOf, draftsChanged } from './drafts.ts';
import { formatBar } from './format-bar.ts';
import { isReady, send } from './outgoing.ts';
import { composerTools } from './tools.ts';
import { isUploading, upload, uploadsChanged } from './uploads.ts';

export type Selection = { readonly start: number; readonly end: number };
export type Composer = {
  readonly element: HTMLElement;
  focus(): void;
  /** Nothing while the focus is elsewhere. */
  selection(): Selection | undefined;
  /** Takes the focus, too. */
  select(selection: Selection): void;
};

/** In milliseconds, between two signals that somebody writes. */
const typingPause = 2200;

export function makeComposer(): Composer {
  const input = make('div', { className: 'bc-rich-input', spellcheck: true, dir: 'auto' }) as HTMLElement as RichEditor;
  const strip = attachmentStrip();
  const gif = make('div', { className: 'bc-gif-draft', hidden: true });
  const format = formatBar(() => input, mention);
  const tools = composerTools({
    chooseGif: (button) => toggleGifPicker(element, button, (gif) => change({ gif })),
    insert: (emoji) => input._insert(emoji),
    styles: format.element,
  });
  const form = make('form', { className: 'bc-composer' }, strip.element, gif, format.element, input, tools.element);
  // What opens above the form isn't part of it: Enter there sends nothing.
  const element = make('div', { className: 'bc-write' }, form);

  let draft: Draft | undefined;
  let shown: Pick<Draft, 'rich' | 'gif'> | undefined;
  const submit = (): void => {
    if (!draft) return;
    send(draft);
    input.focus({ preventScroll: true });
  };
  const change = (to: Partial<Draft>): void => {
    if (draft) changeDraft(draft, to);
    input.focus({ preventScroll: true });
  };

  function draw(): void {
    element.hidden = !context;
    if (!context) return;
    draft = draftOf(context.id, threadId);
    if (draft.rich !== shown?.rich) {
      closeMentions();
      richEditor(input, draft.rich, { markdown: true, onSubmit: submit });
    }
    if (draft.gif !== shown?.gif) drawGif();
    shown = { rich: draft.rich, gif: draft.gif };
    const placeholder = threadId ? 'Reply in thread' : `Message ${isolated(nameOf(context))}`;
    input.dataset['placeholder'] = placeholder;
    input.ariaLabel = placeholder;
    input.dataset['empty'] = String(!draft.rich.text);
    strip.draw(draft);
    tools.draw({ isUploading: isUploading(draft), isReady: isReady(draft) });
    format.draw();
  }

  function drawGif(): void {
    const chosen = draft?.gif;
    gif.hidden = !chosen;
    if (!chosen) {
      gif.replaceChildren();
      return;
    }
    const remove = signButton('close', 'Remove GIF', () => change({ gif: null }), { className: 'small on-picture' });
    gif.replaceChildren(gifPicture(chosen), remove);
  }

  function mention({ id, name }: { id: string; name: string }): void {
    input._insert(`@${name} `);
    meant(id);
  }
  const meant = (id: string): void => {
    if (draft && !draft.mentions.includes(id)) changeDraft(draft, { mentions: [...draft.mentions, id] });
  };
  const names: MentionSource = {
    longest: 30,
    people: () => members,
    write(name, start, end) {
      restoreSelection(input, start, end);
      input._insert(name);
    },
    chosen: ({ id }) => meant(id),
    place(list) {
      const { left, top } = element.getBoundingClientRect();
      Object.assign(list.style, { left: `${left}px`, bottom: `${innerHeight - top + 8}px` });
    },
  };

  let lastSignal = 0;
  // Heard around the field: in it, the editor would read only afterwards what is written now.
  form.addEventListener('input', ({ target }) => {
    if (!draft || target !== input) return;
    changeDraft(draft);
    void offerMentions(input, names);
    const now = Date.now();
    if (now - lastSignal <= typingPause || !draft.rich.text) return;
    lastSignal = now;
    ask('typing').catch(() => {});
  });
  input.addEventListener('rich-selection', () => format.draw());
  input.addEventListener(
    'paste',
    (event) => {
      const files = [...(event.clipboardData?.files ?? [])];
      if (!files.length) return;
      event.preventDefault();
      void attachPasted(files);
    },
    { capture: true },
  );
  form.addEventListener('submit', (event) => {
    event.preventDefault();
    submit();
  });
  // A press beside the text, too, is meant for it.
  form.addEventListener('mousedown', (event) => {
    if (event.target !== form) return;
    event.preventDefault();
    input.focus();
  });

  hearAll([draftsChanged, uploadsChanged, contextChanged, stateChanged], draw);
  draw();

  return {
    element,
    focus() {
      if (document.activeElement === input) return;
      input.focus({ preventScroll: true });
      // The browser would put the caret before what is half written.
      restoreSelection(input, draft?.rich.text.length ?? 0);
    },
    selection: () =>
      document.activeElement === input ? { start: input.selectionStart, end: input.selectionEnd } : undefined,
    select({ start, end }) {
      input.focus({ preventScroll: true });
      restoreSelection(input, start, end);
    },
  };
}

/** Copied files are attached as they are. A copied picture has no file: the core takes it from the clipboard. */
async function attachPasted(files: readonly File[]): Promise<void> {
  const paths = (await Promise.all(files.map((file) => board.filePath(file)))).filter(Boolean);
  await (paths.length ? upload(paths) : upload(undefined, true));
}

function nameOf(place: ChatContext): string {
  const { kind, name } = place;
  if (kind === 'group') return conversationName(place, me) || 'this group';
  return name || (kind ? 'this person' : 'this board');
}
