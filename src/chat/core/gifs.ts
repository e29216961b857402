// GIFs from GIPHY, for pages that reach no address but our own: a search with the workspace's key, and the pictures
// themselves, which come from GIPHY's hosts alone.

import type { CloudFetch } from '../../cloud/core/cloud-fetch.ts';
import { steadily } from '../../cloud/core/steadily.ts';
import { within } from '../../core/within.ts';
import { isText } from '../../model/reading.ts';
import type { SchemeAnswer, SchemeRequest } from '../../platform/host.ts';
import { type GifSearch, gifsOnPage, giphyMedia, readGifs } from '../gifs.ts';
import type { Gif } from '../messages.ts';

const api = 'https://api.giphy.com';
/** In milliseconds. */
const longest = 15_000;
/** Of one picture, in bytes. */
const largest = 32 * 1024 * 1024;

/**
 * An empty query asks for what is trending, any other for a search. Failures come out as sentences
 * for the person searching: one for a bad request, one for no usable answer, one for status 429
 * and one for other refusals.
 */
export async function findGifs({ key, query, offset }: GifSearch, client: typeof fetch = fetch): Promise<Gif[]> {
  if (![key, query].every((text) => isText(text, 500)) || !Number.isSafeInteger(offset))
    throw new Error('Invalid search.');
  const address = new URL(query ? '/v1/gifs/search' : '/v1/gifs/trending', api);
  // Spreading an empty query adds nothing, so "q" and "lang" go along with a search alone: "cat"
  // adds q=cat and lang=en.
  const wish = { api_key: key, limit: gifsOnPage, offset, rating: 'pg', ...(query && { q: query, lang: 'en' }) };
  for (const [name, value] of Object.entries(wish)) address.searchParams.set(name, String(value));
  let answer: unknown;
  let status: number;
  try {
    // The key is part of the address, so a redirect fails instead of being followed.
    const response = await steadily(client as CloudFetch, address.href, { redirect: 'error', longest });
    status = response.status;
    // A refusal leaves the answer undefined and is told apart below by its status. A body that
    // isn't JSON throws here and counts as not reached.
    answer = response.ok ? await response.json() : undefined;
  } catch (cause) {
    throw new Error('GIPHY can’t be reached. Check your connection and try again.', { cause });
  }
  // This has to come before the next check, as a 429 leaves the answer undefined too.
  if (status === 429) throw new Error('GIPHY is busy or the key’s request allowance is used up. Try again later.');
  if (answer === undefined) throw new Error('GIPHY could not load. Check the integration key and try again.');
  return readGifs(answer);
}

/** Answers "vqchat://gif/" and the address of a picture. */
export async function gifPicture({ url }: SchemeRequest, client: typeof fetch = fetch): Promise<SchemeAnswer> {
  const address = decodeURIComponent(url.replace(/^vqchat:\/\/gif\//, ''));
  // Only this first address is checked, which is why the request below must not follow redirects
  // to another host.
  if (!giphyMedia(address)) return { status: 403, headers: {} };
  try {
    const response = await steadily(client as CloudFetch, address, { redirect: 'error', longest });
    const type = response.headers.get('content-type')?.split(';')[0] ?? '';
    // A missing length counts as 0 and passes, so the limit is given to the body again further
    // down.
    const size = Number(response.headers.get('content-length') ?? 0);
    if (!response.ok || !response.body || !/^image\/(gif|webp|png|jpeg)$/.test(type) || size > largest) {
      // Nobody will read this body, so it is cancelled rather than left open.
      await response.body?.cancel();
      return { status: 502, headers: {} };
    }
    const headers = {
      'Content-Type': type,
      'X-Content-Type-Options': 'nosniff',
      'Cache-Control': 'private, max-age=86400',
    };
    return { status: 200, headers, body: within(response.body, largest, 'This picture is too large.') };
  } catch {
    return { status: 502, headers: {} };
  }
}
