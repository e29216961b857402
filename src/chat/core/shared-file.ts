// A film or a sound at a public link, part by part, as players want it. Many a server knows no parts and sends all of the
// file: that is kept while somebody plays it.

import { EventEmitter, once } from 'node:events';
import type { IncomingMessage } from 'node:http';
import { type Network, openPart } from '../../core/public-fetch.ts';
import { readWithin } from '../../core/within.ts';
import type { ReadStretch } from './chat-video.ts';

/** In bytes: of one part, and of a file that has to be kept. */
const [largestPart, largest] = [8 * 1024 * 1024, 256 * 1024 * 1024];
/** In milliseconds: how long a file is kept that nobody reads. */
const patience = 60_000;
const tooLarge = 'This file is too large to play.';

export function sharedFile(link: string, network?: Network): ReadStretch {
  let whole: ReadStretch | undefined;
  return async (start, end) => {
    if (whole) return whole(start, end);
    const answer = await openPart(link, `bytes=${start}-${end}`, network);
    if (answer.statusCode !== 206) {
      whole = wholeFile(answer, () => (whole = undefined));
      return whole(start, end);
    }
    const { 'content-type': type = '', 'content-range': part = '' } = answer.headers;
    const bytes = await readWithin(answer, largestPart, tooLarge);
    return { type, bytes, size: Number(/\/(\d+)$/.exec(part)?.[1] ?? start + bytes.length) };
  };
}

/** Reads on by itself. A part is there as soon as it has come. */
function wholeFile(answer: IncomingMessage, forget: () => void): ReadStretch {
  const { 'content-type': type = '', 'content-length': length } = answer.headers;
  const news = new EventEmitter();
  let size = Number(length) || 0;
  let bytes = new Uint8Array(Math.min(size, largest) || 1024 * 1024);
  let arrived = 0;
  let failure: unknown;
  let isOver = false;
  let timer: NodeJS.Timeout | undefined;

  async function load(): Promise<void> {
    if (size > largest) throw new Error(tooLarge);
    for await (const part of answer as AsyncIterable<Uint8Array>) {
      const next = arrived + part.length;
      if (next > largest) throw new Error(tooLarge);
      if (next > bytes.length) {
        const larger = new Uint8Array(Math.max(2 * bytes.length, next));
        larger.set(bytes);
        bytes = larger;
      }
      bytes.set(part, arrived);
      arrived = next;
      news.emit('more');
    }
    size = arrived;
  }
  const end = (): void => {
    forget();
    answer.destroy();
  };
  load()
    .catch((error) => {
      failure = error;
      end();
    })
    .finally(() => {
      isOver = true;
      news.emit('more');
    });

  return async (start, last) => {
    clearTimeout(timer);
    timer = setTimeout(end, patience).unref();
    while (!isOver && (!size || arrived <= Math.min(last, size - 1))) await once(news, 'more');
    if (failure) throw failure;
    return { type, size, bytes: bytes.slice(start, Math.min(last + 1, arrived)) };
  };
}
