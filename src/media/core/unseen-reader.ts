// Has a page that nobody sees read a file, one file at a time: see `openUnseen`. The page finds the file at an address
// that is good for this reading alone.

import { randomUUID } from 'node:crypto';
import { setTimeout as wait } from 'node:timers/promises';
import pLimit, { type LimitFunction } from 'p-limit';
import type { Costs } from '../../platform/costs.ts';
import type { Host, UnseenPage } from '../../platform/host.ts';
import { mediaResponse } from './media.ts';

export type Reading = {
  /** A page of scripts/build.mjs, and the function of its window that gets the file's address first. */
  page: string;
  work: string;
  /** What else it gets. */
  data?: readonly unknown[];
  /** In milliseconds. */
  longest: number;
  /** What the user reads where it takes longer, or where the page isn't there. */
  late: string;
  missing: string;
  /** What it may use up at most. */
  costs?: Costs;
  /** How long the page stays for the next file, in milliseconds. */
  stays?: number;
};
export type ReadUnseen = (path: string, reading: Reading) => Promise<unknown>;

/** Hours of film need no more. */
const usual: Costs = { memory: 2 ** 31, effort: () => Number.POSITIVE_INFINITY };

export function unseenReader(host: Pick<Host, 'serve' | 'openUnseen'>): ReadUnseen {
  const files = new Map<string, string>();
  const turns = new Map<string, LimitFunction>();
  const resting = new Map<string, UnseenPage>();
  host.serve('vqfile', async (request) => {
    const path = files.get(new URL(request.url).hostname);
    return path ? mediaResponse(path, request) : { status: 404, headers: {} };
  });

  function rest(page: string, reader: UnseenPage, time: number): void {
    resting.set(page, reader);
    setTimeout(() => resting.get(page) === reader && resting.delete(page) && void reader.close(), time).unref();
  }

  return (path, { page, work, data = [], longest, late, missing, costs = usual, stays }) => {
    const inTurn = turns.get(page) ?? pLimit(1);
    turns.set(page, inTurn);
    return inTurn(async () => {
      const fail = (sentence: string) => (cause: unknown) => {
        throw new Error(sentence, { cause });
      };
      const reader = resting.get(page) ?? (await host.openUnseen(page).catch(fail(missing)));
      resting.delete(page);
      const id = randomUUID();
      files.set(id, path);
      let mayStay = false;
      try {
        if ((await reader.evaluate(`typeof ${work}`)) !== 'function') throw new Error(missing);
        const given = JSON.stringify([`http://vqfile.localhost/file/${id}`, ...data]);
        const answer = reader.evaluate(`${work}(...JSON.parse(${JSON.stringify(given)}))`, costs);
        const read = await Promise.race([answer, wait(longest, undefined, { ref: false }).then(fail(late))]);
        mayStay = true;
        return read;
      } finally {
        files.delete(id);
        if (mayStay && stays) rest(page, reader, stays);
        else await reader.close();
      }
    });
  };
}
