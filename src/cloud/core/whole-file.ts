// Files that come over the network. Under its name one only ever appears whole.

import { randomUUID } from 'node:crypto';
import { createWriteStream } from 'node:fs';
import { mkdir, rename, rm } from 'node:fs/promises';
import { dirname } from 'node:path';
import { pipeline } from 'node:stream/promises';

type Bytes = ReadableStream<Uint8Array> | null;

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
