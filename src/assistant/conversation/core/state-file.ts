// One user's conversations as a file: JSON, encrypted as a whole. They may hold hundreds of megabytes of pictures, so what
// hasn't changed since the last save is kept as the text that it was.

import { randomUUID } from 'node:crypto';
import { readIfThere, replaceFile } from '../../../core/json-file.ts';
import { decryptBytes, encryptPieces } from '../../../service/cipher.ts';
import type { OwnerState, StoredConversation } from '../conversation.ts';
import { split, type Unread, unread } from './state-text.ts';

/** A record as JSON text in which long texts are named by their numbers: those that are new come along. */
export type Written = { text: string; longTexts: [name: number, text: string][] };

export type StateNews = {
  /** What stands between the texts' numbers and quotes, unknown to whoever wrote the texts. */
  mark: string;
  /** All conversations, in their order. */
  order: string[];
  /** The state without them. */
  rest: Omit<OwnerState, 'sessions'>;
  changed: (Written & { id: string })[];
};

export type StoredState = { sessions: Unread[]; rest: StateNews['rest'] };

export class StateFile {
  readonly #path: string;
  readonly #key: Uint8Array;
  /** Each conversation as its text, by its id. */
  #texts = new Map<string, readonly Uint8Array[]>();
  #longTexts = new Map<string, Map<number, Uint8Array>>();

  constructor(path: string, key: Uint8Array) {
    this.#path = path;
    this.#key = key;
  }

  /** Nothing where there is no file yet. */
  async read(): Promise<StoredState | undefined> {
    const data = await readIfThere(this.#path);
    if (!data) return undefined;
    const { sessions: texts, rest } = split(decryptBytes(this.#key, data));
    const mark = randomUUID();
    const sessions = texts.map((text) => unread(text, mark));
    this.#texts = new Map(texts.map((text, at) => [JSON.parse(sessions[at]!.text).id, [text]]));
    return { sessions, rest: JSON.parse(rest) };
  }

  async write({ mark, order, rest, changed }: StateNews): Promise<void> {
    for (const { id, ...written } of changed) this.#texts.set(id, this.#assembled(id, mark, written));
    const pieces = order.flatMap((id, at) => [...(at ? [comma] : []), ...known(this.#texts, id)]);
    const others = JSON.stringify(rest);
    const start = Buffer.from('{"sessions":[');
    const end = Buffer.from(others === '{}' ? ']}' : `],${others.slice(1)}`);
    await replaceFile(this.#path, encryptPieces(this.#key, [start, ...pieces, end]), 0o600);
  }

  #assembled(id: string, mark: string, { text, longTexts }: Written): Uint8Array[] {
    const before = this.#longTexts.get(id) ?? new Map<number, Uint8Array>();
    for (const [name, longText] of longTexts) before.set(name, Buffer.from(JSON.stringify(longText)));
    const used = new Map<number, Uint8Array>();
    const pieces = text.split(new RegExp(`"${mark}:(\\d+)"`)).map((piece, at) => {
      if (at % 2 === 0) return Buffer.from(piece);
      const longText = known(before, Number(piece));
      used.set(Number(piece), longText);
      return longText;
    });
    this.#longTexts.set(id, used);
    return pieces;
  }
}
const comma = Buffer.from(',');

/** The thread that had it may have died. Then nothing is written until all of it comes again. */
function known<Key, Text>(texts: ReadonlyMap<Key, Text>, key: Key): Text {
  const text = texts.get(key);
  if (text === undefined) throw new Error('The conversations could not be saved.');
  return text;
}

/** In characters. */
const longest = 4000;

/** Writes conversations as `StateFile` takes them. It remembers which of their long texts that already has. */
export function conversationWriter(mark: string) {
  const names = new WeakMap<StoredConversation, Map<string, number>>();
  let last = 0;
  return (session: StoredConversation): Written => {
    const known = names.get(session) ?? new Map<string, number>();
    const used = new Map<string, number>();
    const longTexts: Written['longTexts'] = [];
    const nameOf = (text: string): number => {
      const name = used.get(text) ?? known.get(text) ?? ++last;
      if (!used.has(text) && !known.has(text)) longTexts.push([name, text]);
      used.set(text, name);
      return name;
    };
    const text = JSON.stringify(session, (_, value: unknown) =>
      typeof value === 'string' && value.length > longest ? `${mark}:${nameOf(value)}` : value,
    );
    names.set(session, used);
    return { text, longTexts };
  };
}
