// Whoever waits for the online service, or for the host of a board, learns within a few seconds that it doesn't answer, and
// decides whether to go on without it. Meanwhile it is asked again: a line that has fallen silent stays so, and the next one
// may be well.

import { type Api, statusOf } from './api.ts';
import { isLate } from './cloud-fetch.ts';
import { endingWith } from './steadily.ts';

/** In milliseconds, without a sign of the service. */
const patience = 4000;
/**
 * In milliseconds: how long a call says nothing before another one is made beside it, at first and at most, and before it is
 * given up. So a line that answers late is no slower than it is, and one that has died holds nobody up.
 */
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
    const attempt = <A>(call: (by: Attempt) => Promise<A>): Promise<A> => {
      const tries = new Set<AbortController>();
      let next: NodeJS.Timeout | undefined;
      const made = new Promise<A>((resolve, reject) => {
        const begin = (gap: number): void => {
          const mine = endingWith(signal);
          tries.add(mine);
          const later = (wait = gap): void => {
            clearTimeout(next);
            next = setTimeout(() => begin(Math.min(last, 1.5 * gap)), wait);
          };
          later();
          const own = (): void => {
            heard();
            // The others would only share the line with it.
            for (const other of tries) if (other !== mine) other.abort();
            if (!mine.signal.aborted) later();
          };
          call({ heard: own, signal: mine.signal, longest: last }).then(resolve, (error) => {
            tries.delete(mine);
            const isSilent = isLate(error) || isLate((error as Error).cause);
            if (signal.aborted) reject(error);
            if (mine.signal.aborted) return;
            if (statusOf(error) !== undefined || !(isSilent || question)) reject(error);
            else if (!tries.size) later(pause);
          });
        };
        begin(first);
      });
      return made.finally(() => {
        clearTimeout(next);
        for (const each of tries) each.abort();
      });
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
