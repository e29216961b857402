// Whoever waits for the online service, or for the host of a board, learns within a few seconds that it doesn't answer, and
// decides whether to go on without it. Meanwhile it is asked again: a line that has fallen silent stays so, and the next one
// may be well.

import { setTimeout as wait } from 'node:timers/promises';
import { type Api, statusOf } from './api.ts';
import { isLate } from './cloud-fetch.ts';

/** In milliseconds, without a sign of the service. */
const patience = 4000;
/** In milliseconds, before a call is given up for another: at first, and at most. What is slow gets more each time. */
const [first, last] = [3000, 30_000];
const pause = 1000;

/** One call: it ends with the signal, or after so many milliseconds of silence, and says when it hears something. */
export type Attempt = { readonly signal: AbortSignal; readonly longest: number; heard(): void };

/** Makes a call, and once more when nobody has answered. */
export type Line<By = Api> = <T>(call: (by: By) => Promise<T>) => Promise<T>;

/** Of the online service. */
export const orWithout = <T, Choice>(
  api: Api,
  work: (line: Line) => Promise<T>,
  choose: (heard: AbortSignal) => Promise<Choice>,
): Promise<T | Choice> =>
  unlessSilent<T, Choice>((line) => work((call) => line((attempt) => call(heardBy(api, attempt)))), choose);

/**
 * Answers what `work` has found out, or what the user chooses. `choose` is taken back by its signal as soon as something is
 * heard.
 */
export function unlessSilent<T, Choice>(
  work: (line: Line<Attempt>) => Promise<T>,
  choose: (heard: AbortSignal) => Promise<Choice>,
): Promise<T | Choice> {
  const over = new AbortController();
  const { signal } = over;
  let question: AbortController | undefined;
  const takeBack = (): void => {
    question?.abort();
    question = undefined;
  };
  return new Promise<T | Choice>((resolve, reject) => {
    const timer = setTimeout(() => {
      const mine = (question = new AbortController());
      choose(mine.signal).then((choice) => mine.signal.aborted || resolve(choice), reject);
    }, patience);
    signal.addEventListener('abort', () => {
      clearTimeout(timer);
      takeBack();
    });
    const heard = (): void => {
      takeBack();
      if (!signal.aborted) timer.refresh();
    };
    const attempt = async <A>(call: (by: Attempt) => Promise<A>, longest = first): Promise<A> => {
      try {
        return await call({ heard, signal, longest });
      } catch (error) {
        const isSilent = isLate(error) || isLate((error as Error).cause);
        if (signal.aborted || statusOf(error) !== undefined || !(isSilent || question)) throw error;
        if (!isSilent) await wait(pause, undefined, { signal });
        return attempt(call, Math.min(last, 1.5 * longest));
      }
    };
    work((call) => attempt(call)).then(resolve, reject);
  }).finally(() => over.abort());
}

const heardBy =
  (api: Api, { heard, ...options }: Attempt): Api =>
  async (route, own) => {
    const answer = await api(route, { ...own, ...options });
    heard();
    const parts = new TransformStream<Uint8Array, Uint8Array>({
      transform(part, next) {
        heard();
        next.enqueue(part);
      },
    });
    return answer.body ? new Response(answer.body.pipeThrough(parts), answer) : answer;
  };
