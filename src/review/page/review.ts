// Review of a video or a picture, put to work on the board's page. Others open it with `openReview`, go to a moment of it
// with `jumpReview`, and hear `reviewOpened` and `reviewClosed`.

import { press } from '../../canvas/page/board/command-table.ts';
import { setSelection } from '../../canvas/page/board/selection.ts';
import { modes } from '../../canvas/page/gestures/order.ts';
import { reviewers } from '../../canvas/page/panels/review-badge.ts';
import { closers } from '../../canvas/page/view/focus.ts';
import { byId } from '../../page/elements.ts';
import { call, run } from '../../page/results.ts';
import { installComposer } from './composer.ts';
import { installReviewDrawings } from './drawings.ts';
import { installFeed } from './feed.ts';
import { installFullscreen } from './fullscreen.ts';
import { installGroupReview } from './group.ts';
import { installReviewMenu } from './menu.ts';
import { reviewMode } from './mode.ts';
import { installOverlays } from './overlays.ts';
import { installPlayer } from './player.ts';
import { installRange } from './range.ts';
import { closeReview, installSession, openReview, review } from './session.ts';
import { installReviewSettings } from './settings.ts';
import { installTimeline } from './timeline.ts';
import { installTransport } from './transport.ts';

export { jumpReview, renderReview, selectReviewComment } from './feed.ts';
export { openGroupReview, showGroupReview } from './group.ts';
export { closeReview, fitReview, openReview, reviewClosed, reviewOpened } from './session.ts';

/**
 * To be called once, when the page has its elements: each call adds all the listeners again, and a
 * missing element would stop it halfway.
 */
export function installReview(): void {
  reviewers.add({ open: openReview });
  installSession();
  installReviewSettings();
  // Media events don't bubble, so the player listens on the container of all items in the capture
  // phase. That also covers videos that are added later.
  installPlayer(document.getElementById('items')!);
  installRange();
  installFeed();
  installReviewDrawings();
  installTimeline();
  installTransport();
  installComposer();
  installFullscreen();
  installOverlays();
  installReviewMenu();
  installGroupReview();

  // From here on the board asks the review about presses, keys and the wheel. Without a review
  // open, each of the three declines.
  modes.add(reviewMode);
  // Answers whether there was a review to close. That has to be read first, since closing clears
  // `review`.
  closers.add(() => {
    const isOpen = !!review;
    closeReview();
    return isOpen;
  });

  byId('review-exit').addEventListener('click', closeReview);
  byId('review-download').addEventListener(
    'click',
    run(() => review && call(board.exportAsset(review.item.assetId ?? ''))),
  );
  byId('review-share').addEventListener(
    'click',
    run(() => {
      if (!review) return;
      // A drawing on it may have been selected since.
      setSelection([review.item.id]);
      // The command goes by the selection, so this must follow the line that sets it.
      press('share-review');
    }),
  );
}
