// What a handler answers when it isn't plain JSON: files, pages, redirects, streams.

import { createReadStream } from 'node:fs';
import { stat } from 'node:fs/promises';
import type { IncomingMessage, OutgoingHttpHeaders, ServerResponse } from 'node:http';
import { pipeline } from 'node:stream/promises';
import { byteRange } from '../bridge/byte-range.ts';
import { Refusal } from './refusal.ts';

export class Reply {
  readonly status: number;
  readonly headers: OutgoingHttpHeaders;
  readonly write: (response: ServerResponse) => unknown;

  /**
   * A text or buffer gets its length in bytes, so "é" counts as 2. The given headers are spread
   * after it and win. A function gets no length here: whoever passes one has to name it in the
   * headers, as file does.
   */
  constructor(status: number, headers: OutgoingHttpHeaders, write: string | Buffer | Reply['write'] = '') {
    this.status = status;
    const isWhole = typeof write !== 'function';
    this.headers = isWhole && status !== 204 ? { 'Content-Length': Buffer.byteLength(write), ...headers } : headers;
    this.write = isWhole ? (response) => response.end(write) : write;
  }
}

export const jsonType = { 'Content-Type': 'application/json; charset=utf-8' };

export const json = (value: unknown, status = 200): Reply => new Reply(status, jsonType, JSON.stringify(value));

/** The next page of somebody who has sent a form. */
export const redirect = (location: string, headers: OutgoingHttpHeaders = {}): Reply =>
  new Reply(303, { Location: location, ...headers });

/** A file, or the part of it that the request asks for. */
export async function file(
  path: string,
  type: string,
  request?: { message: IncomingMessage },
  headers: OutgoingHttpHeaders = {},
): Promise<Reply> {
  // Asked before there is a Reply, so that a missing file becomes a 404 while no header has gone
  // out. Other failures pass unchanged.
  const { size } = await stat(path).catch((cause: NodeJS.ErrnoException) => {
    throw cause.code === 'ENOENT' ? new Refusal(404, 'This file is missing in the online service.', { cause }) : cause;
  });
  // Null means that no such part exists, undefined that the whole file is wanted.
  const range = byteRange(request?.message.headers.range, size);
  if (range === null) return new Reply(416, { 'Content-Range': `bytes */${size}` });
  // Both ends are included: a file of 10 bytes gives 0 to 9 and the length 9 - 0 + 1 = 10. An
  // empty one gives the end -1 and the length 0; createReadStream would refuse that end, so the
  // response just ends.
  const { start, end } = range ?? { start: 0, end: size - 1 };
  return new Reply(
    range ? 206 : 200,
    {
      'Content-Type': type,
      'Content-Length': end - start + 1,
      'Accept-Ranges': 'bytes',
      ...(range && { 'Content-Range': `bytes ${start}-${end}/${size}` }),
      ...headers,
    },
    (response) => (size ? pipeline(createReadStream(path, { start, end }), response) : response.end()),
  );
}
