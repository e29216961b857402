// The core's end of one page's bridge: takes its messages in order, answers them, and keeps what is told to the
// page until its socket is there.

import { sentence } from '../bridge/bridge.ts';
import { messageText } from './json-text.ts';
import type { Answered, Asked, ToCore, ToPage } from './page/setup.ts';
import { withResolvers } from './with-resolvers.ts';

/** Answers a message; what it returns is sent back, what it throws becomes a sentence. */
export type Taker = (channel: string, args: unknown[]) => unknown;

/** What carries the messages: a WebSocket, or anything like it. */
export type Line = {
  readonly readyState: number;
  readonly OPEN: number;
  terminate(): void;
  send(part: string | Uint8Array, options: { binary: boolean; fin: boolean }): void;
  on(event: 'message' | 'error' | 'close', listener: (data: unknown) => void): unknown;
};

type Question = { resolve(value: unknown): void; reject(error: Error): void; isSent: boolean };
type Body = { arrived: Promise<Uint8Array>; settle(bytes: Uint8Array | Error): void };

export class PageLink {
  readonly #take: Taker;
  readonly #bodies = new Map<string, Body>();
  #socket: Line | undefined;
  #early: ToPage[] = [];
  readonly #questions = new Map<number, Question>();
  #next = 1;

  constructor(take: Taker) {
    this.#take = take;
  }

  /** A page that loads again comes with a new socket. */
  socket(socket: Line): void {
    this.#socket?.terminate();
    this.#socket = socket;
    this.#leave('The page has loaded again.');
    for (const message of this.#early.splice(0)) sendMessage(socket, message);
    for (const question of this.#questions.values()) question.isSent = true;
    socket.on('message', (data) => {
      const message: ToCore = JSON.parse(String(data));
      void this.#answer(socket, message);
    });
    socket.on('error', () => socket.terminate());
    socket.on('close', () => {
      if (this.#socket !== socket) return;
      this.#socket = undefined;
      this.#leave('The page has closed.');
    });
  }

  body(name: string, bytes: Uint8Array | Error): void {
    this.#body(name).settle(bytes);
  }

  tell(channel: string, news: unknown): void {
    const message: ToPage = [0, channel, news];
    if (this.#socket) sendMessage(this.#socket, message);
    else this.#early.push(message);
  }

  /** Asks the page. Fails when the page that was asked is gone. */
  ask(channel: string, data: unknown): Promise<unknown> {
    const { promise, resolve, reject } = withResolvers<unknown>();
    const id = this.#next++;
    this.#questions.set(id, { resolve, reject, isSent: !!this.#socket });
    this.tell(channel, [id, data] satisfies Asked);
    return promise;
  }

  answered([id, value, error]: Answered): void {
    const question = this.#questions.get(id);
    this.#questions.delete(id);
    if (error === undefined) question?.resolve(value);
    else question?.reject(new Error(error));
  }

  /** The page that was there is gone. A save that waits for the rest of its board would hold up all that come after it. */
  #leave(why: string, all = false): void {
    for (const body of this.#bodies.values()) body.settle(new Error(why));
    this.#bodies.clear();
    for (const [id, { isSent }] of this.#questions) if (isSent || all) this.answered([id, null, why]);
  }

  end(): void {
    this.#socket?.terminate();
    this.#leave('The window has closed.', true);
  }

  async #answer(socket: Line, [id, channel, args, body]: ToCore): Promise<void> {
    let answer: ToPage;
    try {
      if (body !== undefined) args[0] = this.#bodyOf(body);
      answer = [id, await this.#take(channel, args)];
    } catch (error) {
      // A one-way message has nobody who could tell the user.
      if (!id && socket.readyState === socket.OPEN) console.error(`The message "${channel}" failed.`, error);
      answer = [id, null, sentence(error)];
    }
    if (id && socket.readyState === socket.OPEN) sendMessage(socket, answer);
  }

  #bodyOf(name: string): Promise<Uint8Array> {
    const { arrived } = this.#body(name);
    const forget = () => this.#bodies.delete(name);
    arrived.then(forget, forget);
    return arrived;
  }

  /** Whichever comes first, the message that names a body or the body itself, makes the place where they meet. */
  #body(name: string): Body {
    let body = this.#bodies.get(name);
    if (!body) {
      const { promise: arrived, resolve, reject } = withResolvers<Uint8Array>();
      // A handler that refuses at once never looks at it.
      arrived.catch(() => {});
      body = { arrived, settle: (bytes) => (bytes instanceof Error ? reject(bytes) : resolve(bytes)) };
      this.#bodies.set(name, body);
    }
    return body;
  }
}

function sendMessage(socket: Line, message: ToPage): void {
  const parts = messageText(message);
  for (const [at, part] of parts.entries()) socket.send(part, { binary: false, fin: at === parts.length - 1 });
}
