// Has a page that nobody sees read a file, one file at a time: see `openUnseen`. The page finds the file at an address
// that is good for this reading alone.

import { randomUUID } from 'node:crypto';
import { setTimeout as wait } from 'node:timers/promises';
import type { Host } from '../../platform/host.ts';
import { lanesOf } from '../lanes.ts';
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
};
export type ReadUnseen = (path: string, reading: Reading) => Promise<unknown>;

export function unseenReader(host: Pick<Host, 'serve' | 'openUnseen'>): ReadUnseen {
  const files = new Map<string, string>();
  const inTurn = lanesOf(1);
  host.serve('vqfile', async (request) => {
    const path = files.get(new URL(request.url).hostname);
    return path ? mediaResponse(path, request) : { status: 404, headers: {} };
  });

  return (path, { page, work, data = [], longest, late, missing }) =>
    inTurn(async () => {
      const fail = (sentence: string) => (cause: unknown) => {
        throw new Error(sentence, { cause });
      };
      const reader = await host.openUnseen(page).catch(fail(missing));
      const id = randomUUID();
      files.set(id, path);
      try {
        if ((await reader.evaluate(`typeof ${work}`)) !== 'function') throw new Error(missing);
        const given = JSON.stringify([`http://vqfile.localhost/file/${id}`, ...data]);
        const answer = reader.evaluate(`${work}(...JSON.parse(${JSON.stringify(given)}))`);
        return await Promise.race([answer, wait(longest, undefined, { ref: false }).then(fail(late))]);
      } finally {
        files.delete(id);
        await reader.close();
      }
    });
}
