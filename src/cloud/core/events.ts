// What happens on boards, in conversations and to the account, as the online service tells it: one JSON object on a
// line.

import { setTimeout as wait } from 'node:timers/promises';
import { isText } from '../../model/reading.ts';
import { eventRoutes } from '../routes.ts';
import type { Api, ApiOptions } from './api.ts';
import { askBytes } from './ask.ts';
import { longestSilence } from './steadily.ts';

export type ServiceEvent = { readonly type: string; readonly [field: string]: unknown };
type Hear = (event: ServiceEvent) => void;
/** Of a board, of a conversation, of a seat in a call, or of whoever is signed in. */
export type Source = { board: string } | { conversation: string } | { seat: string; after: number } | 'account';

const longestLine = 65_536;
/** In milliseconds, from one try to the next; after a refusal there is no hurry. */
const [shortPause, longPause] = [3000, 30_000];

/** Resolves when the service ends the stream, which it does every few minutes: then open it again at once. */
export async function hear(api: Api, source: Source, listener: Hear, signal: AbortSignal): Promise<void> {
  const { body } = await open(api, source, { signal, isStream: true, longest: longestSilence });
  const text = new TextDecoder();
  let rest = '';
  for await (const part of (body ?? []) as AsyncIterable<Uint8Array>) {
    const lines = (rest + text.decode(part, { stream: true })).split('\n');
    rest = lines.pop()!;
    for (const line of lines) {
      if (!line.trim()) continue;
      const event = JSON.parse(line) as ServiceEvent;
      if (isText(event?.type)) listener(event);
    }
    if (rest.length > longestLine) throw new Error('Event too large.');
  }
}

function open(api: Api, source: Source, options: ApiOptions): Promise<Response> {
  if (source === 'account') return askBytes(api, eventRoutes.account, {}, options);
  if ('seat' in source) {
    const { seat, after } = source;
    return askBytes(api, eventRoutes.seat, { seat, query: { after: String(after) } }, options);
  }
  const [kind, place] = 'board' in source ? ['boards', source.board] : ['conversations', source.conversation];
  return askBytes(api, eventRoutes.place, { kind, place }, options);
}

export type Hearing = {
  isWanted?(): boolean;
  /** Hears why a try has brought nothing. One that breaks later may go on at once, which is nobody's business. */
  onFailure?(error: unknown): unknown;
  /** In milliseconds, from one try to the next, whatever has happened. */
  pause?: number;
};

/** Goes on through every failure until `isWanted` says no or the signal ends it. */
export async function keepHearing(
  api: Api,
  source: Source,
  listener: Hear,
  signal: AbortSignal,
  { isWanted = () => true, onFailure = () => {}, pause }: Hearing = {},
): Promise<void> {
  while (!signal.aborted && isWanted()) {
    const begun = performance.now();
    let isHeard = false;
    const take: Hear = (event) => {
      isHeard = true;
      if (!signal.aborted && isWanted()) listener(event);
    };
    const failure: { status?: number } | undefined = await hear(api, source, take, signal).then(
      () => undefined,
      (error) => Object(error),
    );
    if (signal.aborted) return;
    if (failure && !isHeard) await onFailure(failure);
    // A service that ends each stream at once must not be asked without a pause.
    const usual = failure?.status && failure.status < 500 ? longPause : shortPause;
    const rest = begun + (pause ?? usual) - performance.now();
    if (rest > 0) await wait(rest, undefined, { signal, ref: false }).catch(() => {});
  }
}
