// Signing in through the system's browser: both show the same code, and the user confirms it there.

import { setTimeout as wait } from 'node:timers/promises';
import { accountRoutes } from '../routes.ts';
import { refusalSentence } from './api.ts';
import { type CloudFetch, within } from './cloud-fetch.ts';

const limit = 30 * 60_000;
const step = 2500;

type Browser = { openLink(address: string): Promise<void>; tell(sentence: string): void };

/** Answers the token of the new sign-in; nothing once `signal` has ended the wait. */
export async function pair(
  cloudFetch: CloudFetch,
  origin: string,
  { openLink, tell }: Browser,
  signal: AbortSignal,
): Promise<string | undefined> {
  const post = (path: string, body: object): Promise<Response> =>
    cloudFetch(origin + path, {
      method: 'POST',
      headers: { 'Content-Type': 'application/json' },
      body: JSON.stringify(body),
      signal: within(15_000, signal),
    });

  const started = await post(accountRoutes.startPairing.path, {});
  if (!started.ok) throw await refused(started);
  const { id, displayCode, verifier } = (await read(started)) as Record<string, string>;
  if (!id || !displayCode || !verifier) throw new Error('Sign-in could not complete.');
  tell(`In your browser, confirm the matching code: ${displayCode}`);
  await openLink(`${origin}/auth/signin?desktop=${encodeURIComponent(id)}`);

  for (const end = Date.now() + limit; Date.now() < end; ) {
    await wait(step, undefined, { signal }).catch(() => {});
    if (signal.aborted) return undefined;
    const answer = await post(accountRoutes.pollPairing.path, { id, verifier }).catch(() => undefined);
    // The user is still busy in the browser; what passes in the meantime is no reason to begin again.
    if (!answer || answer.status >= 500 || answer.status === 429) continue;
    if (!answer.ok) throw await refused(answer);
    const { token } = await read(answer);
    if (typeof token === 'string' && token) return token;
  }
  throw new Error('Sign-in timed out. Open Your boards to try again.');
}

const refused = async (answer: Response): Promise<Error> =>
  new Error((await refusalSentence(answer)) ?? 'Sign-in could not complete.');

const read = async (answer: Response): Promise<Record<string, unknown>> =>
  Object((await answer.json().catch(() => undefined)) as unknown) as Record<string, unknown>;
