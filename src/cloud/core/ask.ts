// Calls to the online service by their rows in routes.ts:  await ask(api, boardRoutes.board, { board: id })

import { address, type Exchange, type Named, type Route } from '../../bridge/route.ts';
import type { Api, ApiOptions } from './api.ts';
import { endingWith, readAnswer, tooLate, unreachable } from './cloud-fetch.ts';

export type AskOptions = ApiOptions & {
  /** After a change of network nobody answers any more on the old line: a small call is given up soon. */
  isUrgent?: boolean;
};

/** In milliseconds, until the answer begins. */
const patience = 15_000;
/** In signs. On a slow line, more than that takes its time. */
const mostUrgent = 64 * 1024;

/** Values of the path, `query` and `body` in one record. */
type Sent<Path extends string, Traffic extends Exchange> = { [Name in Named<Path>]: string | number } & Omit<
  Traffic,
  'answer' | 'body'
> &
  ('body' extends keyof Traffic ? { body: Traffic['body'] | Uint8Array | ReadableStream } : unknown);

export async function ask<Path extends string, Traffic extends Exchange>(
  api: Api,
  route: Route<Path, Traffic>,
  sent: Sent<Path, Traffic>,
  options?: AskOptions,
): Promise<Traffic['answer']> {
  const answer = await askBytes(api, route, sent, options);
  return readAnswer(answer).catch((cause) => {
    throw unreachable(cause);
  }) as Promise<Traffic['answer']>;
}

/** The whole answer, for rows that answer `Bytes`. */
export async function askBytes<Path extends string, Traffic extends Exchange>(
  api: Api,
  { method, path }: Route<Path, Traffic>,
  sent: Sent<Path, Traffic>,
  { isUrgent, ...options }: AskOptions = {},
): Promise<Response> {
  const { query, body, ...named } = sent as Partial<Exchange>;
  const isRaw = body instanceof Uint8Array || body instanceof ReadableStream;
  const text = isRaw || body === undefined ? undefined : JSON.stringify(body);
  const call = (signal = options.signal): Promise<Response> =>
    api(address(path, named as Record<string, string>, query), {
      method,
      ...(body !== undefined && {
        headers: { 'Content-Type': isRaw ? 'application/octet-stream' : 'application/json' },
        body: text ?? (body as Uint8Array<ArrayBuffer>),
      }),
      ...options,
      ...(signal && { signal }),
    });
  if (!isUrgent || isRaw || (text?.length ?? 0) > mostUrgent) return call();
  const late = endingWith(options.signal);
  const timer = setTimeout(() => late.abort(tooLate()), patience);
  try {
    return await call(late.signal);
  } finally {
    clearTimeout(timer);
  }
}
