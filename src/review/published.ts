// Reviews that were published as links, and what each of them covers.

import type { Item } from '../model/scene.ts';

/** For so many days, guests can open a review link. */
export const linkDays = 7;

/** A review link as the online service lists it. Times are seconds since the epoch. */
export type ListedReview = {
  readonly id: string;
  readonly title: string;
  readonly status: 'published' | 'expired' | 'revoked';
  readonly created_at: number;
  readonly expires_at: number;
  /** The board's items that it shows. */
  readonly sourceIds: readonly string[];
  /** Rises with each change of its threads; 0 while there is none. */
  readonly version: number;
};

/** The same with what only the computer that published it knows. */
export type PublishedReview = ListedReview & {
  /** Null when another computer published it. */
  readonly url: string | null;
  readonly groupIds: readonly string[];
};

/** A board's item that is to be published. */
export type ReviewItem = Readonly<Pick<Item, 'id' | 'name' | 'type' | 'assetId' | 'text' | 'thumbnail'>> & {
  /** Its folder. */
  readonly groupId: string | null;
};

export type ReviewFolder = { readonly id: string; readonly name: string; readonly parentId: string | null };

/** A file or a note as guests see it: it stays as it was when it was published. */
export type SnapshotItem = {
  readonly sourceId: string;
  readonly name: string;
  readonly type: ReviewType;
  readonly mime: string;
  /** In bytes; 0 for notes. */
  readonly size: number;
  readonly folderId: string | null;
  readonly note?: string;
  /** A small picture of it, as a data address. */
  readonly still?: string;
};

export const reviewTypes = ['image', 'video', 'pdf', 'note'] as const;
export type ReviewType = (typeof reviewTypes)[number];

export const reviewLimits = { items: 500, title: 150, note: 10_000, still: 100_000 } as const;

/** Extensions of what browsers show without help. */
export const shownByBrowsers = ['.png', '.jpg', '.jpeg', '.gif', '.webp', '.avif', '.bmp', '.mp4', '.webm', '.pdf'];
export const canPublish = (extension: string): boolean => shownByBrowsers.includes(extension.toLowerCase());

/** How far a publish has come, in bytes of media. */
export type PublishProgress = {
  readonly requestId: string;
  readonly phase: 'preparing' | 'uploading' | 'publishing' | 'complete';
  readonly loaded: number;
  readonly total: number;
};

export const isActive = ({ status, expires_at }: Pick<ListedReview, 'status' | 'expires_at'>, now: number): boolean =>
  status === 'published' && expires_at * 1000 > now;

type Covering = Pick<PublishedReview, 'status' | 'expires_at' | 'sourceIds' | 'groupIds'>;

/** The first active review that covers all the given groups or all the given items. */
export function sharedReview<R extends Covering>(
  reviews: readonly R[],
  itemIds: readonly string[] = [],
  groupIds: readonly string[] = [],
  now: number,
): R | undefined {
  const covers = (held: readonly string[], asked: readonly string[]) =>
    asked.length > 0 && asked.every((id) => held.includes(id));
  return reviews.find(
    (review) => isActive(review, now) && (covers(review.groupIds, groupIds) || covers(review.sourceIds, itemIds)),
  );
}
