// Calls to the online service by their rows in routes.ts:  await ask(api, boardRoutes.board, { board: id })

import { address, type Exchange, type Named, type Route } from '../../bridge/route.ts';
import type { Api, ApiOptions } from './api.ts';
import { readAnswer, unreachable } from './cloud-fetch.ts';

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
  options?: ApiOptions,
): Promise<Traffic['answer']> {
  const answer = await askBytes(api, route, sent, options);
  return readAnswer(answer).catch((cause) => {
    throw unreachable(cause);
  }) as Promise<Traffic['answer']>;
}

/** The whole answer, for rows that answer `Bytes`. */
export function askBytes<Path extends string, Traffic extends Exchange>(
  api: Api,
  { method, path }: Route<Path, Traffic>,
  sent: Sent<Path, Traffic>,
  options: ApiOptions = {},
): Promise<Response> {
  const { query, body, ...named } = sent as Partial<Exchange>;
  const isRaw = body instanceof Uint8Array || body instanceof ReadableStream;
  return api(address(path, named as Record<string, string>, query), {
    method,
    ...(body !== undefined && {
      headers: { 'Content-Type': isRaw ? 'application/octet-stream' : 'application/json' },
      body: isRaw ? (body as Uint8Array<ArrayBuffer>) : JSON.stringify(body),
    }),
    ...options,
  });
}
