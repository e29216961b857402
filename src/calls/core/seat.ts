// A seat in a call: hears what the others' pages have to say to its own.

import { setTimeout as wait } from 'node:timers/promises';
import type { Api } from '../../cloud/core/api.ts';
import { hear } from '../../cloud/core/events.ts';
import type { SeatNews } from '../calls.ts';

/** In milliseconds, before a broken stream is opened again: whoever talks to somebody doesn't want to wait. */
const pause = 1000;

/**
 * Until the signal ends it. What was missed while the network was away comes later. `sit` takes the seat again when the
 * service has forgotten it.
 */
export async function hearSeat(
  api: Api,
  seat: string,
  listener: (news: SeatNews) => void,
  signal: AbortSignal,
  sit: () => Promise<unknown> = async () => {},
): Promise<void> {
  let after = 0;
  while (!signal.aborted) {
    const begun = performance.now();
    const take = (event: { type: string }): void => {
      const news = event as SeatNews;
      if (news.type === 'signal') after = news.number;
      listener(news);
    };
    await hear(api, { seat, after }, take, signal).catch(({ status }) => status === 404 && sit().catch(() => {}));
    if (performance.now() - begun < pause) await wait(pause, undefined, { signal }).catch(() => {});
  }
}
