// Calls to the host of a board: on this computer, or wherever its address leads. Each fails with one sentence.

import { type CloudFetch, readAnswer, TooLarge } from '../../cloud/core/cloud-fetch.ts';
import { steadily } from '../../cloud/core/steadily.ts';
import { fields, isText } from '../../model/reading.ts';

export type Sent = {
  method?: string;
  /** Lets the caller in as this member. */
  token?: string;
  headers?: Record<string, string>;
  /** Goes as JSON, `body` as it is. */
  data?: unknown;
  body?: Uint8Array;
  signal?: AbortSignal;
  /** In milliseconds: how long nothing may move. */
  longest?: number;
};

/** The whole answer, whatever its status. */
export async function callHost(server: string, route: string, sent: Sent = {}): Promise<Response> {
  const { token, headers, data, body, signal, longest, method = data === undefined ? 'GET' : 'POST' } = sent;
  try {
    return await steadily(fetch as CloudFetch, server + route, {
      method,
      headers: {
        ...(token && { Authorization: `Bearer ${token}` }),
        ...(data !== undefined && { 'Content-Type': 'application/json' }),
        ...headers,
      },
      body: data === undefined ? (body ?? null) : JSON.stringify(data),
      // A token must never follow a redirect to another address.
      redirect: 'error',
      ...(signal && { signal }),
      longest,
    });
  } catch (cause) {
    if ((cause as Error).name !== 'TimeoutError') throw unreachable(cause);
    throw new Error('The host of this board took too long to answer. Try again.', { cause });
  }
}

export const unreachable = (cause: unknown): Error =>
  new Error('Could not reach the host of this board. Its computer may be off, or no longer hosting.', { cause });

export async function askHost<Answer>(server: string, route: string, sent?: Sent): Promise<Answer> {
  const answer = await callHost(server, route, sent);
  const told = await readAnswer(answer).catch((error) => {
    if (error instanceof TooLarge) throw error;
  });
  const { error } = fields(told);
  if (!answer.ok || error || told === undefined)
    throw Object.assign(new Error(isText(error) && error ? error : 'The host could not complete this request.'), {
      status: answer.status,
    });
  return told as Answer;
}
