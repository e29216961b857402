// Fills the cards of links: looks at public pages when a card comes into view, a few at a time, and remembers them for a
// while.

import pLimit from 'p-limit';
import { type Found, publicURL, readPublic, type Wish } from '../../core/public-fetch.ts';
import { decoded } from '../../model/decoded.ts';
import { fields, isText, readJson } from '../../model/reading.ts';
import { Recent } from '../../model/recent.ts';
import { startOf } from '../../model/start-of.ts';
import { classify } from '../link-kinds.ts';
import { metadata } from '../link-metadata.ts';
import type { LinkPreview } from '../link-preview.ts';
import { pictureAddress, shown } from './chat-images.ts';
import type { ChatVideo } from './chat-video.ts';
import { sharedFile } from './shared-file.ts';

export type Read = (url: string, wish: Wish) => Promise<Found>;

const largestThumbnail = 1024 * 1024;
/**
 * A thumbnail of another type, SVG for example, is left out.
 */
const picture = /^image\/(png|jpeg|webp|gif|avif)$/;

/** Whatever can't be had is left out of the record. */
export async function preview(
  link: string,
  signal: AbortSignal,
  { video, site }: { video: Pick<ChatVideo, 'remote'>; site: string },
  read: Read = readPublic,
): Promise<LinkPreview> {
  // This stands outside the try below: if it throws, there is no record at all, not a partial one.
  const url = publicURL(link);
  const { kind, provider, embed, oEmbed, poster } = classify(url, site);
  // The last part of the path that isn't empty: "/files/list.pdf/" gives "list.pdf". A bare host
  // gives nothing, and the provider becomes the title.
  const name = decoded(url.pathname.split('/').filter(Boolean).at(-1) ?? '');
  const record: LinkPreview = {
    url: url.href,
    kind,
    provider,
    title: startOf(name || provider, 300),
    available: false,
  };
  const text = (value: unknown, most: number): string => (isText(value) ? startOf(value.trim(), most) : '');
  try {
    let thumbnail = poster;
    if (oEmbed) {
      const answer = fields(readJson((await read(oEmbed, { signal })).bytes.toString()));
      record.title = text(answer['title'], 300) || record.title;
      record.author = text(answer['author_name'], 200);
      // Set before the thumbnail is read, so that a picture that fails doesn't take title and
      // player with it.
      record.available = true;
      if (embed) record.embed = embed;
      thumbnail = text(answer['thumbnail_url'], 2048) || poster;
    } else if (kind === 'link') {
      const page = await read(url.href, { signal });
      // Other types keep the file's name as title and stay unavailable, without a look for a
      // picture.
      if (!['text/html', 'application/xhtml+xml'].includes(page.type)) return record;
      const { title, description, image, site } = metadata(textOf(page));
      Object.assign(record, { title: title || record.title, description, provider: site || provider });
      // Only a title from the page itself counts, not the file name that fills in for it. A
      // thumbnail can still make the card available below.
      record.available = title !== '';
      if (image) thumbnail = new URL(image, page.url).href;
    } else if (kind === 'image') thumbnail = url.href;
    else {
      record.available = true;
      // Nothing is requested here: the file is first asked for when a player reads a part of it.
      record.media = video.remote(sharedFile(url.href));
    }
    if (thumbnail) {
      const { type, bytes } = await read(thumbnail, { signal, limit: largestThumbnail });
      const address = picture.test(type) && (await pictureAddress(bytes, shown));
      if (address) {
        record.thumbnail = address;
        record.available = true;
      }
    }
  } catch {
    // What there is so far is shown.
  }
  return record;
}

function textOf({ bytes, charset }: Found): string {
  try {
    // TextDecoder throws on a charset it doesn't know. The bytes are then read as UTF-8.
    return new TextDecoder(charset || 'utf-8').decode(bytes);
  } catch {
    return bytes.toString();
  }
}

const [mostRunning, mostPending] = [3, 64];
/**
 * The size is the length of the records as JSON, in which thumbnails count in full as data
 * addresses.
 */
const mostKept = { entries: 64, size: 16 * 1024 * 1024 };
/** In milliseconds: for one card, waiting included; and for which a record counts, when there was something or nothing. */
const [patience, good, poor] = [8000, 15 * 60_000, 60_000];

/**
 * A request is answered from a job under way for the same card, from the kept records, or by a new
 * job that waits for one of three places. Each job ends by itself, by its timer or by a cancel,
 * and the last two answer undefined.
 */
export function linkPreviews(load: (url: string, signal: AbortSignal) => Promise<LinkPreview>) {
  /** By owner and card. */
  const pending = new Map<string, { owner: string; end: AbortController; answer: Promise<LinkPreview | undefined> }>();
  /** By link. */
  const kept = new Recent<{ record: LinkPreview; expires: number; length: number }>(mostKept, ({ length }) => length);
  const inLane = pLimit(mostRunning);

  // A record with nothing in it counts for one minute instead of fifteen, so a page that was
  // briefly away is soon tried again.
  function keep(url: string, record: LinkPreview): void {
    kept.set(url, {
      record,
      expires: Date.now() + (record.available ? good : poor),
      length: JSON.stringify(record).length,
    });
  }

  return {
    /** Nothing when it takes too long, or when too many are wanted. */
    async get(owner: string, id: string, link: unknown): Promise<LinkPreview | undefined> {
      const url = publicURL(link).href;
      const key = `${owner}:${id}`;
      const same = pending.get(key);
      // The key holds owner and card but not the link, so a card asking again while its job runs
      // joins that job.
      if (same) return same.answer;
      const known = kept.get(url);
      if (known && known.expires > Date.now()) return known.record;
      if (pending.size >= mostPending) return undefined;
      const end = new AbortController();
      const { signal } = end;
      // Answers as soon as the job is aborted, even if the load takes no notice of the signal.
      const ended = new Promise<undefined>((resolve) => signal.addEventListener('abort', () => resolve(undefined)));
      const timer = setTimeout(() => end.abort(), patience);
      const loaded = inLane(async () => {
        // A job aborted while it waited gives up its place without loading.
        if (signal.aborted) return undefined;
        const record = await load(url, signal);
        // After an abort the preview may still return a record with parts missing. Kept, it would
        // be shown to the next card with this link.
        if (!signal.aborted) keep(url, record);
        return record;
      }).catch(() => undefined);
      // The entry is removed here for every way a job can end. This runs later than the line below
      // that adds it, even if the job ends at once.
      const answer = Promise.race([loaded, ended]).finally(() => {
        clearTimeout(timer);
        pending.delete(key);
      });
      pending.set(key, { owner, end, answer });
      return answer;
    },

    /** The card has gone, or all of its window. */
    cancel(owner: string, id?: string): void {
      // Without an id all jobs of the owner are aborted. The entries go when their answers settle,
      // not in this loop.
      for (const [key, job] of pending) if (job.owner === owner && (!id || key === `${owner}:${id}`)) job.end.abort();
    },
  };
}
