// The only way from the core to the online service. Whatever needs an account goes through `api`, which stands on this.

import { setMaxListeners } from 'node:events';
import { certificateFault } from '../../platform/certificates.ts';

export type CloudFetch = (address: string, options?: RequestInit) => Promise<Response>;

const tooSlow = new Set([
  'TimeoutError',
  'AbortError',
  'ETIMEDOUT',
  'UND_ERR_CONNECT_TIMEOUT',
  'UND_ERR_HEADERS_TIMEOUT',
]);

/** Answers whatever status comes back. It fails, with one sentence, only when there is no answer. */
export const createCloudFetch =
  (client: typeof fetch): CloudFetch =>
  async (address, options = {}) => {
    const headers = new Headers(options.headers);
    // The client frames the body itself.
    headers.delete('Content-Length');
    try {
      // A token must never follow a redirect to another address.
      return await client(address, { ...options, headers, credentials: 'omit', redirect: 'error' });
    } catch (cause) {
      const { code = '' } = Object(Object(cause).cause) as { code?: string };
      const fault = certificateFault(String(code), address);
      throw fault ? new Refused(fault, { cause }) : unreachable(cause);
    }
  };

/** Somebody answers there, who can't be trusted. */
export class Refused extends Error {}

/** Has the client given up waiting? */
export function isLate(failure: unknown): boolean {
  const { name, cause = failure } = Object(failure) as Error;
  const { name: first, code } = Object(cause) as { name?: string; code?: string };
  // So the client calls the refusal of a proxy, which has come in time.
  return code !== 'UND_ERR_ABORTED' && [name, first, code].some((word) => word && tooSlow.has(word));
}

/** What the user reads when there was no answer, or only a part of one. */
export function unreachable(cause: unknown): Error {
  if (cause instanceof TooLarge) return cause;
  return new Error(
    isLate(cause)
      ? 'The connection to Quillfen timed out. Please try again.'
      : 'Could not reach Quillfen. Check your connection and try again. You can still work on a local canvas.',
    { cause },
  );
}

/** In bytes: a full board has fifteen million, with the stills of its videos a few times as many. */
const largestAnswer = 128 * 1024 * 1024;

/** The line is well, and whoever answers isn't. */
export class TooLarge extends Error {
  override message = 'More came than Quillfen can read. Try again later, or ask whoever looks after your boards.';
}

/** An answer's JSON. One that never ends can't fill the memory. */
export async function readAnswer(answer: Response): Promise<unknown> {
  const parts: Uint8Array[] = [];
  let size = 0;
  for await (const part of (answer.body ?? []) as AsyncIterable<Uint8Array>) {
    size += part.length;
    if (size > largestAnswer) throw new TooLarge();
    parts.push(part);
  }
  return JSON.parse(Buffer.concat(parts, size).toString());
}

/** Ends whatever listens to it after so many milliseconds, or with one of the caller's own signals. */
export function within(limit: number, ...signals: Signals): AbortSignal {
  const end = endingWith(...signals);
  setTimeout(() => end.abort(tooLate()), limit).unref();
  return end.signal;
}

type Signals = (AbortSignal | null | undefined)[];

/** (`AbortSignal.any` would forget a time limit that nobody else holds on to.) */
export function endingWith(...signals: Signals): AbortController {
  const end = new AbortController();
  for (const signal of signals) {
    if (!signal) continue;
    if (signal.aborted) end.abort(signal.reason);
    // Any number of calls may end with it; each listens for as long as it may take.
    setMaxListeners(0, signal);
    signal.addEventListener('abort', () => end.abort(signal.reason), { signal: end.signal });
  }
  return end;
}

/** In bytes. Whoever sends one now and then holds up a call no longer than one who says nothing. */
const leastMoved = 16 * 1024;

export type Steady = Omit<RequestInit, 'signal' | 'body'> & {
  body?: RequestInit['body'] | Uint8Array;
  signal?: AbortSignal | null | undefined;
  /** In milliseconds: how long nothing may move. */
  patience: number;
  /** Hears how many bytes of the body have been handed over. */
  onSent?: ((sent: number) => void) | undefined;
};

/** A call that may take as long as something moves, there or back: on a slow line, that is all that can be asked for. */
export async function steadily(
  client: CloudFetch,
  address: string,
  { patience, onSent, signal, body, ...options }: Steady,
): Promise<Response> {
  const end = endingWith(signal);
  const timer = setTimeout(() => end.abort(tooLate()), patience).unref();
  let sum = 0;
  const moved = (bytes: number): void => {
    sum += bytes;
    if (sum < leastMoved) return;
    sum = 0;
    timer.refresh();
  };
  const bytes = typeof body === 'string' && body.length > chunkSize ? Buffer.from(body) : body;
  const isLong = bytes instanceof Uint8Array && (onSent || bytes.length > chunkSize);
  const sent = isLong ? inChunks(bytes, moved, onSent) : (bytes as RequestInit['body']);
  const answer = await client(address, {
    ...options,
    ...(sent != null && { body: sent }),
    ...(sent instanceof ReadableStream && { duplex: 'half' }),
    signal: end.signal,
  });
  if (!answer.body) return answer;
  const reader = (answer.body as ReadableStream<Uint8Array>).getReader();
  const counted = new ReadableStream<Uint8Array>(
    {
      start(parts) {
        // The client may have forgotten the signal by now: it doesn't hold on to it once the answer has begun.
        end.signal.addEventListener('abort', () => {
          parts.error(end.signal.reason);
          reader.cancel().catch(() => {});
        });
      },
      async pull(parts) {
        const { done, value } = await reader.read();
        if (end.signal.aborted) return;
        if (value) moved(value.length);
        if (value) parts.enqueue(value);
        if (!done) return;
        clearTimeout(timer);
        parts.close();
      },
      cancel(reason) {
        clearTimeout(timer);
        return reader.cancel(reason);
      },
    },
    { highWaterMark: 0 },
  );
  return new Response(counted, answer);
}

const chunkSize = 128 * 1024;

function inChunks(bytes: Uint8Array, moved: (bytes: number) => void, onSent?: (sent: number) => void): ReadableStream {
  let sent = 0;
  return new ReadableStream(
    {
      pull(controller) {
        if (sent === bytes.length) return controller.close();
        const chunk = bytes.subarray(sent, sent + chunkSize);
        sent += chunk.length;
        controller.enqueue(chunk);
        moved(chunk.length);
        onSent?.(sent);
      },
    },
    // Else one chunk would count as sent before anybody has asked for it.
    { highWaterMark: 0 },
  );
}

export const tooLate = (): Error => new DOMException('It took too long.', 'TimeoutError');
