// One file that somebody shares by a link: where it is downloaded, and whether the answer is a medium.

import { fileNameWith } from '../boards/archive.ts';
import { byMimeType } from '../media/media-types.ts';
import { decoded } from '../model/decoded.ts';
import { downloadHosts, driveHost, type FileProvider, isAmong, sharedLinkHosts } from './hosts.ts';
import { isPlainHttps } from './project-links.ts';

/** A shared link, as a record names it. */
export type SharedLink<By = FileProvider> = { readonly provider: By; readonly url: string };

/** Where the first request for the file goes. */
export function sourceURL(provider: FileProvider, link: string): URL {
  const url = URL.canParse(link) ? new URL(link) : undefined;
  if (!url || !isPlainHttps(url)) throw new Error('Use an HTTPS shared file link.');
  const { hostname, pathname, searchParams } = url;
  const isOf = (hosts: readonly string[]): boolean => hosts.includes(hostname);
  if (provider === 'dropbox' && isOf(sharedLinkHosts.dropbox) && /^\/(s|scl\/fi)\//.test(pathname)) {
    searchParams.set('dl', '1');
    searchParams.delete('raw');
    return url;
  }
  const id = /\/file\/d\/([\w-]+)/.exec(pathname)?.[1] ?? searchParams.get('id') ?? '';
  if (provider === 'google' && isOf(sharedLinkHosts.google) && /^[\w-]+$/.test(id)) {
    const file = new URL(`https://${driveHost}/uc`);
    file.search = new URLSearchParams({ export: 'download', id }).toString();
    const key = searchParams.get('resourcekey');
    if (key) file.searchParams.set('resourcekey', key);
    return file;
  }
  throw new Error('Paste a shared file link from the selected provider, not a folder.');
}

/** Whether a download, or a redirect on its way, may ask there. */
export const mayDownloadFrom = (url: URL, provider: FileProvider): boolean =>
  isPlainHttps(url) && isAmong(downloadHosts[provider], url.hostname);

const extensions = byMimeType('.png', '.jpg', '.gif', '.webp', '.avif', '.bmp', '.mp4', '.webm', '.mov', '.pdf');
const accepted = [...Object.values(extensions), '.jpeg', '.m4v', '.mkv', '.ogv'];
/** What servers say of a file that they know nothing of. */
const anyBytes = ['application/octet-stream', 'application/binary'];

export const noMedium = (): Error =>
  new Error(
    'The provider returned a web page or unsupported file. Use a downloadable shared image, video or PDF; private files require an account connection.',
  );

/** The name and the extension of a file that arrives with these headers. Fails if it is no medium. */
export function sharedFile(headers: Headers, link: string): { name: string; extension: string } {
  const type = (headers.get('content-type') ?? '').split(';')[0]!.trim().toLowerCase();
  const known = Object.hasOwn(extensions, type) ? extensions[type] : undefined;
  if (!known && !anyBytes.includes(type)) throw noMedium();
  const name = sharedName(headers.get('content-disposition') ?? '', link);
  const extension = /\.[^.]+$/.exec(name)?.[0].toLowerCase() ?? '';
  if (accepted.includes(extension)) return { name, extension };
  if (!known) throw new Error('Unsupported media type.');
  return { name: `Imported media${known}`, extension: known };
}

export const longestName = 180;

function sharedName(disposition: string, link: string): string {
  const path = new URL(link.trim()).pathname.replace(/\/$/, '');
  // Half a sign at the beginning could not be encoded again.
  return sentName(disposition, decoded(path.replace(/^.*\//, '')))
    .slice(-longestName)
    .replace(/^[\udc00-\udfff]/, '');
}

/** The name that a file is sent with, or else this one, as every system takes it. */
export function sentName(disposition: string, otherwise: string): string {
  const quoted = /(?:^|[;\s])filename="([^"]*)"/i.exec(disposition)?.[1];
  const encoded = /(?:^|[;\s])filename\*=UTF-8''([^;]*)/i.exec(disposition)?.[1];
  const plain = quoted || otherwise;
  const name = (encoded && decoded(encoded.trim(), plain)) || plain;
  return fileNameWith('_', name.replace(/^.*\//s, ''));
}

/** How the accepted media begin; points stand for any byte. */
const beginnings = [
  ...['\x89PNG', '\xff\xd8\xff', 'GIF8', 'RIFF....WEBP', 'BM', '%PDF', '\x1aE\xdf\xa3', 'OggS'],
  ...['ftyp', 'moov', 'mdat', 'wide', 'free', 'skip', 'pnot', 'uuid'].map((box) => `....${box}`),
];

/** How many bytes tell a medium from anything else. */
export const telling = 1024;

/** Whether these first bytes are a medium's, whatever its name and its server say. */
export function beginsAsMedium(bytes: Uint8Array): boolean {
  const text = String.fromCharCode(...bytes.subarray(0, telling));
  // Some programs put a few bytes before a PDF.
  if (text.includes('%PDF-')) return true;
  return beginnings.some((signs) => [...signs].every((sign, at) => sign === '.' || sign === text[at]));
}
