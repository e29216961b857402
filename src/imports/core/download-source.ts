// Downloads one file that somebody shares on Dropbox or Google Drive. Every redirect is looked at before it is followed,
// and what arrives goes straight to the disk.

import { randomUUID } from 'node:crypto';
import { mkdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import type { OnProgress } from '../../bridge/progress.ts';
import { fileFailure } from '../../core/file-failure.ts';
import { byteLimit } from '../../model/byte-limit.ts';
import {
  beginsAsMedium,
  mayDownloadFrom,
  noMedium,
  type SharedLink,
  sharedFile,
  sourceURL,
  telling,
} from '../shared-file.ts';
import { beginningOf, saveBody, seldom } from './save-body.ts';
import { largestFile } from './share-page.ts';

/** In milliseconds, for all requests and the whole file. */
const longest = 180_000;
const betweenReports = 150;
const mostRequests = 6;
const redirects = [301, 302, 303, 307, 308];

export type SourceOptions = {
  readonly fetcher?: typeof fetch;
  /** In bytes. */
  readonly limit?: number;
  readonly onProgress?: OnProgress | undefined;
};

/** Of a download that fails, nothing stays in the folder. */
export async function downloadSource(
  source: SharedLink,
  folder: string,
  { fetcher = fetch, limit = largestFile, onProgress }: SourceOptions = {},
): Promise<{ path: string; name: string }> {
  onProgress?.({ stage: 'Connecting to source' });
  const signal = AbortSignal.timeout(longest);
  const link = source.url.trim();
  const answer = await request(fetcher, { ...source, url: link }, signal);
  const tooLarge = (): Error => new Error(`Shared imports are limited to ${byteLimit(largestFile)}.`);
  let path: string | undefined;
  try {
    const { name, extension } = sharedFile(answer.headers, link);
    const total = Number(answer.headers.get('content-length')) || 0;
    if (total > limit) throw tooLarge();
    await mkdir(folder, { recursive: true });
    path = join(folder, randomUUID() + extension);

    const report = seldom(betweenReports, (loaded: number) => onProgress?.({ stage: 'Downloading', loaded, total }));
    report(0);
    const body = (answer.body ?? []) as AsyncIterable<Uint8Array>;
    const watch = (loaded: number): void => {
      if (loaded > limit) throw tooLarge();
      report(loaded);
    };
    const loaded = await saveBody(path, body, watch, signal);
    if (!loaded) throw new Error('The downloaded file is empty.');
    if (!beginsAsMedium(await beginningOf(path, telling))) throw noMedium();
    return { path, name };
  } catch (error) {
    await answer.body?.cancel().catch(() => {});
    if (path) await rm(path, { force: true });
    throw brokenOff(error);
  }
}

/** Follows the provider's redirects to the file. */
async function request(fetcher: typeof fetch, { provider, url }: SharedLink, signal: AbortSignal): Promise<Response> {
  let address = sourceURL(provider, url);
  for (let asked = 1; ; asked++) {
    if (!mayDownloadFrom(address, provider)) throw new Error('Unsupported download redirect.');
    // Packed, it would be as long as nobody has said.
    const headers = { 'Accept-Encoding': 'identity' };
    const answer = await fetcher(address, { headers, redirect: 'manual', signal }).catch((error) => {
      throw brokenOff(error);
    });
    if (answer.ok) return answer;
    await answer.body?.cancel().catch(() => {});
    if (!redirects.includes(answer.status) || asked === mostRequests)
      throw new Error('Cannot download this shared file. Check its sharing permissions.');
    const location = answer.headers.get('location');
    if (!location) throw new Error('Missing download redirect.');
    if (!URL.canParse(location, address.href)) throw new Error('Unsupported download redirect.');
    address = new URL(location, address);
  }
}

/** A sentence for what the network and the disk say. */
function brokenOff(cause: unknown): Error {
  const { name, code } = cause as NodeJS.ErrnoException;
  if (name === 'TimeoutError' || name === 'AbortError')
    return new Error('The download took longer than three minutes, and was stopped.', { cause });
  // The client's own failures: no connection, or one that ended too soon.
  if (cause instanceof TypeError || code?.startsWith('UND_ERR') || code === 'ECONNRESET')
    return new Error('The download broke off. Check your connection and try again.', { cause });
  return fileFailure(cause, 'save the download');
}
