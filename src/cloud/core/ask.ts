// Calls to the online service by their rows in routes.ts:  await ask(api, boardRoutes.board, { board: id })
// Nothing else makes a call again whose answer was lost, but for what goes on with the rest of a file (whole-file.ts) and
// asks the user meanwhile (or-without.ts).

import { randomUUID } from 'node:crypto';
import { setTimeout as wait } from 'node:timers/promises';
import { address, type Exchange, idHeader, type Named, type Route } from '../../bridge/route.ts';
import { TooLarge } from '../../core/within.ts';
import { type Api, type ApiOptions, isPassing, statusOf } from './api.ts';
import { isLate, readAnswer, Unanswered, unreachable } from './cloud-fetch.ts';

/** Values of the path, `query` and `body` in one record. Bytes may be chosen anew each time that they go. */
type Sent<Path extends string, Traffic extends Exchange> = { [Name in Named<Path>]: string | number } & Omit<
  Traffic,
  'answer' | 'body'
> &
  ('body' extends keyof Traffic ? { body: Traffic['body'] | Uint8Array | (() => Uint8Array) } : unknown);

export const ask = <Path extends string, Traffic extends Exchange>(
  api: Api,
  route: Route<Path, Traffic>,
  sent: Sent<Path, Traffic>,
  options?: ApiOptions,
): Promise<Traffic['answer']> =>
  made(api, route, sent, options, (answer) =>
    readAnswer(answer).catch((cause) => {
      // Of one that is too large, the line is well, and whoever answers isn't.
      throw cause instanceof TooLarge ? cause : (api.unreachable ?? unreachable)(cause);
    }),
  );

/** The whole answer, for rows that answer `Bytes`. */
export const askBytes = <Path extends string, Traffic extends Exchange>(
  api: Api,
  route: Route<Path, Traffic>,
  sent: Sent<Path, Traffic>,
  options?: ApiOptions,
): Promise<Response> => made(api, route, sent, options, async (answer) => answer);

function made<Path extends string, Traffic extends Exchange, Answer>(
  api: Api,
  { method, path, whenLost }: Route<Path, Traffic>,
  sent: Sent<Path, Traffic>,
  { headers, ...options }: ApiOptions = {},
  read: (answer: Response) => Promise<Answer>,
): Promise<Answer> {
  const { query, body, ...named } = sent as Partial<Exchange>;
  const place = address(path, named as Record<string, string>, query);
  const isRaw = body instanceof Uint8Array || typeof body === 'function';
  const content = isRaw || body === undefined ? body : JSON.stringify(body);
  const said = {
    ...(body !== undefined && { 'Content-Type': isRaw ? 'application/octet-stream' : 'application/json' }),
    ...(whenLost === 'named' && { [idHeader]: randomUUID() }),
    ...(headers as Record<string, string>),
  };
  const call = async (): Promise<Answer> =>
    read(
      await api(place, {
        method,
        headers: said,
        ...(body !== undefined && { body: typeof content === 'function' ? content() : (content as Uint8Array) }),
        ...options,
      }),
    );
  const work = () => throughLosses(whenLost, call, options.signal);
  return whenLost === 'in turn' ? inTurn(place, work) : work();
}

/** By place, the last call there. */
const running = new Map<string, Promise<unknown>>();

function inTurn<T>(place: string, work: () => Promise<T>): Promise<T> {
  const made = running.get(place)?.then(work, work) ?? work();
  running.set(place, made);
  const over = () => running.get(place) === made && running.delete(place);
  made.then(over, over);
  return made;
}

/** In milliseconds, before each further try. Whoever waits without an end of his own gives up after the last. */
const pauses = [0, 500, 2000, 5000, 15_000];
/** By then, a computer that has changed its network is in the next one, and a service that was started anew is there. */
const mostTries = 4;
/** Of a call that waits, while the service is in trouble. */
const mostRefusals = 3;

/** Makes a call, and makes it again as its row says. */
export async function throughLosses<T>(
  whenLost: Route['whenLost'],
  call: () => Promise<T>,
  signal?: AbortSignal | null,
): Promise<T> {
  for (let tries = 1; ; tries++)
    try {
      return await call();
    } catch (error) {
      if (signal?.aborted || !goesAgain(whenLost, error, tries, !!signal)) throw error;
      const pause = statusOf(error) === undefined ? pauses[Math.min(tries, pauses.length) - 1] : 0;
      if (pause) await wait(pause, undefined, signal ? { signal } : {});
    }
}

/** After so many tries, the last of which has failed with this. */
function goesAgain(whenLost: Route['whenLost'], error: unknown, tries: number, hasSignal: boolean): boolean {
  if (whenLost === 'fails') return false;
  if (whenLost !== 'waits')
    // Somebody who is only slow would get the same work twice. Whoever has left one network waits for the next.
    return error instanceof Unanswered && !isLate(error.cause) && (tries > 1 || error.hasLeft) && tries < mostTries;
  if (statusOf(error) !== undefined) return isPassing(error) && tries < mostRefusals;
  return hasSignal || tries <= pauses.length;
}
