// A seat in a call: hears what the others' pages have to say to its own.

import { type Api, statusOf } from '../../cloud/core/api.ts';
import { keepHearing } from '../../cloud/core/events.ts';
import type { SeatNews } from '../calls.ts';

/** In milliseconds, before a broken stream is opened again: whoever talks to somebody doesn't want to wait. */
const pause = 1000;

/**
 * Until the signal ends it. What was missed while the network was away comes later. `sit` takes the seat again when the
 * service has forgotten it.
 */
export function hearSeat(
  api: Api,
  seat: string,
  listener: (news: SeatNews) => void,
  signal: AbortSignal,
  sit: () => Promise<unknown> = async () => {},
): Promise<void> {
  const source = { seat, after: 0 };
  const take = (event: { type: string }): void => {
    const news = event as SeatNews;
    if (news.type === 'signal') source.after = news.number;
    listener(news);
  };
  const onFailure = (error: unknown) => statusOf(error) === 404 && sit().catch(() => {});
  return keepHearing(api, source, take, signal, { pause, onFailure });
}
