// Brings what a ticket stands for into the folder where files wait for a board: from public addresses, by the one safe way
// there, or through the online service, which holds the user's grants.

import { randomUUID } from 'node:crypto';
import { mkdir } from 'node:fs/promises';
import type { IncomingMessage } from 'node:http';
import { extname, join } from 'node:path';
import { Readable } from 'node:stream';
import type { ReadableStream } from 'node:stream/web';
import type { OnProgress } from '../../../bridge/progress.ts';
import type { Api } from '../../../cloud/core/api.ts';
import { askBytes } from '../../../cloud/core/ask.ts';
import { discard, onDrivesOf } from '../../../core/drives.ts';
import { spoken } from '../../../core/file-failure.ts';
import { downloads, type Network, openPublic } from '../../../core/public-fetch.ts';
import { readWithin } from '../../../core/within.ts';
import type { AcquisitionPolicy } from '../../../imports/acquisition-policy.ts';
import { folderProject } from '../../../imports/core/drive-folder.ts';
import { downloadProject } from '../../../imports/core/review-project.ts';
import { saveBody, seldom } from '../../../imports/core/save-body.ts';
import { largestFile, largestStaging, type Shares, stagedBytes } from '../../../imports/core/share-page.ts';
import { type FileReview, FileReviewError } from '../../../imports/file-policy.ts';
import { docsHost, driveHost, mailHost, reviewHost, sharedLinkHosts, shortReviewHost } from '../../../imports/hosts.ts';
import { normalizeLink } from '../../../imports/project-links.ts';
import { longestName, sentName } from '../../../imports/shared-file.ts';
import type { Failure } from '../../../imports/walk.ts';
import { byMimeType } from '../../../media/media-types.ts';
import { byteLimit } from '../../../model/byte-limit.ts';
import { decoded } from '../../../model/decoded.ts';
import { isolated } from '../../../model/isolated.ts';
import { demand, fields, isOneOf } from '../../../model/reading.ts';
import { shortName } from '../../../model/start-of.ts';
import { downloadLinks, mostLinks } from '../../download-links.ts';
import type { Reference } from '../../imported.ts';
import { assistantRoutes, type MailDownload } from '../../routes.ts';
import { isMedium, largeFile, type StagedFile, stagedExtension } from './staging.ts';
import { placeOf, type Source } from './tickets.ts';
import { unpack } from './unpack.ts';

/** A large file, for the user to decide on. */
type Deferred = FileReview & { readonly relativePath?: readonly string[] };

/**
 * A rejected download brought nothing. A resolved one may still hold failures and deferred files,
 * since a page goes on after a link that fails.
 */
export type Downloaded = {
  readonly files: readonly StagedFile[];
  readonly failures: readonly Failure[];
  readonly deferred?: readonly Deferred[];
  /** What stays a link. */
  readonly references?: readonly Reference[];
};

export type DownloadOptions = { allowLarge?: boolean; policy?: AcquisitionPolicy | null };
export type Download = (source: Source, options?: DownloadOptions) => Promise<Downloaded>;

export type DownloadSetting = {
  api: Api;
  shares: Shares;
  /** Where the files are put. */
  dir: string;
  progress: OnProgress;
  network?: Network;
};

/** In milliseconds: nobody waits longer for a transfer. */
const longest = 1_200_000;
const betweenReports = 200;
/**
 * In bytes: 2 MiB. A page is held in memory as a whole while its links are looked for.
 */
const largestPage = 2 * 1024 * 1024;
/** How far a page may lead to other pages, and to how many addresses in all. */
const deepest = 2;
const mostAddresses = 300;

/** How a link was come by, and what is wanted of it. */
type Way = {
  allowLarge: boolean;
  policy: AcquisitionPolicy | null;
  /**
   * One time limit for the first link and whatever is reached from it, not a new one for each
   * request.
   */
  signal: AbortSignal;
  /** Every address that was met since the first. */
  seen: Set<string>;
  /** How many pages led here. */
  depth: number;
};

/**
 * The returned function sorts a source by its kind. Attachments, Dropbox files and single Google
 * files come through the service; other links go to `fromLink`, which may call itself again by way
 * of `fromPage`. Both ways end in `save`, where the size limits are kept. Drive folders and review
 * projects have downloaders of their own.
 */
