// A board as JSON text in memory of its own. Such a text moves from thread to thread without being copied, and is
// gone from where it was.

import { isAscii } from 'node:buffer';

export type BoardText = Uint8Array<ArrayBuffer>;

export const readBoard = (text: Uint8Array): unknown => {
  const bytes = Buffer.from(text.buffer, text.byteOffset, text.length);
  // Most boards are nothing but plain letters. These are taken as they are, and 27 MB of them in no time.
  return JSON.parse(isAscii(bytes) ? bytes.toString('latin1') : bytes.toString());
};

export const writeBoard = (scene: unknown): BoardText => new TextEncoder().encode(JSON.stringify(scene));

/** What has to move with a message: the texts among the values, or in a field `scene` of theirs. */
export const movedWith = (...values: unknown[]): ArrayBuffer[] =>
  values
    .flatMap((value) => [value, (value as { scene?: unknown } | null | undefined)?.scene])
    .filter((value) => value instanceof Uint8Array)
    .map((text) => (text as BoardText).buffer);
