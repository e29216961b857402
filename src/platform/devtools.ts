// The conversation with the browser: DevTools messages, each ended by a zero byte, over two pipes.
// A page that hangs, crashes or closes never answers, so every call either has a limit or fails when its
// session ends. The browser cuts the line at a message of 100 MB; what may be large goes another way (parcels.ts).

import type { Readable, Writable } from 'node:stream';
import type { Protocol } from 'devtools-protocol/types/protocol.d.ts';
import type { ProtocolMapping } from 'devtools-protocol/types/protocol-mapping.d.ts';

type Commands = ProtocolMapping.Commands;
type Events = ProtocolMapping.Events;

export type { Protocol };

type Waiting = {
  session: string | undefined;
  method: string;
  resolve: (value: never) => void;
  reject: (error: Error) => void;
};
type Message = {
  id?: number;
  method?: keyof Events;
  params?: unknown;
  result?: unknown;
  error?: { message: string };
  sessionId?: string;
};
type Listener = (params: never, session: string | undefined) => void;

/** In letters, each of which may take three bytes. */
const longestMessage = 2 ** 25;

export class Devtools {
  readonly #output: Writable;
  readonly #waiting = new Map<number, Waiting>();
  readonly #listeners = new Map<string, Listener[]>();
  #next = 1;
  #ended: Error | undefined;
  /** Resolves when nothing reaches the browser any more, dead or alive. */
  readonly cut: Promise<void>;

  constructor(output: Writable, input: Readable) {
    this.#output = output;
    // A write to a dead browser fails here; the end of the input tells the callers.
    output.on('error', () => {});
    input.on('error', () => {});
    this.cut = new Promise((resolve) => input.once('close', resolve));
    let parts: Buffer[] = [];
    input.on('data', (chunk: Buffer) => {
      let end = chunk.indexOf(0);
      while (end >= 0) {
        parts.push(chunk.subarray(0, end));
        const text = Buffer.concat(parts).toString();
        parts = [];
        chunk = chunk.subarray(end + 1);
        this.#receive(JSON.parse(text));
        end = chunk.indexOf(0);
      }
      if (chunk.length) parts.push(chunk);
    });
  }

  /** Asks the browser, or with a session one of its pages or frames. */
  send<M extends keyof Commands>(
    method: M,
    params?: Commands[M]['paramsType'][0],
    session?: string,
    limit?: number,
  ): Promise<Commands[M]['returnType']> {
    if (this.#ended) return Promise.reject(this.#ended);
    const id = this.#next++;
    const text = JSON.stringify({ id, method, params, sessionId: session });
    if (text.length > longestMessage) return Promise.reject(new Error('This is too large for the browser.'));
    return new Promise((resolve, reject) => {
      this.#waiting.set(id, { session, method, resolve, reject });
      const giveUp = () => this.#settle(id)?.reject(new Error('The window does not answer.'));
      if (limit) setTimeout(giveUp, limit).unref();
      this.#output.write(`${text}\0`);
    });
  }

  on<E extends keyof Events>(event: E, listener: (params: Events[E][0], session: string | undefined) => void): void {
    const listeners = this.#listeners.get(event) ?? [];
    listeners.push(listener as Listener);
    this.#listeners.set(event, listeners);
  }

  /** Fails what a page still owes; with `keep`, but for the commands of those domains. */
  abandon(session: string, reason: string, keep?: RegExp): void {
    for (const [id, call] of this.#waiting)
      if (call.session === session && !keep?.test(call.method)) this.#settle(id)?.reject(new Error(reason));
  }

  end(reason: string): void {
    this.#ended ??= new Error(reason);
    for (const id of [...this.#waiting.keys()]) this.#settle(id)?.reject(this.#ended);
  }

  #settle(id: number): Waiting | undefined {
    const call = this.#waiting.get(id);
    this.#waiting.delete(id);
    return call;
  }

  #receive(message: Message): void {
    if (message.id) {
      const call = this.#settle(message.id);
      if (message.error) call?.reject(new Error(message.error.message));
      else call?.resolve(message.result as never);
    } else if (message.method) {
      for (const listener of this.#listeners.get(message.method) ?? [])
        listener(message.params as never, message.sessionId);
    }
  }
}