export function downloader({ api, shares, dir, progress, network }: DownloadSetting): Download {
  async function save(body: Readable, headers: Headers, address: string, allowLarge: boolean): Promise<Downloaded> {
    const { name, extension } = nameOf(headers, address);
    // A missing or unreadable length becomes 0, which means unknown: it passes the first check,
    // and the bytes that arrive are counted instead.
    const total = Number(headers.get('content-length')) || 0;
    // Runs once with the announced size and again as bytes arrive, so a length that was missing or
    // too small doesn't get round the limits. Beyond `largeFile` the user may still decide; beyond
    // `largestFile` nobody can allow it.
    const requireSize = (bytes: number): void => {
      if (!allowLarge && bytes > largeFile) throw new FileReviewError(name, address, total || bytes);
      demand(bytes <= largestFile, tooLarge);
    };
    // The checks stand inside the `try` so that a refused body is destroyed too.
    try {
      // Comes before `requireSize`, which would otherwise ask the user about a file that can't be
      // taken even with his consent.
      demand(total <= largestFile, tooLarge);
      requireSize(total);
      await mkdir(dir, { recursive: true });
      // Measured once, before the transfer; `watch` adds the bytes of this file to it.
      const staged = await stagedBytes(dir);
      const report = seldom(betweenReports, (loaded: number) =>
        progress({ stage: `Downloading ${isolated(name)}`, loaded, total }),
      );
      // Reports are thinned out by `seldom`, but the limits are checked at each call. A throw from
      // here is what ends a transfer that has grown too large.
      const watch = (loaded: number): void => {
        report(loaded);
        requireSize(loaded);
        demand(
          staged + loaded <= largestStaging,
          `Staged project imports reached ${byteLimit(largestStaging)}; this download was stopped.`,
        );
      };
      // The random name keeps two files of the same name apart. What the site called the file goes
      // into the result, and only its extension into the path.
      const path = join(dir, randomUUID() + extension);
      if (await onDrivesOf([path], () => saveBody(path, body, watch))) return { files: [{ path, name }], failures: [] };
      await discard(path);
      throw new Error('The download was empty.');
    } finally {
      // Without this a refused or broken transfer would leave its connection open.
      body.destroy();
    }
  }

  // Fetches one link and decides by the answer: a page is searched for further links, anything
  // else is saved, and a Dropbox folder is unpacked as well.
  async function fromLink(link: string, way: Way): Promise<Downloaded> {
    const { allowLarge, policy, signal, seen, depth } = way;
    // The first link has depth 0, the links on its page 1, and those on a page below 2. A page met
    // at depth 2 hands on depth 3, so its links are refused here. `seen` also ends circles of
    // pages that lead to each other.
    demand(
      depth <= deepest && !seen.has(link) && seen.size < mostAddresses,
      'No downloadable file could be resolved from this link.',
    );
    seen.add(link);
    const address = new URL(link);
    const { hostname, pathname } = address;
    if (hostname === shortReviewHost || hostname === reviewHost) {
      const videoQuality = policy?.videoQuality;
      return downloadProject(shares, { url: link, dir, progress, allowLarge, ...(videoQuality && { videoQuality }) });
    }
    // Direct Google links are taken by `download` before this point, so one that gets here was
    // found on a page.
    demand(!isGoogle(address), 'This Google file needs the connected Drive downloader.');
    // `kind` stays undefined for other sites and other Dropbox paths. With `dl=1` Dropbox sends
    // the file itself instead of its preview page, and for a shared folder, `scl/fo`, a zip
    // archive.
    const [, kind] = (isDropbox(address) && /^\/(s|scl\/fi|scl\/fo)\//.exec(pathname)) || [];
    if (kind) address.searchParams.set('dl', '1');

    const { url, answer } = await openPublic(address.href, downloads, signal, network);
    if (answer.statusCode !== 200) {
      // Nobody will read this answer, so its connection is given up.
      answer.destroy();
      throw new Error('The link needs access or did not return a downloadable file.');
    }
    const headers = headersOf(answer);
    // A page is not kept as a file, whatever its address looks like.
    if (headers.get('content-type')?.toLowerCase().includes('text/html')) {
      const page = await readWithin(answer, largestPage, 'The download page is too large to inspect.');
      // The copy shares `seen` and `signal` with the way that led here; only the depth differs.
      return fromPage(downloadLinks(page.toString(), url.href), { ...way, depth: depth + 1 });
    }
    const saved = await save(answer, headers, url.href, allowLarge);
    if (kind !== 'scl/fo') return saved;
    // `save` either gives exactly one file or throws.
    const archive = saved.files[0]!.path;
    try {
      return { files: await unpack(archive, { dir, source: link, allowLarge }), failures: [] };
    } finally {
      // The archive goes whether or not it could be unpacked; the files in it are what counts.
      await discard(archive);
    }
  }

  /** All that a page offers, one after the other. */
  async function fromPage(links: readonly string[], way: Way): Promise<Downloaded> {
    demand(links.length > 0, 'This page needs a provider login or a download control that could not be resolved.');
    const files: StagedFile[] = [];
    const failures: Failure[] = [];
    const deferred: Deferred[] = [];
    for (const source of links) {
      // Checked between links, not within one: a folder that brings many files can exceed the
      // number.
      if (files.length >= mostLinks) break;
      try {
        const found = await fromLink(source, way);
        // `source` stands first so that a file that already names its source, such as one from a
        // page further down, keeps it.
        files.push(...found.files.map((file) => ({ source, ...file })));
        failures.push(...found.failures);
        deferred.push(...(found.deferred ?? []));
      } catch (error) {
        // A large file is no failure: it is put aside for the user, and the remaining links still
        // get their turn.
        if (error instanceof FileReviewError) deferred.push(error.review);
        else failures.push({ source, error: reasonOf(error) });
      }
    }
    return { files, failures, deferred };
  }

  /** `nominal` names a file that comes without a name. */
  async function fromService(answer: Promise<Response>, nominal: string, allowLarge: boolean): Promise<Downloaded> {
    const { body, headers } = await answer;
    // An answer without a body is treated as an empty stream, so that `save` deals with both
    // alike.
    const stream = body ? Readable.fromWeb(body as ReadableStream) : Readable.from([]);
    return save(stream, headers, nominal, allowLarge);
  }

  const download: Download = async (source, { allowLarge = false, policy = null } = {}) => {
    const { kind, name, size = 0 } = source;
    // A size known beforehand spares the request. An unknown one counts as 0 and is left to
    // `save`.
    if (!allowLarge && size > largeFile) throw new FileReviewError(name, placeOf(source, mailAddress), size);
    if (kind === 'dropbox') {
      const answer = askBytes(api, assistantRoutes.downloadDropbox, { body: { id: source.fileId } }, { longest });
      // This address isn't fetched. It gives `save` a name if the answer carries none, and a place
      // to show in a review.
      return fromService(answer, `https://${sharedLinkHosts.dropbox[1]}/download`, allowLarge);
    }
    const fromGoogle = (body: MailDownload, nominal: string) =>
      fromService(askBytes(api, assistantRoutes.downloadMail, { body }, { longest }), nominal, allowLarge);
    if (kind === 'attachment') {
      const { messageId, partId } = source;
      return fromGoogle({ kind, messageId, partId }, mailAddress);
    }
    const url = normalizeLink(source.url);
    const address = new URL(url);
    // Has to come before `isGoogle`, which would also accept a folder and send it off as a single
    // file.
    if (address.hostname === driveHost && address.pathname.startsWith('/drive/folders/'))
      return folderProject(url, {
        ...{ api, dir, progress, allowLarge, acquisitionPolicy: policy },
        downloadFile: ({ size, ...file }) => download({ ...file, ...(size && { size }) }, { allowLarge, policy }),
      });
    if (isGoogle(address)) return fromGoogle({ kind: 'drive', url }, url);
    // The deadline, 20 minutes, and the empty `seen` are made here, once for the whole search.
    return fromLink(url, { allowLarge, policy, signal: AbortSignal.timeout(longest), seen: new Set(), depth: 0 });
  };
  return download;
}

const tooLarge = `This file exceeds the ${byteLimit(largestFile)} import limit.`;
const mailAddress = `https://${mailHost}/attachment`;

const isGoogle = ({ hostname }: URL): boolean => hostname === driveHost || hostname === docsHost;
const isDropbox = ({ hostname }: URL): boolean => isOneOf<string>(hostname, sharedLinkHosts.dropbox);

function headersOf({ headers }: IncomingMessage): Headers {
  // The headers that `save`, `nameOf` and `fromLink` read. Node gives some others as lists, which
  // `Headers` doesn't take as one value.
  const known = ['content-type', 'content-disposition', 'content-length'] as const;
  return new Headers(known.flatMap((name) => (headers[name] ? [[name, headers[name]]] : [])));
}

const byType = byMimeType('.png', '.jpg', '.gif', '.webp', '.avif', '.mp4', '.webm', '.mov', '.pdf', '.mp3');

/** What the user reads, and under which extension the file is kept. */
function nameOf(headers: Headers, address: string): { name: string; extension: string } {
  // What follows the last slash: `/a/b.png` gives `b.png`, and a path that ends in a slash gives
  // nothing.
  const last = decoded(new URL(address).pathname.replace(/^.*\//, ''));
  const sent = sentName(headers.get('content-disposition') ?? '', last);
  const name = shortName(sent, longestName) || 'Downloaded file';
  const extension = extname(name);
  // A media extension in the name outweighs the content type. The name keeps its capitals, the
  // extension doesn't.
  if (isMedium(extension)) return { name, extension: extension.toLowerCase() };
  const [type = ''] = (headers.get('content-type') ?? '').toLowerCase().split(';');
  // `hasOwn` keeps a type such as `constructor` from finding what objects inherit.
  const known = Object.hasOwn(byType, type.trim()) && byType[type.trim()];
  if (!known) return { name, extension: stagedExtension(extension) };
  // The old extension gives way to the one of the content type: `view.php` sent as `image/png`
  // becomes `view.png`, and `view` becomes `view.png` too.
  return { name: name.slice(0, name.length - extension.length) + known, extension: known };
}

/** What the user reads of a source that gave no file. */
export function reasonOf(error: unknown): string {
  // The order matters: a connection reset while connecting is told as a site out of reach, not as
  // a download that broke off.
  const { name, code, syscall } = fields(error);
  if (name === 'AbortError' || name === 'TimeoutError') return downloads.says.silence;
  if (syscall === 'getaddrinfo' || syscall === 'connect') return 'This site could not be reached.';
  if (code === 'ECONNRESET') return 'The download broke off. Check your connection and try again.';
  return spoken(error, 'save the download');
}
