// One comment in the feed, with its replies and what can be done with it. Its element lives as long as the comment,
// so that a half-typed reply and the focus stay.

import { type Item, limits, type ReviewComment } from '../../model/scene.ts';
import { button, signButton } from '../../page/dialog.ts';
import { make, update } from '../../page/elements.ts';
import { uid } from '../../page/ids.ts';
import { textPainted } from '../../text/page/paint.ts';
import {
  authorInitials,
  changeComment,
  commentsOf,
  newReply,
  requireRoomForNotes,
  setComments,
  visibility,
} from '../comments.ts';
import { drafts } from './drafts.ts';
import { editItem } from './session.ts';
import { author, reviewLabel } from './settings.ts';

type CardState = { readonly isActive: boolean; readonly isEditable: boolean };
export type Card = {
  readonly element: HTMLElement;
  /** Is there a reply that has been begun? */
  isWriting(): boolean;
  draw(comment: ReviewComment, state: CardState): void;
};

const bare = { className: 'small bare' };

export function commentCard(id: string, jumpTo: (start: number, id: string) => void): Card {
  // Set by `draw` alone, so a card has to be drawn before its buttons can work. The handlers read
  // it when they run and so act on what was drawn last.
  let comment: ReviewComment;
  const jump = (): void => jumpTo(comment.start, id);
  const change = (fields: Partial<ReviewComment>): void => editItem((item) => changeComment(item, id, fields));
  // Filters the comments of the item that `editItem` hands over, not of the one last drawn, so
  // changes to other comments are kept.
  const takeAway = (item: Item): void => {
    const others = commentsOf(item).filter((other) => other.id !== id);
    setComments(item, others);
  };

  const avatar = make('span', { className: 'review-avatar', ariaHidden: 'true' });
  const name = make('strong', { className: 'one-line', dir: 'auto' });
  const jumps = 'Jump to comment';
  const time = button('', jump, { className: 'review-chip figure', title: jumps, ariaLabel: jumps });
  const whose = make('span', { className: 'review-visibility hint' });
  const text = make('p', { dir: 'auto' });
  const replies = make('ol');
  const reply = button(
    'Reply',
    () => {
      openReply();
      box!.focus();
    },
    bare,
  );
  // Only `false` counts as internal: a comment without `shared` is taken as shared, and the first
  // click sets it to `false`.
  const share = button('', () => change({ shared: comment.shared === false }), bare);
  const resolve = button('', () => change({ resolved: !comment.resolved }), bare);
  const remove = signButton('close', 'Delete comment', () => editItem(takeAway), { className: 'small' });
  const actions = make('footer', {}, reply, share, resolve, remove);
  const inside = make('div', {}, make('header', {}, avatar, name, whose, time), text, replies, actions);
  // Its height includes the space to the next one.
  const element = make('div', { className: 'review-comment', role: 'listitem' }, inside);
  // A click on the card jumps too, except on a control, which has its own action, or while text is
  // selected, so that copying words doesn't move the video.
  element.addEventListener('click', ({ target }) => {
    if (!(target as Element).closest('button, input, textarea, a') && !getSelection()?.toString()) jump();
  });

  // Defined only while the reply form is open.
  let box: HTMLTextAreaElement | undefined;
  // Does nothing when the form is open, so pressing Reply again keeps the words and only moves the
  // focus.
  function openReply(value = ''): void {
    if (box) return;
    box = make('textarea', {
      value,
      maxLength: limits.commentText,
      placeholder: 'Reply…',
      ariaLabel: 'Reply',
      rows: 2,
      dir: 'auto',
    });
    const post = button('Post reply', postReply, { className: 'small' });
    // Text of spaces alone is no draft: what was kept for this comment is replaced by `undefined`.
    box.addEventListener('input', () => drafts.keep(id, box?.value.trim() ? { text: box.value } : undefined));
    inside.append(make('div', { className: 'review-reply' }, box, post));
  }
  function postReply(): void {
    if (!box?.value.trim()) return;
    const { replies: before = [] } = comment;
    // Checked against the replies last drawn, before the item, the draft or the form is touched.
    requireRoomForNotes(before, limits.replies);
    const replied = { ...comment, replies: [...before, newReply(author(), box.value, uid(), Date.now())] };
    editItem((item) => {
      const others = commentsOf(item);
      // Somebody may have deleted it meanwhile: these words bring it back.
      if (others.some((other) => other.id === id)) changeComment(item, id, { replies: replied.replies });
      else setComments(item, [...others, replied]);
    });
    // The draft and the form go only after the edit. If `editItem` throws, the typed words are
    // still there.
    drafts.keep(id);
    box.parentElement!.remove();
    box = undefined;
  }
  // Spreading a missing draft gives an empty object, so `begun` is undefined and the form stays
  // closed.
  const { text: begun } = { ...drafts.all()[id] };
  if (begun) openReply(begun);

  let drawnReplies: ReviewComment['replies'];
  return {
    element,
    // Focus in an empty box counts as writing, and so does text of spaces alone, though that is
    // neither kept as a draft nor posted.
    isWriting: () => !!box && (!!box.value || box === document.activeElement),
    // Updates the same elements on each call and leaves the reply form alone, so it can run while
    // somebody types.
    draw(next, { isActive, isEditable }) {
      comment = next;
      const { start, end, resolved } = comment;
      element.classList.toggle('resolved', resolved);
      element.classList.toggle('active', isActive);
      update(avatar, { textContent: authorInitials(comment.author) });
      update(name, { textContent: comment.author });
      update(time, {
        textContent: typeof end === 'number' ? `${reviewLabel(start)} – ${reviewLabel(end)}` : reviewLabel(start),
      });
      update(whose, { textContent: visibility(comment) });
      update(text, { textContent: comment.text });
      textPainted.tell(text);
      // Compared by identity: the list is rebuilt only when `replies` is another array. One
      // changed in place would not show.
      if (comment.replies !== drawnReplies) {
        drawnReplies = comment.replies;
        replies.replaceChildren(
          ...(comment.replies ?? []).map((each) =>
            make('li', {}, make('strong', { dir: 'auto' }, each.author), make('p', { dir: 'auto' }, each.text)),
          ),
        );
        textPainted.tell(replies);
      }
      actions.hidden = !isEditable;
      const isInternal = comment.shared === false;
      // A guest's own thread can't be made internal from here, so the button is hidden for it.
      share.hidden = comment.reviewOrigin === 'guest';
      update(share, { textContent: isInternal ? 'Share with client' : 'Make internal' });
      share.title = isInternal
        ? 'Show this thread and its replies in the browser review'
        : 'Keep this thread and its replies internal';
      update(resolve, { textContent: resolved ? 'Reopen' : 'Resolve' });
    },
  };
}
