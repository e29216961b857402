// Work that one run does for many.

import pLimit, { type LimitFunction } from 'p-limit';

/** Each run serves everybody who has asked before it began. It begins when the last one has ended, and may have failed. */
export function oneForAll<T>(run: () => Promise<T>, inTurn: LimitFunction = pLimit(1)): () => Promise<T> {
  let next: Promise<T> | undefined;
  return () => {
    next ??= inTurn(() => {
      next = undefined;
      return run();
    });
    return next;
  };
}
