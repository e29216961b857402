// The comments beside the review. There may be ten thousand: only those in view are in the page, and each keeps its
// element while it is there.

import { accessChanged, canEdit } from '../../canvas/page/board/access.ts';
import { boardChanged } from '../../canvas/page/board/edits.ts';
import { itemLocked } from '../../canvas/page/board/shown.ts';
import { type Row, rowList } from '../../canvas/page/panels/row-list.ts';
import type { ReviewComment } from '../../model/scene.ts';
import { announcement } from '../../page/announcement.ts';
import { nextFrame } from '../../page/frames.ts';
import { commentsOf, shownComments } from '../comments.ts';
import { type Card, commentCard } from './card.ts';
import { byId, say } from './controls.ts';
import { pause, reviewVideo, seek } from './player.ts';
import { type Review, review, reviewClosed, reviewOpened } from './session.ts';
import { noteFilter, settingsChanged, showsResolved } from './settings.ts';

/** The comments of the item in review that the filters let through, in order. */
export let notes: readonly ReviewComment[] = [];
/** The comment that was chosen last. */
export let activeComment: string | undefined;

/** The feed has been drawn: what else shows comments or drawings follows. */
export const reviewRendered = announcement<Review>();

const feed = (): HTMLElement => byId('review-feed');
const cards = new Map<string, Card>();
/** Of cards that have been seen, with the space below them. */
const heights = new Map<string, number>();
const usualHeight = 132;
const heightOf = (id: string): number => heights.get(id) ?? usualHeight;

let show: (rows: readonly Row[]) => void;
let rows: readonly Row[] = [];

/** Shows the comments as they stand. */
export function renderReview(): void {
  if (!review) return;
  const { item } = review;
  const all = commentsOf(item);
  notes = shownComments(all, noteFilter(), showsResolved());
  rows = notes.map(({ id }, at) => ({
    key: id,
    get height() {
      return heightOf(id);
    },
    make: () => elementOf(id),
    draw: () => drawCard(notes[at]!),
  }));
  say(byId('review-count'), 'textContent', notes.length ? String(notes.length) : '');
  say(byId('review-name'), 'textContent', item.name);
  const hasResolved = !notes.length && !showsResolved() && shownComments(all, noteFilter(), true).length > 0;
  const empty = byId('review-empty');
  empty.hidden = notes.length > 0;
  say(
    empty,
    'textContent',
    hasResolved ? 'No unresolved comments.' : 'A thought, a small fix, a fresh idea. Leave the first comment below.',
  );
  byId('review-show-resolved').hidden = !hasResolved;
  byId('review-add').disabled = !isEditable();
  show(rows);
  reviewRendered.tell(review);
}

export const isEditable = (): boolean => !!review && canEdit() && !itemLocked(review.item);

/** Shows the moment of a comment or a drawing, and chooses the comment. */
export function jumpReview(start: number, id?: string): void {
  if (reviewVideo()) {
    pause();
    seek(start);
  }
  if (id) selectReviewComment(id);
}

export function selectReviewComment(id: string): void {
  activeComment = id;
  renderReview();
  wanted = { id, until: performance.now() + 400 };
  reveal(id);
}

/** A chosen card may lie among others whose height isn't known yet: it is followed until they have settled. */
let wanted: { readonly id: string; readonly until: number } | undefined;

/** Scrolls by the least that shows the whole card. */
function reveal(id: string): void {
  const at = notes.findIndex((note) => note.id === id);
  if (at < 0) return;
  const list = feed();
  const top = topOf(at);
  const bottom = top + heightOf(id);
  if (bottom > list.scrollTop + list.clientHeight) list.scrollTop = bottom - list.clientHeight;
  if (top < list.scrollTop) list.scrollTop = top;
}

function elementOf(id: string): HTMLElement {
  const known = cards.get(id);
  if (known?.isWriting()) return known.element;
  if (cards.size > 200)
    for (const [each, card] of cards) if (!card.element.isConnected && !card.isWriting()) cards.delete(each);
  const card = commentCard(review!.item, id, () => {
    const comment = notes.find((note) => note.id === id);
    if (comment) jumpReview(comment.start, id);
  });
  cards.set(id, card);
  card.element.dataset['comment'] = id;
  measured.observe(card.element);
  return card.element;
}

function drawCard(comment: ReviewComment): void {
  const isActive = comment.id === activeComment;
  cards.get(comment.id)?.draw(comment, { isActive, isEditable: isEditable() });
}

/** Before the frame is shown, cards make room for each other, and what is in view stays where it is. */
const measured = new ResizeObserver((entries) => {
  const first = topmost();
  const before = topOf(first);
  let isNew = false;
  for (const { target, borderBoxSize } of entries) {
    const id = (target as HTMLElement).dataset['comment']!;
    const height = borderBoxSize[0]!.blockSize;
    if (!height || heightOf(id) === height) continue;
    heights.set(id, height);
    isNew = true;
  }
  if (!isNew) return;
  show(rows);
  if (wanted && performance.now() < wanted.until) reveal(wanted.id);
  else feed().scrollTop += topOf(first) - before;
});

function topOf(at: number): number {
  let top = 0;
  for (let i = 0; i < at; i++) top += heightOf(notes[i]!.id);
  return top;
}

/** The first card in view. */
function topmost(): number {
  let top = -feed().scrollTop;
  return Math.max(
    0,
    notes.findIndex(({ id }) => (top += heightOf(id)) > 0),
  );
}

export function installFeed(): void {
  show = rowList(feed());
  const work = { draw: renderReview };
  const soon = (): void => nextFrame(work);
  settingsChanged.hear(soon);
  accessChanged.hear(soon);
  boardChanged.hear(soon);
  reviewOpened.hear(() => {
    activeComment = undefined;
    feed().scrollTop = 0;
    renderReview();
  });
  reviewClosed.hear(() => {
    show((rows = notes = []));
    cards.clear();
    heights.clear();
  });
  byId('review-show-resolved').addEventListener('click', () => byId('review-resolved').click());
}
