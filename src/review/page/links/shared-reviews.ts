// The account's review links, as they were last listed, and what of the board they cover.

import { scene } from '../../../canvas/page/board/scene.ts';
import { groupSelection, selected } from '../../../canvas/page/board/selection.ts';
import { idsOf } from '../../../model/ids.ts';
import { members } from '../../../model/layout.ts';
import { announcement } from '../../../page/announcement.ts';
import { call } from '../../../page/results.ts';
import { toast } from '../../../page/toast.ts';
import { isActive, type PublishedReview, sharedReview } from '../../published.ts';

export let sharedReviews: readonly PublishedReview[] = [];
export const sharedReviewsChanged = announcement();

/** In milliseconds. */
const patience = 5000;
let lastAsked = -Infinity;
export const sinceListed = (): number => performance.now() - lastAsked;
/** The newest list or publish counts, in whatever order the answers come. */
let newest = 0;

export function setSharedReviews(reviews: readonly PublishedReview[]): void {
  newest++;
  if (JSON.stringify(reviews) === JSON.stringify(sharedReviews)) return;
  sharedReviews = reviews;
  coverItems();
}

/** The first active link that shows an item, by the item. */
let covered: ReadonlyMap<string, PublishedReview> = new Map();

/** Links end by themselves: what they cover is looked up anew from time to time. */
export function coverItems(): void {
  const active = sharedReviews.filter((review) => isActive(review, Date.now()));
  covered = new Map(active.toReversed().flatMap((review) => review.sourceIds.map((id) => [id, review])));
  sharedReviewsChanged.tell();
}

/** Fails with a sentence. */
export async function listReviews(): Promise<readonly PublishedReview[]> {
  lastAsked = performance.now();
  const asked = ++newest;
  const reviews = await call(board.reviewShare('list'));
  if (asked === newest) setSharedReviews(reviews);
  return reviews;
}

/** A list that can't be had stays as it was. */
export async function refreshSharedReviews(isForced = false): Promise<void> {
  if (isForced || sinceListed() >= patience) await listReviews().catch(() => {});
}

export const reviewOfItem = (id: string): PublishedReview | undefined => covered.get(id);

function reviewOf(items: readonly string[], groups: readonly string[]): PublishedReview | undefined {
  if (!covered.size) return undefined;
  // Most boards hold far more than any link shows.
  const isPossible = groups.length > 0 || items.every((id) => covered.has(id));
  return isPossible ? sharedReview(sharedReviews, items, groups, Date.now()) : undefined;
}

export const reviewOfSelection = (): PublishedReview | undefined => reviewOf([...selected], [...groupSelection]);
export const reviewOfGroup = (id: string): PublishedReview | undefined =>
  covered.size ? reviewOf(idsOf(members(scene, id)), [id]) : undefined;

export async function copyExistingReview(id: string): Promise<void> {
  try {
    await call(board.reviewShare('copy', { id }));
    toast('Shared review link copied.');
  } finally {
    void refreshSharedReviews(true);
  }
}
