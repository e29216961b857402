// Where comments are written, and the chip that says where the next one goes.

import { itemLocked } from '../../canvas/page/board/shown.ts';
import { reviewRange } from '../../media/time.ts';
import { limits } from '../../model/scene.ts';
import { hearAll } from '../../page/announcement.ts';
import { byId, update } from '../../page/elements.ts';
import { nextFrame } from '../../page/frames.ts';
import { uid } from '../../page/ids.ts';
import { run } from '../../page/results.ts';
import { commentsOf, newComment, requireRoomForNotes, setComments } from '../comments.ts';
import { type Draft, drafts } from './drafts.ts';
import { selectReviewComment } from './feed.ts';
import { duration, pause, playerChanged } from './player.ts';
import { anchor, coverRange, endAnchor, rangeChanged, resumeAnchor, reviewPlayhead } from './range.ts';
import { editItem, type Review, review, reviewOpened } from './session.ts';
import { author, reviewLabel, settingsChanged } from './settings.ts';

const field = (): HTMLTextAreaElement => byId('review-text');
const isShared = (): HTMLInputElement => byId('review-shared');

/**
 * Keeps the words untrimmed, with the place they are meant for. A field with nothing but blanks
 * passes `undefined`, which removes the draft instead of storing an empty one.
 */
function keepDraft(): void {
  if (!review) return;
  const text = field().value;
  const { start, end } = anchor;
  drafts.keep(review.item.id, text.trim() ? { text, shared: isShared().checked, start, end } : undefined);
}

function resumeDraft({ item }: Review): void {
  // Without a draft this spreads `undefined`, which gives an empty object, and the defaults apply.
  const { text = '', shared = true, start = 0, end } = { ...drafts.all()[item.id] } as Partial<Draft>;
  field().value = text;
  isShared().checked = shared;
  // Comes last, because a change of the range runs `keepDraft`, which reads the field and the box.
  // Without words there is no place to go back to.
  if (text) resumeAnchor({ start, end });
}

function updateReviewDraft(): void {
  // The review may have closed between the call of `nextFrame` and the frame.
  if (!review) return;
  const { start, end } = anchor;
  const isRange = typeof end === 'number';
  update(byId('review-playhead'), {
    textContent: isRange ? `${reviewLabel(start)} – ${reviewLabel(end)}` : reviewLabel(start),
  });
  update(byId('review-range'), { ariaPressed: String(isRange) });
  const place = review.isImage ? 'Comment on image' : isRange ? 'Comment on range' : 'Comment at playhead';
  update(byId('review-context'), { textContent: place });
}

/**
 * Whatever can refuse the comment throws before the edit, so a refused text stays in the field,
 * and its draft in the storage.
 */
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
  // The list is read from `to`, the item that `editItem` hands over, and not from the `item`
  // above.
  editItem((to) => setComments(to, [...commentsOf(to), comment]));
  field().value = '';
  // Setting the value in code fires no `input` event, so the draft has to be dropped by hand.
  keepDraft();
  endAnchor();
  playerChanged.tell();
  selectReviewComment(comment.id);
}

export function installComposer(): void {
  byId('review-add').addEventListener('click', run(postReviewComment));
  byId('review-playhead').addEventListener('click', reviewPlayhead);
  byId('review-range').addEventListener('click', run(coverRange));
  // Words that are already there keep their place, and the video only stops. An empty field takes
  // the playhead as its place.
  field().addEventListener('focus', () => (field().value.trim() ? pause() : reviewPlayhead()));
  field().addEventListener(
    'keydown',
    run((event: KeyboardEvent) => {
      // While an input method is composing, Enter accepts its suggestion and must not post half a
      // word.
      if (event.key !== 'Enter' || event.shiftKey || event.isComposing) return;
      event.preventDefault();
      postReviewComment();
    }),
  );
  hearAll([playerChanged, rangeChanged, settingsChanged], () => nextFrame(updateReviewDraft));
  for (const input of [field(), isShared()]) input.addEventListener('input', keepDraft);
  rangeChanged.hear(keepDraft);
  reviewOpened.hear((opened) => {
    resumeDraft(opened);
    nextFrame(updateReviewDraft);
  });
}
