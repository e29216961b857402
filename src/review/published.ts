// Reviews that were published as links, and what each of them covers.

/** A review link as the links service lists it. */
export type PublishedReview = {
  readonly status: string;
  /** Seconds since the epoch. */
  readonly expires_at: number;
  readonly sourceIds: readonly string[];
  readonly groupIds: readonly string[];
};

/** The first published, unexpired review that covers all the given groups or all the given items. */
export function sharedReview<R extends PublishedReview>(
  reviews: readonly R[],
  itemIds: readonly string[] = [],
  groupIds: readonly string[] = [],
  now: number,
): R | undefined {
  const covers = (held: readonly string[], asked: readonly string[]) =>
    asked.length > 0 && asked.every((id) => held.includes(id));
  return reviews.find(
    (review) =>
      review.status === 'published' &&
      review.expires_at * 1000 > now &&
      (covers(review.groupIds, groupIds) || covers(review.sourceIds, itemIds)),
  );
}
