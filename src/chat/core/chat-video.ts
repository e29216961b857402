// Videos in the chat: pages play them from addresses that are good for an hour, and learn neither a path nor the
// account's token.

import { randomUUID } from 'node:crypto';
import { mediaResponse } from '../../media/core/media.ts';
import type { Host, SchemeAnswer, SchemeRequest } from '../../platform/host.ts';

/** Some bytes of a file elsewhere, from `start` on, and how many it has in all. */
export type Stretch = { type: string; size: number; bytes: Uint8Array };
/** Fails with the `status` of a refusal. */
export type ReadStretch = (start: number, end: number) => Promise<Stretch>;

type Entry = { expires: number } & ({ file: string } | { read: ReadStretch });

const lifetime = 3_600_000;
const [mostRemote, mostLocal] = [32, 64];
/** In bytes: the first stretch is short, so that the first picture comes soon. */
const [firstStretch, stretch] = [256 * 1024, 2 * 1024 * 1024];

export type ChatVideo = ReturnType<typeof chatVideo>;

export function chatVideo(host: Pick<Host, 'serve'>) {
  /** By token, oldest first. */
  const entries = new Map<string, Entry>();
  const others = new Map<string, (request: SchemeRequest) => Promise<SchemeAnswer>>();

  function register(entry: { file: string } | { read: ReadStretch }, most: number): string {
    const now = Date.now();
    for (const [token, { expires }] of entries) if (expires <= now) entries.delete(token);
    for (const token of entries.keys()) {
      if (entries.size < most) break;
      entries.delete(token);
    }
    const token = randomUUID();
    entries.set(token, { ...entry, expires: now + lifetime });
    return token;
  }

  host.serve('vqchat', async (request) => {
    const token = new URL(request.url).hostname;
    const other = others.get(token);
    if (other) return other(request);
    const entry = entries.get(token);
    if (!entry || entry.expires <= Date.now()) {
      entries.delete(token);
      return { status: 404, headers: {} };
    }
    if ('file' in entry) return mediaResponse(entry.file, request);
    return remote(entry.read, request).catch(({ status }) => ({
      status: [401, 403, 404, 416].includes(status) ? status : 502,
      headers: {},
    }));
  });

  return {
    /** Of a file on this computer. */
    local: (file: string): string => `vqchat://${register({ file }, mostLocal)}/preview`,
    remote: (read: ReadStretch): string => `vqchat://${register({ read }, mostRemote)}/video`,
    /** Answers everything at "vqchat://<host>/" in another way. */
    add(host: string, answer: (request: SchemeRequest) => Promise<SchemeAnswer>): void {
      others.set(host, answer);
    },
  };
}

/**
 * Reads stretch by stretch, only as far as the player wants. One answer for all of a long video would last longer than
 * a call to the online service may.
 */
async function remote(read: ReadStretch, { range = '' }: SchemeRequest): Promise<SchemeAnswer> {
  const [, from = '', to = ''] = /^bytes=(\d*)-(\d*)$/.exec(range) ?? [];
  const start = from ? Number(from) : 0;
  const first = await read(start, Math.min(to ? Number(to) : Infinity, start + firstStretch - 1));
  if (!/^(video|audio)\//i.test(first.type)) return { status: 415, headers: {} };
  const { size } = first;
  const end = from && to ? Math.min(Number(to), size - 1) : size - 1;
  async function* body(): AsyncGenerator<Uint8Array> {
    let at = start + first.bytes.length;
    yield first.bytes;
    while (at <= end) {
      const { bytes } = await read(at, Math.min(at + stretch - 1, end));
      if (!bytes.length) throw new Error('The video has ended early.');
      at += bytes.length;
      yield bytes;
    }
  }
  return {
    status: range ? 206 : 200,
    headers: {
      'Content-Type': first.type,
      'Content-Length': String(end - start + 1),
      ...(range && { 'Content-Range': `bytes ${start}-${end}/${size}` }),
      'Accept-Ranges': 'bytes',
      'Cache-Control': 'no-store',
      'X-Content-Type-Options': 'nosniff',
      'Access-Control-Allow-Origin': '*',
    },
    body: body(),
  };
}

/** What an answer to a request for a range holds. */
export async function stretchOf(answer: Response): Promise<Stretch> {
  const bytes = new Uint8Array(await answer.arrayBuffer());
  const [, all] = /\/(\d+)$/.exec(answer.headers.get('content-range') ?? '') ?? [];
  return { type: answer.headers.get('content-type') ?? '', size: all ? Number(all) : bytes.length, bytes };
}
