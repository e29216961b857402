// A request as handlers see it. The body is read only when a handler asks for it, after it is clear who is asking.

import type { IncomingMessage } from 'node:http';
import { type Fields, fields } from '../model/reading.ts';
import { Refusal } from './refusal.ts';

const largestBody = 64 * 1024 * 1024;

export type Incoming = {
  readonly message: IncomingMessage;
  /** Values of the path's named parts. */
  readonly path: Readonly<Record<string, string>>;
  readonly query: Readonly<Record<string, string>>;
  /** The fields of the JSON body; none without a body. */
  body(largest?: number): Promise<Fields>;
  /** The body as it came. */
  bytes(largest?: number): Promise<Buffer>;
};

export function incoming(
  message: IncomingMessage,
  path: Readonly<Record<string, string>>,
  search: URLSearchParams,
): Incoming {
  const bytes = (largest = largestBody) => readBytes(message, largest);
  return {
    message,
    path,
    query: Object.fromEntries(search),
    bytes,
    body: async (largest) => readJson(await bytes(largest)),
  };
}

/** Refuses a longer body as soon as that is known. */
export async function readBytes(
  message: IncomingMessage,
  largest: number,
  refusal: Error = tooLarge(),
): Promise<Buffer> {
  if (Number(message.headers['content-length']) > largest) throw refusal;
  const parts: Buffer[] = [];
  let size = 0;
  try {
    for await (const part of message.iterator({ destroyOnReturn: false })) {
      size += part.length;
      if (size > largest) throw refusal;
      parts.push(part);
    }
  } catch (cause) {
    if (cause instanceof Refusal) throw cause;
    throw new Refusal(400, 'The request ended before all of it had arrived.', { cause });
  }
  return parts.length === 1 ? parts[0]! : Buffer.concat(parts, size);
}

const tooLarge = (): Refusal => new Refusal(413, 'This is too large for the online service.');

function readJson(bytes: Buffer): Fields {
  if (!bytes.length) return fields(undefined);
  try {
    return fields(JSON.parse(bytes.toString()));
  } catch (cause) {
    throw new Refusal(400, 'The online service could not read this request.', { cause });
  }
}

/** The fields of a page's form. */
export async function readForm(request: Pick<Incoming, 'bytes'>): Promise<Readonly<Record<string, string>>> {
  return Object.fromEntries(new URLSearchParams((await request.bytes(1024 * 1024)).toString()));
}
