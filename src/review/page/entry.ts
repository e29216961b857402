// The way into a review. What it needs comes later, as most boards open without one.

import { command } from '../../canvas/page/panels/buttons.ts';
import { openers } from '../../canvas/page/view/focus.ts';
import { groupReviews } from '../../canvas/page/view/groups.ts';
import type { Item } from '../../model/scene.ts';
import { later } from '../../page/later.ts';
import { run } from '../../page/results.ts';

export const review = later(
  () => import('./review.ts'),
  ({ installReview }) => installReview(),
);

/** Their commands are there at once, so that no menu has to wait for them. */
const links = later(
  () => import('./links/links.ts'),
  ({ installReviewLinks }) => installReviewLinks(),
);

export function installReviewEntry(): void {
  command('share-review', async () => (await links()).openShareReview());
  command('review-links', async () => (await links()).openReviewLinks());
  const open = async (item: Item): Promise<void> => (await review()).openReview(item);
  openers.add((item) => {
    if (item.type === 'video') run(() => open(item))();
    return item.type === 'video';
  });
  groupReviews.add((group) => run(async () => (await review()).openGroupReview(group))());
}
