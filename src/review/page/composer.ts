// Where comments are written, and the chip that says where the next one goes.

import { edit } from '../../canvas/page/board/edits.ts';
import { boardLeaves } from '../../canvas/page/board/scene.ts';
import { itemLocked } from '../../canvas/page/board/shown.ts';
import { reviewRange } from '../../media/time.ts';
import { limits } from '../../model/scene.ts';
import { hearAll } from '../../page/announcement.ts';
import { byId } from '../../page/elements.ts';
import { nextFrame } from '../../page/frames.ts';
import { uid } from '../../page/ids.ts';
import { run } from '../../page/results.ts';
import { commentsOf, newComment, requireRoomForNotes, setComments } from '../comments.ts';
import { say } from './controls.ts';
import { selectReviewComment } from './feed.ts';
import { duration, pause, playerChanged } from './player.ts';
import { anchor, coverRange, endAnchor, rangeChanged, resumeAnchor, reviewPlayhead } from './range.ts';
import { type Review, review, reviewOpened } from './session.ts';
import { author, reviewLabel, settingsChanged } from './settings.ts';

const field = (): HTMLTextAreaElement => byId('review-text');
const isShared = (): HTMLInputElement => byId('review-shared');

/** Comments that were begun and not posted, by their items: closing a review takes nothing away. */
const drafts = new Map<string, { text: string; shared: boolean; anchor: typeof anchor }>();

function keepDraft(): void {
  if (!review) return;
  const text = field().value;
  if (text.trim()) drafts.set(review.item.id, { text, shared: isShared().checked, anchor });
  else drafts.delete(review.item.id);
}

function resumeDraft({ item }: Review): void {
  const draft = drafts.get(item.id);
  field().value = draft?.text ?? '';
  isShared().checked = draft?.shared ?? true;
  if (draft) resumeAnchor(draft.anchor);
}

function updateReviewDraft(): void {
  if (!review) return;
  const { start, end } = anchor;
  const isRange = typeof end === 'number';
  say(
    byId('review-playhead'),
    'textContent',
    isRange ? `${reviewLabel(start)} – ${reviewLabel(end)}` : reviewLabel(start),
  );
  say(byId('review-range'), 'ariaPressed', String(isRange));
  const place = review.isImage ? 'Comment on image' : isRange ? 'Comment on range' : 'Comment at playhead';
  say(byId('review-context'), 'textContent', place);
}

function postReviewComment(): void {
  if (!review) return;
  const { item, isImage } = review;
  const text = field().value.trim();
  if (!text) throw new Error('Write a comment first.');
  if (itemLocked(item)) throw new Error('Unlock this video before adding comments.');
  const place = isImage ? { start: 0, end: null } : reviewRange(anchor.start, anchor.end, duration());
  requireRoomForNotes(commentsOf(item), limits.comments);
  const shared = isShared().checked;
  const comment = newComment({ author: author(), text, ...place, shared }, uid(), Date.now());
  edit(() => setComments(item, [...commentsOf(item), comment]));
  field().value = '';
  keepDraft();
  endAnchor();
  playerChanged.tell();
  selectReviewComment(comment.id);
}

export function installComposer(): void {
  byId('review-add').addEventListener('click', run(postReviewComment));
  byId('review-playhead').addEventListener('click', reviewPlayhead);
  byId('review-range').addEventListener('click', run(coverRange));
  field().addEventListener('focus', () => (field().value.trim() ? pause() : reviewPlayhead()));
  field().addEventListener(
    'keydown',
    run((event: KeyboardEvent) => {
      if (event.key !== 'Enter' || event.shiftKey || event.isComposing) return;
      event.preventDefault();
      postReviewComment();
    }),
  );
  const work = { draw: updateReviewDraft };
  hearAll([playerChanged, rangeChanged, settingsChanged], () => nextFrame(work));
  for (const input of [field(), isShared()]) input.addEventListener('input', keepDraft);
  rangeChanged.hear(keepDraft);
  boardLeaves.hear(() => drafts.clear());
  reviewOpened.hear((opened) => {
    resumeDraft(opened);
    nextFrame(work);
  });
}
