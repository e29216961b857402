// The comments and drawings of the item in review as marks on its timeline.

import { byId } from '../../page/elements.ts';
import { nextFrame } from '../../page/frames.ts';
import { commentEntry, drawingEntry } from '../markers.ts';
import { drawingsOn } from './drawings.ts';
import { activeComment, jumpReview, notes, reviewRendered } from './feed.ts';
import { timelineStrip } from './marks.ts';
import { duration, playerChanged } from './player.ts';
import { review, reviewClosed } from './session.ts';
import { reviewLabel } from './settings.ts';

export function installTimeline(): void {
  const strip = timelineStrip(byId('review-markers'), {
    label: reviewLabel,
    isChosen: ({ id }) => id === activeComment,
    jumpTo: ({ kind, start, id }) => jumpReview(start, kind === 'comment' ? id : undefined, kind === 'drawing'),
  });
  const work = (): void => {
    // Without a review the strip is given an empty list; drawingsOn needs the item of an open one.
    const entries = review ? [...notes.map(commentEntry), ...drawingsOn(review.item).map(drawingEntry)] : [];
    strip.show(entries, duration());
  };
  const soon = (): void => nextFrame(work);
  reviewRendered.hear(soon);
  reviewClosed.hear(strip.close);
  // Loop and theater clicks also tell playerChanged, yet marks depend on the length alone. A
  // repaint is asked for when the length differs from the last one seen, such as from undefined to
  // 12.
  let known: number | undefined;
  playerChanged.hear(() => {
    if (duration() !== known) soon();
    known = duration();
  });
  // Observing also reports once at the start, so the strip is first filled without waiting for a
  // change.
  new ResizeObserver(soon).observe(byId('review-markers'));
}
