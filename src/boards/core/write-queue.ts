// The one queue for everything that writes a board or puts another in its place, so that no two of them overlap.

let last: Promise<unknown> = Promise.resolve();

/** Runs the job when those before it have ended, however they ended, and answers as it does. */
export function queueWrite<T>(job: () => Promise<T>): Promise<T> {
  const result = last.then(job);
  last = result.catch(() => undefined);
  return result;
}

/** Resolves when nothing waits any more of what was queued so far. */
export const writesDone = (): Promise<unknown> => last;
