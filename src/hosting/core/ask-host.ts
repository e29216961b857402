// Calls to the host of a board: on this computer, or wherever its address leads. Each fails with one sentence.

import { address, type Exchange, type Route } from '../../bridge/route.ts';
import { throughLosses } from '../../cloud/core/ask.ts';
import { type CloudFetch, readAnswer, TooLarge, Unanswered } from '../../cloud/core/cloud-fetch.ts';
import { type Steady, steadily } from '../../cloud/core/steadily.ts';
import { fields, isText } from '../../model/reading.ts';

export type Sent<Traffic extends Exchange = Exchange> = Omit<Steady, 'body' | 'headers'> & {
  /** Values of the path. */
  named?: Readonly<Record<string, string | number>>;
  /** Lets the caller in as this member. */
  token?: string;
  headers?: Record<string, string>;
  /** Goes as JSON; `bytes` as they are, chosen anew each time that they go. */
  data?: Traffic['body'];
  bytes?: () => Uint8Array;
};

/** The whole answer, whatever its status. */
export async function callHost(server: string, { method, path }: Route, sent: Sent = {}): Promise<Response> {
  const { named, token, headers, data, bytes, ...options } = sent;
  try {
    return await steadily(fetch as CloudFetch, server + address(path, named), {
      method,
      headers: {
        ...(token && { Authorization: `Bearer ${token}` }),
        ...(data !== undefined && { 'Content-Type': 'application/json' }),
        ...headers,
      },
      body: data === undefined ? (bytes?.() ?? null) : JSON.stringify(data),
      // A token must never follow a redirect to another address.
      redirect: 'error',
      ...options,
    });
  } catch (cause) {
    if ((cause as Error).name !== 'TimeoutError') throw unreachable(cause);
    throw new Error('The host of this board took too long to answer. Try again.', { cause });
  }
}

export const unreachable = (cause: unknown): Error =>
  new Unanswered('Could not reach the host of this board. Its computer may be off, or no longer hosting.', { cause });

export const askHost = <Path extends string, Traffic extends Exchange>(
  server: string,
  route: Route<Path, Traffic>,
  sent: Sent<Traffic> = {},
): Promise<Traffic['answer']> =>
  throughLosses(
    route.whenLost,
    async () => {
      const answer = await callHost(server, route, sent);
      const told = await readAnswer(answer).catch((error) => {
        if (error instanceof TooLarge) throw error;
      });
      const { error } = fields(told);
      if (!answer.ok || error || told === undefined)
        throw Object.assign(new Error(isText(error) && error ? error : 'The host could not complete this request.'), {
          status: answer.status,
        });
      return told;
    },
    sent.signal,
  );
