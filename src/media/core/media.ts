// Answers a page's request for a local media file, in ranges, so that videos and sounds can seek.

import { open, readFile, stat } from 'node:fs/promises';
import { extname } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { byteRange } from '../../bridge/byte-range.ts';
import { onDrivesOf } from '../../core/drives.ts';
import { clamp } from '../../model/clamp.ts';
import type { Rect } from '../../model/scene.ts';
import type { SchemeAnswer, SchemeRequest } from '../../platform/host.ts';
import { mimeType } from '../media-types.ts';
import { mostPixels, pixelsOf } from '../resource-policy.ts';
import { intactAsset } from './intact.ts';
import { type Sight, shownOf } from './safe-drawings.ts';
import type { Stills } from './stills.ts';

/** In bytes. The first part is short, so that a seek soon has something to show. */
const firstPart = 32 * 1024;
const part = 256 * 1024;

/**
 * Answers "pelmedia://asset/<id>", and with "?fit=512" a still of a picture that is larger than so many pixels; of an
 * animated one "&time=800" is the frame that shows after so many milliseconds, and "&part=0,0,4000,3000" cuts it out of
 * a large one. With "?stands=300x150", a drawing of that size doesn't move. `sightOf` says what pages may see of a file.
 */
export function pelmedia(stills: Stills, sightOf: (path: string) => Promise<Sight>) {
  return async (request: SchemeRequest): Promise<SchemeAnswer> => {
    const { host, pathname, searchParams } = new URL(request.url);
    const asset = host === 'asset' ? await intactAsset(pathname.slice(1)) : undefined;
    if (!asset) return missing('Missing media');
    return onDrivesOf([asset.path], async () => {
      const sight = await sightOf(asset.path);
      if (sight === 'nothing') return unsafe;
      if (sight !== 'whole') return pictureResponse(await shownOf(asset.path, sight), 'image/svg+xml');
      const [, w, h] = /^(\d+)x(\d+)$/.exec(searchParams.get('stands') ?? '') ?? [];
      if (w && h) return pictureResponse(await shownOf(asset.path, { w: Number(w), h: Number(h) }), 'image/svg+xml');
      const [fit = 0, time] = ['fit', 'time'].map((name) => Number(searchParams.get(name)));
      const part = partOf(searchParams.get('part'));
      if (fit && part) return pictureResponse(await stills.part(asset.path, part, fit));
      const still = fit && (await stills.of(asset.path, fit, time));
      if (fit && !still) {
        // Whoever asks for one hasn't got the memory for the largest pictures, nor for all that a few bytes can stand for.
        const { size } = await stat(asset.path);
        if (pixelsOf(asset.large) > Math.max(size, clamp(64 * size, fit ** 2, mostPixels))) return missing('No still');
      }
      return mediaResponse(still || asset.path, request);
    }).catch(() => missing('Media not found'));
  };
}

/** Those who wait for many stills don't wait for one that takes longer than this, in milliseconds. */
const patience = 3000;

/** Many small stills at a time, as data addresses; null for a picture that has none yet. */
export function stillAddresses(stills: Stills, wanted: unknown): Promise<(string | null)[]> {
  const late = wait(patience, undefined, { ref: false });
  const stillOf = async (id: unknown, fit: number): Promise<string | undefined> => {
    const asset = await intactAsset(id);
    return asset && stills.of(asset.path, fit);
  };
  return Promise.all(
    (Array.isArray(wanted) ? wanted : []).map(async ([id, fit]) => {
      const still = await Promise.race([stillOf(id, fit), late]);
      const bytes = still && (await readFile(still).catch(() => undefined));
      return bytes ? `data:${mimeType(extname(still))};base64,${bytes.toString('base64')}` : null;
    }),
  );
}

export async function mediaResponse(path: string, request: SchemeRequest): Promise<SchemeAnswer> {
  const file = await onDrivesOf([path], () => stat(path)).catch(() => undefined);
  if (!file?.isFile()) return missing('Media not found');
  if (request.method !== 'GET' && request.method !== 'HEAD') return { status: 405, headers: { Allow: 'GET, HEAD' } };
  const { size } = file;
  const headers: Record<string, string> = {
    'Content-Type': mimeType(extname(path)),
    'Accept-Ranges': 'bytes',
    'Access-Control-Allow-Origin': '*',
    // The reader of PDFs asks whether it may read parts.
    'Access-Control-Expose-Headers': 'Accept-Ranges, Content-Range',
    'Cache-Control': 'no-store',
  };
  const range = byteRange(request.range, size);
  if (range === null)
    return { status: 416, headers: { ...headers, 'Content-Range': `bytes */${size}`, 'Content-Length': '0' } };
  const { start, end } = range ?? { start: 0, end: size - 1 };
  if (range) headers['Content-Range'] = `bytes ${start}-${end}/${size}`;
  headers['Content-Length'] = String(end - start + 1);
  const empty = request.method === 'HEAD' || size === 0;
  return { status: range ? 206 : 200, headers, ...(!empty && { body: stretch(path, start, end) }) };
}

/** Four whole numbers: the place from the left and the top, the width and the height. */
function partOf(text: string | null): Rect | undefined {
  const [x, y, w, h] = /^\d+,\d+,\d+,\d+$/.test(text ?? '') ? text!.split(',').map(Number) : [];
  return w && h ? { x: x!, y: y!, w, h } : undefined;
}

const pictureResponse = (picture?: Uint8Array, type = 'image/png'): SchemeAnswer =>
  picture
    ? {
        status: 200,
        headers: { 'Content-Type': type, 'Access-Control-Allow-Origin': '*', 'Cache-Control': 'no-store' },
        body: picture,
      }
    : missing('No such part');

const unsafe: SchemeAnswer = { status: 403, headers: { 'Content-Type': 'text/plain' }, body: 'Damaged media' };

const missing = (text: string): SchemeAnswer => ({
  status: 404,
  headers: { 'Content-Type': 'text/plain' },
  body: text,
});

/** The bytes from `start` to `end`, both included. The file is closed also when the page stops listening. */
async function* stretch(path: string, start: number, end: number): AsyncGenerator<Uint8Array> {
  const reach = <T>(work: () => Promise<T>): Promise<T> => onDrivesOf([path], work);
  const file = await reach(() => open(path));
  try {
    for (let at = start; at <= end; ) {
      const length = Math.min(at === start ? firstPart : part, end - at + 1);
      const { buffer, bytesRead } = await reach(() => file.read(Buffer.allocUnsafe(length), 0, length, at));
      if (!bytesRead) throw new Error('The file became shorter while it was read.');
      yield buffer.subarray(0, bytesRead);
      at += bytesRead;
    }
  } finally {
    await file.close();
  }
}
