// Review links on the board's page: publishing them, seeing what they cover, and taking in what guests say.

import { boardLoaded } from '../../../canvas/page/board/scene.ts';
import { installSharedBadges } from './badges.ts';
import { installShareDialog } from './share-dialog.ts';
import { refreshSharedReviews, setSharedReviews } from './shared-reviews.ts';
import { installReviewSync } from './sync.ts';

export { openReviewLinks } from './links-dialog.ts';
export { openShareReview } from './share-dialog.ts';

export function installReviewLinks(): void {
  installShareDialog();
  installSharedBadges();
  installReviewSync();
  void refreshSharedReviews();
  addEventListener('focus', () => void refreshSharedReviews());
  // Its menu says which link shows the selection.
  addEventListener('contextmenu', () => void refreshSharedReviews());
  boardLoaded.hear(() => void refreshSharedReviews(true));
  // Another account has links of its own.
  board.onTestUserIdentity(() => {
    setSharedReviews([]);
    void refreshSharedReviews(true);
  });
}
