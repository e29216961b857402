// Large values that are JSON text already, such as a board that a worker has read. They join the message to a page
// as they are: reading and writing them once more would hold up the core.

import { randomUUID } from 'node:crypto';

const mark = randomUUID();
let met: Uint8Array[] | undefined;

export class JsonText {
  readonly bytes: Uint8Array;
  constructor(bytes: Uint8Array) {
    this.bytes = bytes;
  }
  toJSON(): string {
    if (!met) throw new Error('This text needs `messageText`.');
    met.push(this.bytes);
    return mark;
  }
}

/** Stands for the value that the text describes, in a message to a page and nowhere else. */
export const jsonText = <T>(bytes: Uint8Array): T => new JsonText(bytes) as T;

/** `JSON.stringify` for what may hold such values: in parts, since joining them would hold up the core too. */
export function messageText(message: unknown): (string | Uint8Array)[] {
  const texts: Uint8Array[] = [];
  met = texts;
  let json: string;
  try {
    json = JSON.stringify(message);
  } finally {
    met = undefined;
  }
  if (!texts.length) return [json];
  const [first = '', ...rest] = json.split(`"${mark}"`);
  return [first, ...rest.flatMap((part, i) => [texts[i]!, part])];
}
