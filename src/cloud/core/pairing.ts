// Signing in through the system's browser: both show the same code, and the user confirms it there.

import { setTimeout as wait } from 'node:timers/promises';
import { accountRoutes } from '../routes.ts';
import { refusalSentence } from './api.ts';
import { type CloudFetch, readAnswer } from './cloud-fetch.ts';
import { steadily } from './steadily.ts';

const limit = 30 * 60_000;
const step = 2500;

export type Pairing = {
  /** What the browser shows as well. */
  code: string;
  /** The page on which the user confirms it. */
  page: string;
  /** The token of the new sign-in; nothing once `signal` has ended the wait. */
  token(signal: AbortSignal): Promise<string | undefined>;
};

/** `invited` is the code of an invitation, whose page is the one for signing up. */
export async function startPairing(cloudFetch: CloudFetch, origin: string, invited?: string): Promise<Pairing> {
  const post = (path: string, body: object, signal?: AbortSignal): Promise<Response> =>
    steadily(cloudFetch, origin + path, {
      method: 'POST',
      headers: { 'Content-Type': 'application/json' },
      body: JSON.stringify(body),
      longest: 15_000,
      ...(signal && { signal }),
    });

  const started = await post(accountRoutes.startPairing.path, {});
  if (!started.ok) throw await refused(started);
  const { id, displayCode, verifier } = (await read(started)) as Record<string, string>;
  if (!id || !displayCode || !verifier) throw new Error('Sign-in could not complete.');
  const end = Date.now() + limit;

  return {
    code: displayCode,
    page: `${origin}/auth/signin?${new URLSearchParams({ desktop: id, ...(invited && { invited }) })}`,
    async token(signal) {
      while (Date.now() < end) {
        await wait(step, undefined, { signal }).catch(() => {});
        if (signal.aborted) return undefined;
        const answer = await post(accountRoutes.pollPairing.path, { id, verifier }, signal).catch(() => undefined);
        // The user is still busy in the browser; what passes in the meantime is no reason to begin again.
        if (!answer || answer.status >= 500 || answer.status === 429) continue;
        if (!answer.ok) throw await refused(answer);
        const { token } = await read(answer);
        if (typeof token === 'string' && token) return token;
      }
      throw new Error('Sign-in timed out. Open Your boards to try again.');
    },
  };
}

const refused = async (answer: Response): Promise<Error> =>
  new Error((await refusalSentence(answer)) ?? 'Sign-in could not complete.');

const read = async (answer: Response): Promise<Record<string, unknown>> =>
  Object(await readAnswer(answer).catch(() => undefined)) as Record<string, unknown>;
