// Files that come over the network. Under its name one only ever appears whole.

import { randomUUID } from 'node:crypto';
import { createWriteStream } from 'node:fs';
import { mkdir, rename, rm } from 'node:fs/promises';
import { dirname } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { unreachable } from './cloud-fetch.ts';

/** In bytes. */
const partSize = 8 * 1024 * 1024;

/**
 * A file of the online service, whose calls may last for 120 seconds: on most lines a film takes longer. `call` asks for it
 * with these headers.
 */
export async function* inParts(call: (headers: { Range: string }) => Promise<Response>): AsyncGenerator<Uint8Array> {
  for (let start = 0, size = Infinity; start < size; start += partSize) {
    const { headers, body } = await call({ Range: `bytes=${start}-${start + partSize - 1}` });
    try {
      yield* (body ?? []) as AsyncIterable<Uint8Array>;
    } catch (cause) {
      throw unreachable(cause);
    }
    // Without it, this was the whole file.
    size = Number(/\/(\d+)$/.exec(headers.get('Content-Range') ?? '')?.[1] ?? 0);
  }
}

type Bytes = ReadableStream<Uint8Array> | AsyncIterable<Uint8Array> | null;

export async function writeWhole(path: string, size: number, bytes: Bytes, signal: AbortSignal): Promise<void> {
  const temporary = `${path}.${randomUUID()}.download`;
  try {
    await mkdir(dirname(path), { recursive: true });
    await pipeline(exactly(size, bytes), createWriteStream(temporary, { flags: 'wx' }), { signal });
    await rename(temporary, path);
  } finally {
    await rm(temporary, { force: true });
  }
}

/** The bytes, as long as they are as many as was said. */
async function* exactly(size: number, bytes: Bytes): AsyncGenerator<Uint8Array> {
  let received = 0;
  for await (const part of (bytes ?? []) as AsyncIterable<Uint8Array>) {
    received += part.length;
    if (received > size) break;
    yield part;
  }
  if (received !== size) throw new Error('Reference download was incomplete.');
}
