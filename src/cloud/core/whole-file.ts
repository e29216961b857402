// Files that come over the network. Under its name one only ever appears whole.

import { randomUUID } from 'node:crypto';
import { createWriteStream } from 'node:fs';
import { mkdir, rename, rm, stat } from 'node:fs/promises';
import { dirname } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { setTimeout as wait } from 'node:timers/promises';
import { isPassing, statusOf } from './api.ts';
import { unreachable } from './cloud-fetch.ts';
import { Pace } from './pace.ts';

/** In milliseconds, without a byte. */
const patience = 30_000;
/** In milliseconds, before the rest is asked for once more. */
const pauses = [500, 2000, 5000];

/**
 * A file of the online service or of a host, from its byte `start` on. `call` asks with these options for one piece after
 * the other, and again for what a break of the line has cost; it fails once nothing comes any more.
 */
export async function* steadyFile(
  call: (options: { headers: { Range: string }; longest: number }) => Promise<Response>,
  { start = 0, signal, pace = new Pace() }: { start?: number; signal?: AbortSignal; pace?: Pace } = {},
): AsyncGenerator<Uint8Array> {
  let failures = 0;
  for (let at = start, size = Infinity; at < size; ) {
    const before = at;
    const begun = performance.now();
    let failure: unknown;
    try {
      const Range = `bytes=${at}-${at + pace.piece - 1}`;
      const { status, headers, body } = await call({ headers: { Range }, longest: patience });
      // Whoever knows no ranges begins anew.
      if (status !== 206 && at) throw unreachable(new Error('The rest of the file can’t be had.'));
      size = Number(
        /\/(\d+)$/.exec(headers.get('Content-Range') ?? '')?.[1] ?? headers.get('Content-Length') ?? Number.NaN,
      );
      for await (const part of (body ?? []) as AsyncIterable<Uint8Array>) {
        at += part.length;
        yield part;
      }
      if (Number.isNaN(size)) return;
      pace.took(performance.now() - begun, at - before);
    } catch (error) {
      if (Number.isNaN(size)) throw unreachable(error);
      failure = error;
      pace.lost();
    }
    if (at > before) failures = 0;
    else if (at < size) failure ??= new Error('Nothing came of the file.');
    if (!failure) continue;
    const pause = pauses[failures++];
    if (signal?.aborted || !isPassing(failure) || !pause) throw statusOf(failure) ? failure : unreachable(failure);
    await wait(pause, undefined, signal && { signal });
  }
}

/**
 * `read` answers the bytes from a place on. Should the line break before the end, what has arrived is kept beside the file,
 * and counts the next time.
 */
export async function writeWhole(
  path: string,
  size: number,
  read: (start: number) => AsyncIterable<Uint8Array>,
  signal: AbortSignal,
): Promise<void> {
  const begun = `${path}.${size}.part`;
  const temporary = `${path}.${size}.${randomUUID()}.download`;
  await mkdir(dirname(path), { recursive: true });
  // Only one can go on with it.
  await rename(begun, temporary).catch(() => {});
  let received = await stat(temporary).then(
    (status) => status.size,
    () => 0,
  );
  let isCutOff = false;
  async function* rest(): AsyncGenerator<Uint8Array> {
    try {
      if (received < size)
        for await (const part of read(received)) {
          received += part.length;
          if (received > size) break;
          yield part;
        }
    } catch (error) {
      isCutOff = true;
      throw error;
    }
    if (received !== size) throw new Error('Reference download was incomplete.');
  }
  try {
    await pipeline(rest, createWriteStream(temporary, { flags: 'a' }), { signal });
    await rename(temporary, path);
  } catch (error) {
    if (isCutOff || signal.aborted) await rename(temporary, begun).catch(() => {});
    throw error;
  } finally {
    await rm(temporary, { force: true });
  }
}
