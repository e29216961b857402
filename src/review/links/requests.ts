// What the board's page asks of the core about review links.

import type { PublishedReview, ReviewFolder, ReviewItem } from '../published.ts';
import type { OperationResult, Thread, ThreadOperation } from './threads.ts';

type One = { readonly id: string };

export type ReviewActions = {
  publish(data: {
    readonly title: string;
    readonly items: readonly ReviewItem[];
    readonly folders?: readonly ReviewFolder[];
    readonly groupIds?: readonly string[];
    /** The page's name for this publish: its progress is told with it. */
    readonly requestId: string;
  }): PublishedReview & { readonly url: string };
  list(): PublishedReview[];
  /** Whether links only open on this computer, and whether the user owns the workspace and can change that. */
  reach(): { isOnlyHere: boolean; isOwner: boolean };
  revoke(data: One): boolean;
  'send-threads'(data: One & { readonly operations: readonly ThreadOperation[] }): {
    results: OperationResult[];
    comments: Thread[];
  };
  threads(data: One): { comments: Thread[] };
  copy(data: One): boolean;
  open(data: One): boolean;
};
