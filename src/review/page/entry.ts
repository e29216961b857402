// The way into a review. What it needs comes later, as most boards open without one.

import { openers } from '../../canvas/page/view/focus.ts';
import { groupReviews } from '../../canvas/page/view/groups.ts';
import type { Item } from '../../model/scene.ts';
import { later } from '../../page/later.ts';
import { run } from '../../page/results.ts';

export const review = later(
  () => import('./review.ts'),
  ({ installReview }) => installReview(),
);

export function installReviewEntry(): void {
  const open = async (item: Item): Promise<void> => (await review()).openReview(item);
  openers.add((item) => {
    if (item.type === 'video') run(() => open(item))();
    return item.type === 'video';
  });
  groupReviews.add((group) => run(async () => (await review()).openGroupReview(group))());
}
