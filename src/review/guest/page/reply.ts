// Answering a comment, in its card.

import { isolated } from '../../../model/isolated.ts';
import { limits } from '../../../model/scene.ts';
import { byId, make } from '../../../page/elements.ts';
import { uid } from '../../../page/ids.ts';
import type { GuestThread } from '../../links/guests.ts';
import { draftsAt } from '../../page/drafts.ts';
import { nameFirst, say, threadsChanged } from './review.ts';

type Draft = { id: string; text: string };

/** Half-written replies outlive their card, and the page, by their thread. */
const drafts = draftsAt<Draft>(`replies ${location.pathname}`);
const replies = new Map(Object.entries(drafts.all()) as [thread: string, draft: Draft][]);
/** The thread whose reply is just being begun. */
let begun: string | undefined;

export const isReplying = (thread: string): boolean => replies.has(thread);

export function beginReply(thread: string): void {
  if (isReplying(thread)) return;
  replies.set(thread, { id: uid(), text: '' });
  begun = thread;
  threadsChanged.tell();
}

export function replyForm(thread: GuestThread): HTMLElement {
  const draft = replies.get(thread.id)!;
  const box = make('textarea', {
    ...{ value: draft.text, maxLength: limits.commentText, rows: 2, dir: 'auto' },
    ...{ placeholder: 'Reply…', ariaLabel: `Reply to ${isolated(thread.author)}` },
  });
  // The card is drawn anew when others write, too: only who was writing here goes on here.
  const { activeElement: focus } = document;
  const isWriting = begun === thread.id || (focus instanceof HTMLElement && focus.dataset['thread'] === thread.id);
  if (isWriting) begun = undefined;
  box.dataset['thread'] = thread.id;
  // On a phone, the place where one says it otherwise is out of sight.
  const name = byId<HTMLInputElement>('name');
  const who = make('input', {
    maxLength: limits.author,
    placeholder: 'Your name',
    ariaLabel: 'Your name',
    dir: 'auto',
  });
  who.hidden = !!name.value.trim();
  const failure = make('p', { className: 'field-error', role: 'alert', hidden: true });
  const post = make('button', { type: 'submit', className: 'small primary' }, 'Reply');
  const form = make('form', { className: 'answer' }, box, who, failure, post);
  box.addEventListener('input', () => {
    draft.text = box.value;
    drafts.keep(thread.id, box.value.trim() ? draft : undefined);
  });
  who.addEventListener('input', () => {
    name.value = who.value;
    name.dispatchEvent(new Event('input'));
  });
  form.addEventListener('submit', async (event) => {
    event.preventDefault();
    if (!box.value.trim() || post.disabled) return;
    const fail = (sentence: string): void => {
      failure.textContent = sentence;
      failure.hidden = false;
    };
    if (!name.value.trim()) {
      fail(nameFirst);
      who.hidden = false;
      who.focus();
      return;
    }
    post.disabled = true;
    try {
      const { value: text } = box;
      await say({ id: draft.id, thread: thread.id, author: name.value, text });
      // Who has gone on writing meanwhile keeps it all, and may send it again in the place of this.
      if (draft.text === text) {
        replies.delete(thread.id);
        drafts.keep(thread.id);
      }
      threadsChanged.tell();
    } catch (error) {
      fail((error as Error).message);
    } finally {
      post.disabled = false;
    }
  });
  if (isWriting) queueMicrotask(() => box.focus());
  return form;
}
