// Writes large values as JSON text without holding up the page: a board can have 30 MB of it, which would take a
// second in one go.

import { jsonPieces, writtenOnce } from '../model/json-pieces.ts';

/** In milliseconds: whatever the user does meanwhile hardly waits. */
const slice = 4;
/** Text of this length becomes bytes, each letter up to three, */
const chunk = 2 ** 17;
/** and so many leave the page's memory at a time. It takes a while each time; with more, longer than a slice. */
const room = 5 * chunk;

const steady = new WeakSet<object>();

/** Says of a list that its records never change, so that the text of each need be written only once. */
export function neverChanging<List extends readonly object[]>(list: List): List {
  steady.add(list);
  return list;
}

/** Shorter lists are written again in no time. */
const shortest = 200;

/**
 * The text of a value that nobody changes meanwhile. It stands for that value in a bulk request to the core, and
 * nowhere else.
 */
export async function inSlices<T>(value: unknown): Promise<T> {
  const written: Blob[] = [];
  const bytes = new Uint8Array(room);
  let filled = 0;
  let text: string[] = [];
  let length = 0;
  const write = (): void => {
    if (filled + 3 * length > room) {
      written.push(new Blob([bytes.subarray(0, filled)]));
      filled = 0;
    }
    if (3 * length > room) written.push(new Blob(text));
    else filled += utf8.encodeInto(text.join(''), bytes.subarray(filled)).written;
    text = [];
    length = 0;
  };
  // Whoever made the value has had a slice already.
  let end = 0;
  for (const piece of jsonPieces(value, steadyText)) {
    if (typeof piece === 'string') {
      text.push(piece);
      length += piece.length;
      if (length >= chunk) write();
    } else {
      write();
      written.push(new Blob([bytes.subarray(0, filled)]), piece);
      filled = 0;
    }
    if (performance.now() >= end) end = await nextSlice();
  }
  write();
  return new Blob([...written, bytes.subarray(0, filled)]) as T;
}

/**
 * The text of such a list without its brackets, in stretches of records that follow each other: as long as all of a
 * stretch is the same, so is its text. Nothing for a short list.
 */
export async function stretchesOf(list: readonly object[]): Promise<Blob[] | undefined> {
  if (list.length < shortest) return undefined;
  const written: Blob[] = [];
  let end = 0;
  for (const piece of steadyPieces(list)) {
    if (typeof piece !== 'string') written.push(piece);
    if (performance.now() >= end) end = await nextSlice();
  }
  return written;
}

/** Lets others have their turn, and answers when they shall have the next one. */
async function nextSlice(): Promise<number> {
  await scheduler.postTask(() => {});
  return performance.now() + slice;
}

const utf8 = new TextEncoder();

const steadyPieces = writtenOnce((text) => new Blob([text]), chunk);

const steadyText = (value: unknown): Iterable<string | Blob> | undefined =>
  steady.has(value as object) && (value as object[]).length >= shortest ? steadyPieces(value as object[]) : undefined;
