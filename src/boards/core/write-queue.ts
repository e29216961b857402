// The one queue for everything that writes a board or puts another in its place, so that no two of them overlap.

import pLimit from 'p-limit';

export const queueWrite = pLimit(1);

/** Resolves when nothing waits any more of what was queued so far. */
export const writesDone = (): Promise<unknown> => queueWrite(() => undefined);
