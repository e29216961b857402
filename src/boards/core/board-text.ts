// A board as JSON text in memory of its own. Such a text moves from thread to thread without being copied, and is
// gone from where it was.

import { isAscii } from 'node:buffer';
import { messageText } from '../../platform/json-text.ts';

export type BoardText = Uint8Array<ArrayBuffer>;

export const readBoard = (text: Uint8Array): unknown => {
  const bytes = Buffer.from(text.buffer, text.byteOffset, text.length);
  // Most boards are nothing but plain letters. These are taken as they are, and 27 MB of them in no time.
  return JSON.parse(isAscii(bytes) ? bytes.toString('latin1') : bytes.toString());
};

export const writeBoard = (scene: unknown): BoardText => joinText(messageText(scene));

export function joinText(pieces: readonly (string | Uint8Array)[]): BoardText {
  const parts = pieces.map((part) => (typeof part === 'string' ? new TextEncoder().encode(part) : part));
  if (parts.length === 1) return parts[0] as BoardText;
  const text = new Uint8Array(parts.reduce((sum, { length }) => sum + length, 0));
  let at = 0;
  for (const part of parts) {
    text.set(part, at);
    at += part.length;
  }
  return text;
}

/** What has to move with a message: the texts among the values, or in a field `scene` of theirs. */
export const movedWith = (...values: unknown[]): ArrayBuffer[] =>
  values
    .flatMap((value) => [value, (value as { scene?: unknown } | null | undefined)?.scene])
    .filter((value) => value instanceof Uint8Array)
    .map((text) => (text as BoardText).buffer);
