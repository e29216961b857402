// The bridge object `fileReview` of the window that asks about large files.

import { type BridgeObject, plain } from '../bridge/bridge.ts';
import type { FileReview } from '../imports/file-policy.ts';

export const fileReviewBridge = {
  config: plain<[], (FileReview & { id: string })[]>('assistant-import-review-config'),
  /** The ids of the files that the user wants. */
  answer: plain<[ids: string[]], void>('assistant-import-review-answer'),
};

declare global {
  const fileReview: BridgeObject<typeof fileReviewBridge>;
}
