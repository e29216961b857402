// JSON answers of any size. A full board has 15 MB: others have their turn while it is written, it goes out compressed,
// and what hasn't changed since is neither written nor compressed again.

import type { IncomingMessage } from 'node:http';
import { Readable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import { setImmediate as turn } from 'node:timers/promises';
import { promisify } from 'node:util';
import { constants, createGunzip, gzip, gzipSync } from 'node:zlib';
import { jsonPieces, writtenOnce } from '../model/json-pieces.ts';
import { jsonType, Reply } from './reply.ts';

/** In signs. What is shorter goes out as it is. */
const part = 2 ** 16;
/** In milliseconds. */
const slice = 4;

const options = { level: constants.Z_BEST_SPEED };
const packing = promisify(gzip) as (text: string, how: typeof options) => Promise<Buffer>;
const pack = (text: string): Promise<Buffer> => packing(text, options);
/** It stands between all parts that are kept. */
const comma = gzipSync(',');

const kept = writtenOnce(pack, part);
/** Lists of a board's records are frozen, as the records never change. */
const keptText = (value: unknown): Iterable<string | Promise<Buffer>> | undefined =>
  Array.isArray(value) && Object.isFrozen(value) && value.length ? kept(value) : undefined;

export async function largeJson(value: unknown, { headers }: Pick<IncomingMessage, 'headers'>): Promise<Reply> {
  const packed: (Buffer | Promise<Buffer>)[] = [];
  let text = '';
  let end = performance.now() + slice;
  for (const piece of jsonPieces(value, keptText)) {
    if (typeof piece === 'string') text += piece;
    if (text && (typeof piece !== 'string' || text.length >= part)) {
      packed.push(text === ',' ? comma : pack(text));
      text = '';
    }
    if (typeof piece !== 'string') packed.push(piece);
    if (performance.now() < end) continue;
    await turn();
    end = performance.now() + slice;
  }
  if (!packed.length) return new Reply(200, jsonType, text);
  const parts = await Promise.all(text ? [...packed, pack(text)] : packed);
  if (!/\bgzip\b/.test(String(headers['accept-encoding'])))
    return new Reply(200, jsonType, (response) => pipeline(Readable.from(parts), createGunzip(), response));
  const size = parts.reduce((sum, { length }) => sum + length, 0);
  return new Reply(200, { ...jsonType, 'Content-Encoding': 'gzip', 'Content-Length': size }, (response) => {
    for (const each of parts) response.write(each);
    response.end();
  });
}
