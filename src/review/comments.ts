// The comments on a video or an image: which of them show, in which order, and what a new one holds. Each list is
// replaced as a whole, as everything is that hangs in a record.

import { type Item, limits, type ReviewComment, type ReviewReply } from '../model/scene.ts';
import { initials } from '../text/initials.ts';

const noteFilters = ['all', 'client', 'internal'] as const;
export type NoteFilter = (typeof noteFilters)[number];

const field = ({ type }: Item) => (type === 'image' ? 'reviewComments' : 'videoComments');

export const commentsOf = (item: Item): readonly ReviewComment[] => item[field(item)] ?? [];

export function setComments(item: Item, comments: readonly ReviewComment[]): void {
  item[field(item)] = comments;
}

export function changeComment(item: Item, id: string, change: Partial<ReviewComment>): void {
  setComments(
    item,
    commentsOf(item).map((comment) => (comment.id === id ? { ...comment, ...change } : comment)),
  );
}

/** One more than these, and the board could no longer be saved. */
export function requireRoomForNotes(notes: readonly unknown[], most: number): void {
  if (notes.length >= most) throw new Error('Too many review notes.');
}

/** Who wrote it and what, within what a board can be saved with. */
const written = (author: string, text: string): { author: string; text: string } => ({
  author: author.trim().slice(0, limits.author) || 'You',
  text: text.trim().slice(0, limits.commentText),
});

type Draft = Required<Pick<ReviewComment, 'author' | 'text' | 'start' | 'end' | 'shared'>>;

export function newComment({ author, text, ...rest }: Draft, id: string, now: number): ReviewComment {
  return { id, ...written(author, text), ...rest, created: now, resolved: false, replies: [], reviewOrigin: 'app' };
}

export const newReply = (author: string, text: string, id: string, now: number): ReviewReply => ({
  id,
  ...written(author, text),
  created: now,
});

const isInternal = ({ shared }: ReviewComment): boolean => shared === false;

/** Does the comment pass the filter for notes? */
function reviewNoteVisible(comment: ReviewComment, filter: NoteFilter = 'all'): boolean {
  if (filter === 'internal') return isInternal(comment);
  if (filter === 'all') return true;
  const { reviewOrigin = comment.id.startsWith('review-') ? 'guest' : 'app' } = comment;
  return !isInternal(comment) && reviewOrigin === 'guest';
}

export const inOrder = (a: ReviewComment, b: ReviewComment): number => a.start - b.start || a.created - b.created;

/** In the order of their times; those at the same time in the order in which they were written. */
export const shownComments = (
  comments: readonly ReviewComment[],
  filter: NoteFilter,
  resolved: boolean,
): ReviewComment[] =>
  comments.filter((comment) => (resolved || !comment.resolved) && reviewNoteVisible(comment, filter)).sort(inOrder);

export const visibility = (comment: ReviewComment): string =>
  isInternal(comment) ? 'Internal' : comment.reviewOrigin === 'guest' ? 'Client' : 'Shared';

/** Whoever gave no name is "You". */
export const authorInitials = (name: string): string => initials(name) || 'Y';
