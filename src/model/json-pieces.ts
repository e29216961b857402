// Writes large values as JSON text piece by piece, so that nobody waits for all of it: a board can have 30 MB.

import { PackedPoints } from './points.ts';

/** A value with more parts than this is written part by part. */
const mostParts = 1000;

/** `write` may have a way of its own for some values. */
export function* jsonPieces<Piece = string>(
  value: unknown,
  write: (value: unknown) => Iterable<string | Piece> | undefined = () => undefined,
): Generator<string | Piece> {
  const own = write(value);
  if (own) {
    yield* own;
    return;
  }
  if (typeof value !== 'object' || !value || value instanceof PackedPoints || partsLeft(value, mostParts) >= 0) {
    yield JSON.stringify(value) ?? 'null';
    return;
  }
  const isList = Array.isArray(value);
  yield isList ? '[' : '{';
  let comma = '';
  for (const [name, part] of Object.entries(value)) {
    if (part === undefined && !isList) continue;
    yield isList ? comma : `${comma}${JSON.stringify(name)}:`;
    yield* jsonPieces(part, write);
    comma = ',';
  }
  yield isList ? ']' : '}';
}

/** The same text in fewer pieces, for places where each has its price. */
export function* joined(pieces: Iterable<string>): Generator<string> {
  let text = '';
  for (const piece of pieces) {
    text += piece;
    if (text.length < 2 ** 16) continue;
    yield text;
    text = '';
  }
  yield text;
}

/** Records that follow each other, and what has been made of their text. */
type Stretch<Kept> = { readonly records: readonly object[]; readonly kept: Kept };

/**
 * Writes lists whose records never change, each stretch of them once: `keep` makes of its text what is kept for the next
 * time, until one of its records is another one.
 */
export function writtenOnce<Kept>(
  keep: (text: string) => Kept,
  length: number,
): (list: readonly object[]) => Generator<string | Kept> {
  const stretches = new WeakMap<object, Stretch<Kept>>();
  return function* (list) {
    const writtenAt = (at: number) => {
      const known = stretches.get(list[at]!);
      return known?.records.every((record, i) => record === list[at + i]) ? known : undefined;
    };
    yield '[';
    for (let at = 0; at < list.length; ) {
      if (at) yield ',';
      const known = writtenAt(at);
      if (known) {
        yield known.kept;
        at += known.records.length;
        continue;
      }
      const first = at;
      const text: string[] = [];
      let size = 0;
      do {
        const record = JSON.stringify(list[at++]);
        text.push(record);
        size += record.length;
        // Time for a pause.
        yield '';
      } while (at < list.length && size < length && !writtenAt(at));
      const stretch = { records: list.slice(first, at), kept: keep(text.join(',')) };
      stretches.set(list[first]!, stretch);
      yield stretch.kept;
    }
    yield ']';
  };
}

/** What is left of `most` when the values in this one are counted off; it stops below zero. */
function partsLeft(value: unknown, most: number): number {
  if (typeof value !== 'object' || !value) return most - 1;
  if (value instanceof PackedPoints) return most - value.length;
  if (Array.isArray(value)) for (let at = 0; at < value.length && most >= 0; at++) most = partsLeft(value[at], most);
  else for (const name in value) most = partsLeft((value as Record<string, unknown>)[name], most);
  return most;
}
