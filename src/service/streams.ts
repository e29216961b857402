// Event streams: one JSON object on a line for whatever happens on a board or in a conversation. The application reads
// them through calls that may last 120 seconds, so each is ended before and opened again at once.

import type { ServerResponse } from 'node:http';
import { Reply } from './reply.ts';

const lifetime = 100_000;
const pause = 20_000;
/** A longer line breaks the stream of everybody who hears it. */
export const longestLine = 65_000;
/** Who has fallen this far behind reads everything anew. */
const longestQueue = 4 * 1024 * 1024;
/** Of one member. Each may have that much waiting; an application hears a few, and lost lines seem open for a while. */
const mostStreams = 30;

type Listener = { account: string; response: ServerResponse };

/** One that has been ended stays until its last bytes are gone. */
function send({ response }: Listener, line: string): void {
  if (response.writableEnded) return;
  if (response.writableLength > longestQueue) response.destroy();
  else response.write(line);
}

export class Streams {
  readonly #places = new Map<string, Set<Listener>>();
  /** By account, the oldest first. */
  readonly #responses = new Map<string, Set<ServerResponse>>();

  /** The stream of one place, such as `board:<id>`, for one member. */
  open(place: string, account: string): Reply {
    // A web server in front would hold the lines back until there are many.
    const headers = { 'Content-Type': 'application/x-ndjson; charset=utf-8', 'X-Accel-Buffering': 'no' };
    return new Reply(200, headers, (response) => {
      const listener = { account, response };
      const listeners = this.#places.get(place) ?? new Set();
      this.#places.set(place, listeners.add(listener));
      this.#makeRoom(account, response);
      send(listener, '{"type":"connected"}\n');
      const beat = setInterval(() => send(listener, '\n'), pause);
      const end = setTimeout(() => response.end(), lifetime);
      response.once('close', () => {
        clearInterval(beat);
        clearTimeout(end);
        listeners.delete(listener);
        if (!listeners.size && this.#places.get(place) === listeners) this.#places.delete(place);
      });
    });
  }

  #makeRoom(account: string, response: ServerResponse): void {
    const own = this.#responses.get(account) ?? new Set();
    this.#responses.set(account, own.add(response));
    response.once('close', () => {
      own.delete(response);
      if (!own.size && this.#responses.get(account) === own) this.#responses.delete(account);
    });
    for (const oldest of [...own].slice(0, -mostStreams)) oldest.destroy();
  }

  /** Tells everybody there. */
  tell(place: string, news: { type: string; [field: string]: unknown }): void {
    const listeners = this.#places.get(place);
    if (!listeners) return;
    const line = `${JSON.stringify(news)}\n`;
    if (line.length > longestLine) throw new Error(`An event of type ${news.type} is too long.`);
    for (const listener of listeners) send(listener, line);
  }

  /** Ends the streams there, or those of a member who may no longer hear them. */
  end(place: string, only?: string): void {
    for (const { account, response } of this.#places.get(place) ?? [])
      if (only === undefined || account === only) response.end();
  }

  /** Breaks them off, as a failing network does. */
  cut(place: string): void {
    for (const { response } of this.#places.get(place) ?? []) response.destroy();
  }

  get places(): string[] {
    return [...this.#places.keys()];
  }
}

export const boardPlace = (board: string): string => `board:${board}`;
export const conversationPlace = (conversation: string): string => `conversation:${conversation}`;
/** For what one member has to read anew, wherever it happened: `{ type: 'inbox' }`. */
export const accountPlace = (account: string): string => `account:${account}`;
