// What has been said about the file that shows. There may be thousands of comments.

import { timeLabel } from '../../../media/time.ts';
import { hearAll } from '../../../page/announcement.ts';
import { byId, make } from '../../../page/elements.ts';
import { nextFrame } from '../../../page/frames.ts';
import { icon } from '../../../page/icons.ts';
import type { Row } from '../../../page/row-list.ts';
import { authorInitials } from '../../comments.ts';
import type { GuestThread } from '../../links/guests.ts';
import { type CardList, cardHeight, cardList } from '../../page/card-list.ts';
import { jumpTo } from './playback.ts';
import { beginReply, isReplying, replyForm } from './reply.ts';
import { choose, chosen, commentsOn, file, fileShown, shown, threadsChanged } from './review.ts';

/**
 * Hidden from screen readers, as the full name stands beside it wherever it is used.
 */
const avatar = (author: string, origin: GuestThread['origin']): HTMLElement =>
  make('span', { className: origin === 'app' ? 'who team' : 'who', ariaHidden: 'true' }, authorInitials(author));

/**
 * Builds a card from the thread, the choice and the open reply. Whatever else it comes to depend
 * on must also go into the look in row, or a change of it won't be drawn.
 */
function card(thread: GuestThread): HTMLElement {
  const { id, author, text, time, end_time: end, origin, resolved, strokes } = thread;
  const at = make('button', { type: 'button', className: 'at', title: 'Go to this moment' });
  at.textContent = end === null ? timeLabel(time) : `${timeLabel(time)} – ${timeLabel(end)}`;
  // The type of the file isn't part of the look; that is why the drawn cards are forgotten when
  // another file shows.
  at.hidden = file().type !== 'video';
  const answer = make('button', { type: 'button' }, 'Reply');
  answer.addEventListener('click', () => beginReply(id));
  const acts = make('footer', {}, answer);
  if (resolved) acts.append(make('span', {}, icon('check'), 'Resolved'));
  if (strokes.length > 2) acts.append(make('span', {}, icon('pen'), 'Drawing'));
  const said = make(
    'div',
    {},
    make('header', {}, make('strong', { dir: 'auto' }, author), at),
    make('p', { dir: 'auto' }, text),
    ...thread.replies.map((reply) =>
      make(
        'div',
        { className: 'reply' },
        avatar(reply.author, reply.origin),
        make('div', {}, make('strong', { dir: 'auto' }, reply.author), make('p', { dir: 'auto' }, reply.text)),
      ),
    ),
    acts,
  );
  if (isReplying(id)) said.append(replyForm(thread));
  const inside = make('div', { className: 'comment' }, avatar(author, origin), said);
  inside.classList.toggle('resolved', resolved);
  inside.classList.toggle('active', id === chosen);
  const element = make('div', { role: 'listitem' }, inside);
  element.dataset['key'] = id;
  // A click anywhere on the card goes to its moment, the time button included. Other buttons and
  // the reply form keep their clicks, and marking text to copy it doesn't count as one.
  element.addEventListener('click', ({ target }) => {
    const isControl = (target as Element).closest('button:not(.at), textarea, form');
    if (!isControl && !getSelection()?.toString()) jumpTo(id);
  });
  return element;
}

let list: CardList;
/** How each card was drawn last: one that stays the same keeps its element, with what is being written in it. */
const drawn = new Map<string, { look: string; element: HTMLElement }>();

/**
 * Made for each comment at each draw, so it builds no elements itself; the list asks for them
 * through make. The look is compared as text, so a new thread object with the same content counts
 * as unchanged.
 */
function row(thread: GuestThread): Row {
  const { id } = thread;
  const look = JSON.stringify([thread, id === chosen, isReplying(id)]);
  const known = drawn.get(id);
  const element = known?.look === look ? known.element : undefined;
  return {
    key: id,
    get height() {
      return cardHeight(id);
    },
    make() {
      // A card that is asked for again with the same look gets its old element back, with anything
      // written in it.
      const made = element ?? card(thread);
      drawn.set(id, { look, element: made });
      list.measure(made);
      return made;
    },
    draw(shownNow) {
      const last = drawn.get(id);
      if (last?.look === look) return;
      const next = card(thread);
      drawn.set(id, { look, element: shownNow });
      // Only the inside is exchanged, so the list keeps the element it holds. The click handler on
      // that element still fits, as it needs nothing but the id.
      shownNow.replaceChildren(...next.childNodes);
    },
  };
}

/** A field that is drawn anew would end what is being composed in it. */
let isComposing = false;

function draw(): void {
  if (isComposing) return;
  // By their time in the file; those at the same time by when they were made.
  const comments = commentsOn(shown).sort((a, b) => a.time - b.time || a.created_at - b.created_at);
  byId('count').textContent = comments.length ? String(comments.length) : '';
  byId('nothing').hidden = comments.length > 0;
  list.show(comments.map(row));
}

export function installFeed(): void {
  // Has to come before the first draw, as drawing and measuring both use the list.
  list = cardList(byId('feed'));
  hearAll([threadsChanged, fileShown], () => nextFrame(draw));
  for (const type of ['compositionstart', 'compositionend'])
    byId('feed').addEventListener(type, () => {
      // Draws that fall into a composition are skipped, so the one asked for at its end catches up
      // on them.
      isComposing = type === 'compositionstart';
      nextFrame(draw);
    });
  let last: string | undefined;
  threadsChanged.hear(() => {
    // Scrolls only when the choice has changed, so that a new comment from someone else doesn't
    // pull the reader back. The choice is looked at again in the frame, as it may have been
    // cleared by then.
    if (chosen && chosen !== last) nextFrame(() => chosen && list.reveal(chosen));
    last = chosen;
  });
  fileShown.hear(() => {
    // Cards of the last file are let go, and the new file is read from its top.
    drawn.clear();
    byId('feed').scrollTop = 0;
  });
  byId('feed').addEventListener('keydown', ({ key }) => {
    // During a composition, Escape belongs to the input method and must not clear the choice.
    if (key === 'Escape' && !isComposing) choose(undefined);
  });
}
