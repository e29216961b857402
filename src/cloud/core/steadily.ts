// Calls that may take as long as something moves, there or back: on a slow line, that is all that can be asked for. A line
// that has died doesn't say so. But streams of events say something every 20 seconds: when one falls silent, all that
// stands still on its line ends, and whatever is asked next takes a new one. So it does as soon as this computer has left a
// network.

import { setMaxListeners } from 'node:events';
import { networkInterfaces } from 'node:os';
import { network } from '../../platform/network.ts';
import type { CloudFetch } from './cloud-fetch.ts';

/** In milliseconds, without a sign of the call, unless it says otherwise. */
const usual = 120_000;
/** In milliseconds, without a sign of a stream. */
export const longestSilence = 30_000;
/** In milliseconds: what has stood still for so long on a dead line won't go on. */
const still = 5000;
const lookEvery = 1000;
/** In bytes. Whoever sends one now and then holds up a call no longer than one who says nothing. */
const leastMoved = 16 * 1024;

export type Steady = Omit<RequestInit, 'body'> & {
  body?: RequestInit['body'] | Uint8Array;
  /** In milliseconds: how long nothing may move. */
  longest?: number | undefined;
  /** Its silence tells that the line is dead. */
  isStream?: boolean;
  /** Hears how many bytes of the body have been handed over. */
  onUploadProgress?: ((sent: number) => void) | undefined;
};

type Call = {
  readonly origin: string;
  readonly isStream: boolean;
  /** How many lines had been given up before it began. */
  readonly line: number;
  readonly end: (reason: Error) => void;
  longest: number;
  movedAt: number;
  onLate: () => Error;
};

const calls = new Set<Call>();
let line = 0;
let renewal: Promise<void> | undefined;
let watch: NodeJS.Timeout | undefined;

/** In milliseconds. It goes on while the computer sleeps, which timers don't, and never back, as the computer's clock may. */
let time = 0;
let lookedAt = 0;

/** Of this computer in its networks; those between two machines alone come and go. */
let addresses: readonly string[] = [];

const readAddresses = (): string[] =>
  Object.values(networkInterfaces())
    .flatMap((each = []) => each)
    .flatMap(({ internal, address, ...more }) => (internal || ('scopeid' in more && more.scopeid) ? [] : address));

function tick(): void {
  const now = Date.now();
  time += Math.max(lookEvery, now - lookedAt);
  lookedAt = now;
  const before = addresses;
  addresses = readAddresses();
  if (!before.every((each) => addresses.includes(each))) for (const call of calls) if (call.isStream) call.longest = 0;
  look();
}

function look(): void {
  for (const call of [...calls]) {
    if (time - call.movedAt < call.longest) continue;
    calls.delete(call);
    if (call.isStream) void giveUp(call).then(() => call.end(dead()));
    else call.end(call.onLate());
  }
  if (calls.size) return;
  clearInterval(watch);
  watch = undefined;
}

/** This stream has fallen silent, and with it all that has begun on its line. */
async function giveUp({ origin, line: last }: Call): Promise<void> {
  const begun = (): void => {
    line++;
    renewal = undefined;
  };
  // Another stream may have told already.
  if (last === line) await (renewal ??= network.renew().catch(console.error).then(begun));
  for (const call of calls)
    if (call.origin === origin && call.line <= last && !call.isStream)
      Object.assign(call, { longest: Math.min(call.longest, still), onLate: dead });
  look();
}

function begin(address: string, call: Pick<Call, 'isStream' | 'longest' | 'end'>): Call {
  if (!watch) {
    lookedAt = Date.now();
    addresses = readAddresses();
    watch = setInterval(tick, lookEvery).unref();
  }
  const begun = { ...call, origin: new URL(address).origin, line, movedAt: time, onLate: tooLate };
  calls.add(begun);
  return begun;
}

/** For a stream of another kind, which ends as those of events do. Answers how to note that it speaks, and that it is over. */
export function watchStream(address: string, end: () => void): { heard(): void; over(): void } {
  const stream = begin(address, { isStream: true, longest: longestSilence, end });
  return { heard: () => void (stream.movedAt = time), over: () => void calls.delete(stream) };
}

export async function steadily(client: CloudFetch, address: string, options: Steady = {}): Promise<Response> {
  const { longest = usual, isStream = false, onUploadProgress, signal, body, ...rest } = options;
  const end = endingWith(signal);
  const call = begin(address, { isStream, longest, end: (reason) => end.abort(reason) });
  const over = (): unknown => calls.delete(call);
  let sum = 0;
  const moved = (bytes: number): void => {
    sum += bytes;
    if (sum < leastMoved && !isStream) return;
    sum = 0;
    call.movedAt = time;
  };
  const bytes = typeof body === 'string' && body.length > chunkSize ? Buffer.from(body) : body;
  const isLong = bytes instanceof Uint8Array && (onUploadProgress || bytes.length > chunkSize);
  const sent = isLong ? inChunks(bytes, moved, onUploadProgress) : (bytes as RequestInit['body']);
  const answer = await client(address, {
    ...rest,
    ...(sent != null && { body: sent }),
    ...(sent instanceof ReadableStream && { duplex: 'half' }),
    signal: end.signal,
  }).catch((error) => {
    over();
    throw error;
  });
  if (!answer.body) {
    over();
    return answer;
  }
  const reader = (answer.body as ReadableStream<Uint8Array>).getReader();
  reader.closed.then(over, over);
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
        if (done) parts.close();
      },
      cancel: (reason) => reader.cancel(reason),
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

/** (`AbortSignal.any` would forget a signal that nobody else holds on to.) */
export function endingWith(...signals: (AbortSignal | null | undefined)[]): AbortController {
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

export const tooLate = (): Error => new DOMException('It took too long.', 'TimeoutError');
const dead = (): Error => new Error('The line is dead.');
