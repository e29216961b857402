// The only way from the core to the online service. Whatever needs an account goes through `api`, which stands on this.

import { readWithin } from '../../core/within.ts';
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

const noWay = new Set(['ECONNREFUSED', 'ENOTFOUND', 'EAI_AGAIN', 'ENETDOWN', 'ENETUNREACH', 'EHOSTUNREACH']);

/** There was no answer, or only a part of one. */
export class Unanswered extends Error {
  /** It was on its way: somebody may have got it. */
  get hasLeft(): boolean {
    const { code } = Object(Object(this.cause).cause) as { code?: string };
    return !code || !noWay.has(code);
  }
}

/** What the user reads then. */
export const unreachable = (cause: unknown): Error =>
  new Unanswered(
    isLate(cause)
      ? 'The connection to Quillfen timed out. Please try again.'
      : 'Could not reach Quillfen. Check your connection and try again. You can still work on a local canvas.',
    { cause },
  );

/** In bytes: a full board has fifteen million, with the stills of its videos a few times as many. */
const largestAnswer = 128 * 1024 * 1024;

/** An answer's JSON. */
export async function readAnswer({ body }: Response): Promise<unknown> {
  const refusal = 'More came than Quillfen can read. Try again later, or ask whoever looks after your boards.';
  return JSON.parse(String(await readWithin(body, largestAnswer, refusal)));
}
