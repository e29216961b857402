// The comments beside the review. There may be ten thousand.

import { accessChanged, canEdit } from '../../canvas/page/board/access.ts';
import { boardChanged } from '../../canvas/page/board/edits.ts';
import { itemLocked } from '../../canvas/page/board/shown.ts';
import { isolated } from '../../model/isolated.ts';
import type { ReviewComment } from '../../model/scene.ts';
import { announcement, hearAll } from '../../page/announcement.ts';
import { byId, update } from '../../page/elements.ts';
import { nextFrame } from '../../page/frames.ts';
import type { Row } from '../../page/row-list.ts';
import { commentsOf, inOrder, shownComments } from '../comments.ts';
import { type Card, commentCard } from './card.ts';
import { type CardList, cardHeight, cardList } from './card-list.ts';
import { pause, reviewVideo, seek } from './player.ts';
import { isThere, type Review, review, reviewClosed, reviewOpened } from './session.ts';
import { noteFilter, settingsChanged, showsResolved } from './settings.ts';

/** The comments of the item in review that the filters let through, in order. */
export let notes: readonly ReviewComment[] = [];
/** The comment that was chosen last. */
export let activeComment: string | undefined;

/** The feed has been drawn: what else shows comments or drawings follows. */
export const reviewRendered = announcement<Review>();

/**
 * Set by `installFeed`, which therefore has to run before anything is rendered.
 */
let list: CardList;
let rows: readonly Row[] = [];
/** What the rows were made from. */
let made: readonly unknown[] = [];
/**
 * By the ids of their comments. Rows are thrown away and made anew, while a card in which somebody
 * writes has to be found again here.
 */
const cards = new Map<string, Card>();

/** Shows the comments as they stand. */
export function renderReview(): void {
  if (!review) return;
  const { item } = review;
  const all = commentsOf(item);
  const from = [all, noteFilter(), showsResolved()] as const;
  // Compares by identity, so that ten thousand comments are not filtered and sorted for each
  // change on the board. The list of an item must therefore be replaced when it changes: a comment
  // pushed into the same array would not show. What follows below also depends on rights, name and
  // presence, and runs each time.
  if (from.some((part, at) => part !== made[at])) {
    made = from;
    notes = withWritten(shownComments(...from), all);
    rows = notes.map((note) => new CommentRow(note));
  }
  // The second search runs only if the feed is empty and resolved comments are hidden.
  const hasResolved = !notes.length && !showsResolved() && shownComments(all, noteFilter(), true).length > 0;
  const nothing = hasResolved
    ? 'No unresolved comments.'
    : 'A thought, a small fix, a fresh idea. Leave the first comment below.';
  update(byId('review-empty'), { textContent: nothing });
  byId('review-empty').hidden = notes.length > 0;
  byId('review-show-resolved').hidden = !hasResolved;
  update(byId('review-count'), { textContent: String(notes.length) });
  const gone = !isThere(review) && `${isolated(item.name)} was removed from the board. What you post brings it back.`;
  update(byId('review-name'), { textContent: gone || item.name });
  byId('review-name').classList.toggle('gone', !!gone);
  byId<HTMLButtonElement>('review-add').disabled = !isEditable();
  list.show(rows);
  reviewRendered.tell(review);
}

/** A card in which somebody writes stays, whatever the others do with its comment. */
function withWritten(shown: ReviewComment[], all: readonly ReviewComment[]): readonly ReviewComment[] {
  const isIn = (list: readonly ReviewComment[], { id }: ReviewComment) => list.find((other) => other.id === id);
  // `notes` still holds what was shown before this rendering, which is how a card that is about to
  // leave is noticed.
  const written = notes.filter((note) => cards.get(note.id)?.isWriting() && !isIn(shown, note));
  // A comment that was only filtered out comes in its present state, a deleted one as it was last
  // seen. Sorting again puts both back in their places.
  return [...shown, ...written.map((note) => isIn(all, note) ?? note)].sort(inOrder);
}

export const isEditable = (): boolean => !!review && canEdit() && !itemLocked(review.item);

/** Shows the moment of a comment or, from its first frame on, of a drawing, and chooses the comment. */
export function jumpReview(start: number, id?: string, isDrawing = false): void {
  // A picture has no player, so there is only a comment to choose.
  if (reviewVideo()) {
    pause();
    seek(start, isDrawing);
  }
  if (id) selectReviewComment(id);
}

/**
 * Renders at once and not in the next frame, because a comment that was posted a moment ago needs
 * its row before the list can reveal it.
 */
export function selectReviewComment(id: string): void {
  activeComment = id;
  renderReview();
  list.reveal(id);
}

class CommentRow implements Row {
  readonly #note: ReviewComment;

  constructor(note: ReviewComment) {
    this.#note = note;
  }
  get key(): string {
    return this.#note.id;
  }
  get height(): number {
    return cardHeight(this.key);
  }
  make(): HTMLElement {
    const known = cards.get(this.key);
    // The same element goes back in, with the text and the caret that it holds. Other cards are
    // built anew.
    if (known?.isWriting()) return known.element;
    // Scrolling through a long feed would otherwise keep a card for each comment passed. Those in
    // the page and those being written in stay, so there may be more than 200. Deleting from a Map
    // while going through it is allowed.
    if (cards.size > 200)
      for (const [id, card] of cards) if (!card.element.isConnected && !card.isWriting()) cards.delete(id);
    const card = commentCard(this.key, jumpReview);
    card.element.dataset['key'] = this.key;
    cards.set(this.key, card);
    list.measure(card.element);
    return card.element;
  }
  draw(): void {
    const isActive = this.key === activeComment;
    cards.get(this.key)?.draw(this.#note, { isActive, isEditable: isEditable() });
  }
}

export function installFeed(): void {
  list = cardList(byId('review-feed'));
  const soon = (): void => {
    // Nothing is drawn for changes to the board while no review is open.
    if (review) nextFrame(renderReview);
  };
  hearAll([settingsChanged, accessChanged, boardChanged], soon);
  reviewOpened.hear(() => {
    // Before rendering, so that no card is drawn as chosen because of the last review.
    activeComment = undefined;
    byId('review-feed').scrollTop = 0;
    renderReview();
  });
  reviewClosed.hear(() => {
    // An empty `made` differs from whatever comes next, so opening the same item again builds its
    // rows anew.
    notes = rows = made = [];
    cards.clear();
    list.show(rows);
  });
  // Goes through the checkbox itself, so that box, setting and feed can't disagree.
  byId('review-show-resolved').addEventListener('click', () => byId('review-resolved').click());
}
