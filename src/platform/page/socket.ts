// The page's end of the bridge: one socket that keeps every message in order, and posts beside it for what is
// too large to hold up the others.

import { sentence } from '../../bridge/bridge.ts';
import { type Asked, hostChannel, type ToCore, type ToPage } from './setup.ts';

/** What carries the messages: a WebSocket, or anything like it. */
export type Line = {
  readonly readyState: number;
  send(text: string): void;
  onopen: ((event: Event) => void) | null;
  onmessage: ((message: MessageEvent) => void) | null;
  onclose: ((event: CloseEvent) => void) | null;
};

type Waiting = { resolve(value: unknown): void; reject(error: Error): void };
type Listener = (news: unknown) => void;

/** News that nobody has asked for yet; a page that never listens must not fill its memory. */
const mostWaitingNews = 1000;

export class BridgeSocket {
  readonly #token: string;
  readonly #socket: Line;
  readonly #early: string[] = [];
  readonly #waiting = new Map<number, Waiting>();
  readonly #listeners = new Map<string, Set<Listener>>();
  readonly #unheard = new Map<string, unknown[]>();
  /** A page that loads again starts to count anew; a late body of the old one must not pass for one of the new. */
  readonly #document = Math.random().toString(36).slice(2);
  #next = 1;
  #ended = false;

  /** Without a token nothing can be posted beside the messages. */
  constructor(line: Line, token = '') {
    this.#token = token;
    this.#socket = line;
    this.#socket.onopen = () => {
      for (const text of this.#early.splice(0)) this.#socket.send(text);
    };
    this.#socket.onmessage = ({ data }) => this.#receive(JSON.parse(data));
    this.#socket.onclose = () => {
      this.#ended = true;
      for (const { reject } of this.#waiting.values()) reject(new Error('Quillfen has stopped. Start it again.'));
      this.#waiting.clear();
    };
  }

  ask(channel: string, args: unknown[]): Promise<unknown> {
    return this.#ask((id) => [id, channel, args]);
  }

  /** Like `ask`, with the first argument posted as a body of its own. A page may have written its text already. */
  askWithBody(channel: string, [large, ...rest]: unknown[]): Promise<unknown> {
    const text = large instanceof Blob ? large : (JSON.stringify(large) ?? 'null');
    return this.#ask((id) => {
      const body = `${this.#document}-${id}`;
      fetch(`/bridge/body?t=${this.#token}&name=${body}`, { method: 'POST', body: text }).catch(() => {});
      return [id, channel, [null, ...rest], body];
    });
  }

  tell(channel: string, args: unknown[]): void {
    this.#send([0, channel, args]);
  }

  hear(channel: string, listener: Listener): () => void {
    const listeners = this.#listeners.get(channel) ?? new Set();
    this.#listeners.set(channel, listeners.add(listener));
    const unheard = this.#unheard.get(channel) ?? [];
    this.#unheard.delete(channel);
    for (const news of unheard) attempt(listener, news);
    return () => listeners.delete(listener);
  }

  /** Answers what the core asks there, from its first question on. */
  answer(channel: string, answer: (data: unknown) => unknown): () => void {
    return this.hear(channel, async (asked) => {
      const [id, data] = asked as Asked;
      try {
        this.tell(hostChannel.answer, [id, await answer(data)]);
      } catch (error) {
        this.tell(hostChannel.answer, [id, null, sentence(error)]);
      }
    });
  }

  #ask(message: (id: number) => ToCore): Promise<unknown> {
    if (this.#ended) return Promise.reject(new Error('Quillfen has stopped. Start it again.'));
    const id = this.#next++;
    return new Promise((resolve, reject) => {
      this.#waiting.set(id, { resolve, reject });
      this.#send(message(id));
    });
  }

  #send(message: ToCore): void {
    const text = JSON.stringify(message);
    if (this.#socket.readyState === WebSocket.OPEN) this.#socket.send(text);
    else this.#early.push(text);
  }

  #receive(message: ToPage): void {
    const [id, second, third] = message;
    if (id) {
      const call = this.#waiting.get(id);
      this.#waiting.delete(id);
      if (typeof third === 'string') call?.reject(new Error(third));
      else call?.resolve(second);
      return;
    }
    const channel = second as string;
    const listeners = this.#listeners.get(channel);
    if (listeners?.size) for (const listener of [...listeners]) attempt(listener, third);
    else {
      const unheard = this.#unheard.get(channel) ?? [];
      unheard.push(third);
      if (unheard.length > mostWaitingNews) unheard.shift();
      this.#unheard.set(channel, unheard);
    }
  }
}

function attempt(listener: Listener, news: unknown): void {
  try {
    listener(news);
  } catch (error) {
    reportError(error);
  }
}
