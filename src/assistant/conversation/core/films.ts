// Films that the user shows to the assistant, each beside an encrypted record of its name. A model sees stills of them; the
// page plays them at addresses that are good for ten minutes.

import { randomBytes, randomUUID } from 'node:crypto';
import { mkdir, open, readdir, readFile, rm, stat, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { Readable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import { beginningOf } from '../../../imports/core/save-body.ts';
import { mediaResponse } from '../../../media/core/media.ts';
import type { ReadUnseen } from '../../../media/core/unseen-reader.ts';
import { demand, isList, isText } from '../../../model/reading.ts';
import type { Secrets } from '../../../platform/host.ts';
import { sha256 } from '../../core/fingerprint.ts';
import type { ReadFilm } from '../../film.ts';
import type { Attachment } from '../conversation.ts';
import type { VideoStore } from './parts.ts';

export type FilmOptions = {
  folder: string;
  secrets: Secrets;
  /** Has a page that nobody sees look at a file. */
  read: ReadUnseen;
  /** In bytes: one film, and all of one owner. */
  limits?: { one: number; all: number };
};

type Record = { id: string; name: string; kind: 'video' };

/**
 * In characters.
 */
const longestName = 180;
/** In milliseconds. */
const ticketLife = 600_000;

export function createFilms({
  folder,
  secrets,
  read,
  limits = { one: 2 ** 29, all: 2 ** 31 },
}: FilmOptions): VideoStore {
  // Kept in memory alone: an address handed out before a restart no longer plays after it.
  const tickets = new Map<string, { owner: string; id: string; expires: number }>();

  // The hash gives a folder name of fixed form, whatever characters the owner's name has.
  const placeOf = (owner: string): string => join(folder, sha256(owner));
  const fileOf = (owner: string, id: string): string => join(placeOf(owner), `${id}.mp4`);

  async function recordOf(owner: string, id: unknown): Promise<Record> {
    // The id becomes part of a path. Only hex digits and hyphens pass, 36 of them as randomUUID
    // writes them, so no dot or slash can lead out of the owner's folder.
    demand(isText(id) && /^[\da-f-]{36}$/.test(id), 'Invalid video reference.');
    // Looked up in this owner's folder, so the id of somebody else's film fails here for want of a
    // file.
    return JSON.parse(await secrets.decrypt(await readFile(join(placeOf(owner), `${id}.enc`))));
  }

  /** Of all films there. Those without a record were on their way when an earlier run was killed, and go. */
  async function sizeOf(place: string): Promise<number> {
    const files = new Set(await readdir(place));
    let sum = 0;
    for (const name of files) {
      if (!name.endsWith('.mp4')) continue;
      const { size, mtimeMs } = await stat(join(place, name));
      // A film without a record may still be arriving in this run. One changed since the process
      // began is therefore kept and counted with the bytes it has so far.
      const isWhole = files.has(name.replace(/mp4$/, 'enc')) || mtimeMs > performance.timeOrigin;
      if (isWhole) sum += size;
      else await rm(join(place, name), { force: true });
    }
    return sum;
  }

  const decode = (file: string, ...times: [] | [unknown]) =>
    read(file, {
      ...{ page: 'film-reader', work: 'inspectReference', data: times, longest: 180_000 },
      late: 'Video decoding timed out.',
      missing: 'Video references are unavailable here.',
    }) as Promise<ReadFilm>;

  /** Whoever sends too much is heard to the end, or he would never read why it was refused. */
  async function receive(film: AsyncIterable<Uint8Array>, path: string, used: number): Promise<void> {
    // With 'wx' an existing file makes this fail instead of being overwritten.
    const file = await open(path, 'wx');
    let size = 0;
    try {
      for await (const chunk of film) {
        size += chunk.length;
        // The size grows even when nothing is written, so after the first chunk that goes over a
        // limit no later one is written either. With 100 allowed, chunks of 50 and 51 leave 50
        // bytes on disk and a size of 101, which the checks below refuse.
        if (size <= limits.one && used + size <= limits.all) await file.writeFile(chunk);
      }
    } finally {
      await file.close();
    }
    demand(size <= limits.one, 'Choose an MP4 up to 512 MB.');
    const full = 'Local Assistant video references reached 2 GB. Existing references are preserved.';
    demand(used + size <= limits.all, full);
  }

  return {
    async store(film, owner, name) {
      demand(await secrets.available(), 'Secure storage is unavailable.');
      const place = placeOf(owner);
      await mkdir(place, { recursive: true });
      // Measured before the new file exists, or its own bytes would count twice.
      const used = await sizeOf(place);
      const id = randomUUID();
      // An empty name gets the general one too, not just a missing one.
      const record: Record = { id, name: name?.slice(0, longestName) || 'Video reference', kind: 'video' };
      const [file, note] = [fileOf(owner, id), join(place, `${id}.enc`)];
      try {
        await receive(film, file, used);
        // Of the first eight bytes, the last four must spell the mark of an MP4.
        const isMp4 = (await beginningOf(file, 8)).toString('latin1', 4) === 'ftyp';
        demand(isMp4, 'Choose a valid MP4 reference.');
        // Written before decoding, which can take long: from here on the film counts as whole for
        // a later run.
        await writeFile(note, await secrets.encrypt(JSON.stringify(record)), { flag: 'wx' });
        const { duration, width, height, url } = await decode(file);
        return { ...record, duration, width, height, url };
      } catch (error) {
        // Either file may not exist yet, depending on which step failed; force lets that pass, so
        // the caller gets the first error and not one about a missing file.
        await Promise.all([file, note].map((path) => rm(path, { force: true })));
        throw error;
      }
    },

    async validate(owner, attachment) {
      // Name and kind come from the record and replace whatever the page sent.
      const { name, kind } = await recordOf(owner, attachment['id']);
      return { ...attachment, name, kind } as Attachment;
    },

    async frames(owner, id, times) {
      const record = await recordOf(owner, id);
      demand(isList(times, 5) && times.length > 0, 'Choose one to five timestamps in seconds.');
      const { duration, frames } = await decode(fileOf(owner, record.id), times);
      // Gives the times of the frames that came back, not those asked for, so that they match the
      // pictures below one by one.
      const text = JSON.stringify({ referenceId: record.id, duration, times: frames.map(({ time }) => time) });
      const mimeType = 'image/jpeg';
      // A data URL has its base64 after the first comma; the tool result wants that part alone.
      const images = frames.map(({ url }) => ({ type: 'image' as const, mimeType, data: url.split(',')[1]! }));
      return { content: [{ type: 'text', text }, ...images] };
    },

    async playback(owner, id) {
      const record = await recordOf(owner, id);
      const now = Date.now();
      // Clears out what has run out whenever a new ticket is made, so the map doesn't grow for as
      // long as the program runs.
      for (const [ticket, { expires }] of tickets) if (expires <= now) tickets.delete(ticket);
      const ticket = randomBytes(24).toString('hex');
      tickets.set(ticket, { owner, id: record.id, expires: now + ticketLife });
      return `/clips/${record.id}?ticket=${ticket}`;
    },

    async play(request, response, address, owner) {
      const permit = tickets.get(address.searchParams.get('ticket') ?? '');
      // The ticket must belong to this owner, name this very film and still run. Made at 1,000 it
      // expires at 601,000, and at 601,000 it is refused.
      const isFor =
        permit?.owner === owner && address.pathname === `/clips/${permit.id}` && permit.expires > Date.now();
      if (!isFor) return void response.writeHead(403).end();
      const { method = 'GET', headers } = request;
      // A stretch has a beginning; whatever else is asked for can't be satisfied.
      const range = headers.range && (/^bytes=\d+-/.test(headers.range) ? headers.range : 'none');
      const answer = await mediaResponse(fileOf(owner, permit.id), { method, url: '', ...(range && { range }) });
      // Without this header the answer gives pages of other origins no leave to read the film.
      const { 'Access-Control-Allow-Origin': _, ...own } = answer.headers;
      response.writeHead(answer.status, own);
      // The player leaves whenever it has enough.
      await pipeline(Readable.from(answer.body ?? []), response).catch(() => {});
    },
  };
}
