// Signing in through the system's browser: both show the same code, and the user confirms it there.

import { setTimeout as wait } from 'node:timers/promises';
import { isText } from '../../model/reading.ts';
import { accountRoutes } from '../routes.ts';
import { openApi } from './api.ts';
import { ask } from './ask.ts';
import type { CloudFetch } from './cloud-fetch.ts';
import { endingWith } from './steadily.ts';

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
  const unfinished = 'Sign-in could not complete.';
  const api = openApi(cloudFetch, origin, () => unfinished, { longest: 15_000 });
  const { id, displayCode, verifier } = await ask(api, accountRoutes.startPairing, {});
  if (!id || !displayCode || !verifier) throw new Error(unfinished);
  const end = performance.now() + limit;

  return {
    code: displayCode,
    page: `${origin}/auth/signin?${new URLSearchParams({ desktop: id, ...(invited && { invited }) })}`,
    async token(signal) {
      while (performance.now() < end) {
        await wait(step, undefined, { signal }).catch(() => {});
        if (signal.aborted) return undefined;
        const asked = ask(api, accountRoutes.pollPairing, { body: { id, verifier } }, { signal });
        const answer = await asked.catch((error) => {
          const { status = 500 } = error;
          // The user is still busy in the browser; what passes in the meantime is no reason to begin again.
          if (status < 500 && status !== 429) throw error;
        });
        if (isText(answer?.token) && answer.token) return answer.token;
      }
      throw new Error('Sign-in timed out. Open Your boards to try again.');
    },
  };
}

/** The sign-in that waits for the user in the browser, one at a time. `show` opens its page there. */
export function browserSignIn(start: () => Promise<Pairing>, show: (pairing: Pairing) => Promise<void>) {
  let waiting: { pairing: Promise<Pairing>; end: AbortController } | undefined;
  return {
    /** The token, unless `closed` ends the wait. Asked again meanwhile, it shows the same page once more, and answers nothing. */
    async token(closed: AbortSignal): Promise<string | undefined> {
      if (waiting) return void (await show(await waiting.pairing));
      const end = endingWith(closed);
      const mine = { pairing: start(), end };
      waiting = mine;
      try {
        const begun = await mine.pairing;
        if (end.signal.aborted) return undefined;
        await show(begun);
        return await begun.token(end.signal);
      } finally {
        end.abort();
        if (waiting === mine) waiting = undefined;
      }
    },
    /** The address of its page. */
    page: async (): Promise<string | undefined> => (await waiting?.pairing)?.page,
    stop(): void {
      waiting?.end.abort();
      waiting = undefined;
    },
  };
}
