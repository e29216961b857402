// Reads the text of one user's conversations without making anything of the pictures in it, which are nearly all of it:
// they stay where they are until somebody wants to see one.

import type { StoredConversation } from '../conversation.ts';

/** A conversation as JSON in which each long text is named by its number, as `"<mark>:0"`. */
export type Unread = { text: string; mark: string; longTexts: Uint8Array[] };

/** In bytes. */
const longest = 4000;
const start = '{"sessions":[';
const [quote, backslash, comma] = [0x22, 0x5c, 0x2c];
const opening = new Set([0x5b, 0x7b]);
const closing = new Set([0x5d, 0x7d]);

/** Each conversation as the bytes of its JSON, and the state without them. */
export function split(state: Uint8Array): { sessions: Uint8Array[]; rest: string } {
  const bytes = Buffer.from(state.buffer, state.byteOffset, state.length);
  if (bytes.toString('latin1', 0, start.length) !== start) throw new Error('These are no conversations.');
  const sessions: Uint8Array[] = [];
  let from = start.length;
  let depth = 0;
  let end = 0;
  walk(bytes, from, (at) => {
    const byte = bytes[at]!;
    if (opening.has(byte)) depth++;
    else if (byte === comma ? depth === 0 : closing.has(byte) && --depth < 0) {
      if (at > from) sessions.push(bytes.subarray(from, at));
      from = at + 1;
      if (byte !== comma) end = from;
    }
    return end > 0;
  });
  return { sessions, rest: `{${bytes.toString('utf8', end).replace(/^,/, '')}` };
}

export function unread(session: Uint8Array, mark: string): Unread {
  const bytes = Buffer.from(session.buffer, session.byteOffset, session.length);
  const longTexts: Uint8Array[] = [];
  let text = '';
  let from = 0;
  walk(
    bytes,
    0,
    () => false,
    (begin, end) => {
      if (end - begin <= longest) return;
      text += `${bytes.toString('utf8', from, begin)}"${mark}:${longTexts.length}"`;
      longTexts.push(bytes.subarray(begin, end));
      from = end;
    },
  );
  return { text: text + bytes.toString('utf8', from), mark, longTexts };
}

/** Goes through all that stands outside of strings, until `isEnd`; strings are passed over, and told with their quotes. */
function walk(
  bytes: Buffer,
  from: number,
  isEnd: (at: number) => boolean,
  tell: (begin: number, end: number) => void = () => {},
): void {
  for (let at = from; at < bytes.length; at++) {
    if (bytes[at] !== quote) {
      if (isEnd(at)) return;
      continue;
    }
    let end = at;
    let escapes = 0;
    do {
      end = bytes.indexOf(quote, end + 1);
      if (end < 0) throw new Error('These conversations are cut off.');
      for (escapes = 0; bytes[end - 1 - escapes] === backslash; ) escapes++;
    } while (escapes % 2);
    tell(at, end + 1);
    at = end;
  }
}

export function revived({ text, mark, longTexts }: Unread): StoredConversation {
  const session = JSON.parse(text) as StoredConversation;
  if (longTexts.length) bringLater(session, `${mark}:`, longTexts);
  return session;
}

function bringLater(record: object, mark: string, longTexts: readonly Uint8Array[]): void {
  for (const [key, value] of Object.entries(record)) {
    if (typeof value === 'object' && value) bringLater(value, mark, longTexts);
    if (typeof value !== 'string' || !value.startsWith(mark)) continue;
    const keep = (value: unknown) =>
      Object.defineProperty(record, key, { value, writable: true, enumerable: true, configurable: true });
    const read = () => {
      const { buffer, byteOffset, length } = longTexts[Number(value.slice(mark.length))]!;
      const text: unknown = JSON.parse(Buffer.from(buffer, byteOffset, length).toString());
      keep(text);
      return text;
    };
    Object.defineProperty(record, key, { get: read, set: keep, enumerable: true, configurable: true });
  }
}
