// What the board's page asks of the core about imports: by action, what is sent and what comes back.

import type { ImportResult } from '../media/incoming.ts';
import type { Provider } from './hosts.ts';
import type { SharedReview } from './review-comments.ts';
import type { SharedLink } from './shared-file.ts';

export type ImportRequests = {
  /**
   * Downloads what a link shares; a reviewed video comes with its comments. `board.onProjectProgress` tells of it under
   * the `progressId`.
   */
  source(of: { source: SharedLink<Provider>; progressId: string }): ImportResult & { frameio?: SharedReview };
  /** Its medium is on the board, and the board saved. Answers when the board's place has the file, too. */
  'source-complete'(of: { assetId: string; progressId: string }): true;
  /** Its medium is not on the board. With `mayReturn` an undo can bring it back, until the application ends. */
  'source-drop'(of: { assetId: string; mayReturn?: boolean }): true;
  /** What the review of an imported video says now. `fileId` is the one that came with it. */
  'frame-comments'(of: { source: { url: string }; assetId: string; fileId: string }): SharedReview;
};
