// One video of a shared review: its timed comments, and the original with the frame rate that they count on.

import { rm } from 'node:fs/promises';
import { extname } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import type { OnProgress } from '../../bridge/progress.ts';
import { byteLimit } from '../../model/byte-limit.ts';
import {
  type CommentRow,
  type FrameRate,
  readComment,
  type SharedComment,
  type SharedReview,
  withTimes,
} from '../review-comments.ts';
import { shownFile, videoShareURL } from '../review-links.ts';
import { timing } from './frame-rate.ts';
import { largestFile, SharePage, type Shares } from './share-page.ts';

/** In milliseconds. */
const longestReading = 120_000;
/**
 * Handed to the page's download as its own limit, while `longestReading` still bounds the search
 * for the entry to press.
 */
const longestDownload = 180_000;
const betweenPasses = 350;
/**
 * With 199 pauses of 350 ms the waiting alone comes to about 70 seconds, so a slow page can reach
 * `longestReading` before this count.
 */
const mostPasses = 200;

type Ask = { readonly url: string; readonly dir: string; readonly onProgress?: OnProgress };
export type ReadVideo = { path: string; name: string; fps: FrameRate } & SharedReview;

/** The comments alone, whose times need the frame rate of the video that is here already. */
export const readFrameComments = (shares: Shares, ask: Ask): Promise<SharedReview<SharedComment>> =>
  reading(shares, ask, async (review) => review);

/** The comments and the original. */
export const readFrame = (shares: Shares, ask: Ask): Promise<ReadVideo> =>
  reading(shares, ask, async (review, page, lateness) => {
    const { onProgress } = ask;
    onProgress?.({ stage: 'Downloading Frame.io original' });
    const file = await original(page, lateness, onProgress);
    // The file already lies in the caller's folder, so a failure in reading its frame rate or in
    // timing the comments has to remove it here.
    try {
      const fps = await timing(file.path);
      return { ...file, fps, ...withTimes(review, fps) };
    } catch (error) {
      await rm(file.path, { force: true });
      throw error;
    }
  });

async function reading<Answer>(
  shares: Shares,
  { url, dir, onProgress }: Ask,
  goOn: (review: SharedReview<SharedComment>, page: SharePage, lateness: () => void) => Promise<Answer>,
): Promise<Answer> {
  // Checked before a page is opened, so a refused link neither starts a page nor takes the mark
  // that only one fetch can hold.
  const address = videoShareURL(url);
  return SharePage.use(shares, { kind: 'frame-fetch', dir, shareURL: videoShareURL }, async (page) => {
    const end = Date.now() + longestReading;
    const { isOpen } = page;
    const lateness = (): void => {
      if (Date.now() > end || !isOpen())
        throw new Error('Frame.io timed out. Check that the share is public and comments/downloads are enabled.');
    };
    onProgress?.({ stage: 'Opening Frame.io share' });
    const fileId = await openVideo(page, address, lateness);
    onProgress?.({ stage: 'Reading Frame.io comments' });
    const comments = (await allComments(page, lateness)).map(readComment);
    // `goOn` runs within `SharePage.use`, so the page stays open, and a second fetch is refused,
    // until the download has ended too.
    return goOn({ fileId, comments }, page, lateness);
  });
}

async function openVideo(page: SharePage, address: string, lateness: () => void): Promise<string> {
  await page.load(address);
  // Answers undefined to be asked again, `{ file }` once comments and video are both there, and
  // `{}` for a page that shows something else. `until` stops at a truthy answer, so the empty
  // object ends the waiting and leads to the error below.
  const find = async (): Promise<{ file?: string } | undefined> => {
    const file = shownFile(await page.read('address'))?.file;
    if ((await page.read('hasComments')) && (await page.read('hasVideo'))) return file ? { file } : {};
    return !file && (await page.read('hasContent')) ? {} : undefined;
  };
  const { file } = await page.until(find, lateness);
  if (!file) throw new Error('Open a shared link to one video, not a folder.');
  return file;
}

/** In the order in which they came into view. */
async function allComments(page: SharePage, lateness: () => void): Promise<CommentRow[]> {
  // Passes may bring the same row again: by its id it is then replaced, but keeps its first place.
  const found = new Map<string, CommentRow>();
  for (let pass = 0; pass < mostPasses; pass++) {
    if (pass) await wait(betweenPasses);
    lateness();
    const { rows, isEnd } = await page.read('nextComments');
    for (const row of rows) found.set(row.id, row);
    if (isEnd) return [...found.values()];
  }
  // Gives up rather than hand on a list that may lack comments.
  throw new Error('Too many comments to fetch safely.');
}

const extensions = ['.mp4', '.mov', '.m4v'];
const extensionOf = (name: string): string => extname(name).toLowerCase();

function original(
  page: SharePage,
  lateness: () => void,
  onProgress: OnProgress | undefined,
): Promise<{ path: string; name: string }> {
  const begin = async (): Promise<void> => {
    await page.openDownloads(lateness);
    // "1920 x 1080 5 GB" counts as the original by its two dimensions. "720 2 MB" has only one,
    // and a label with "proxy" is refused even if its text has both.
    const isOriginal = ({ text, label }: { text: string; label: string }): boolean =>
      /\d+\s*[x×]\s*\d+/i.test(text) && !/proxy/i.test(label);
    const option = await page.until(async () => (await page.read('downloads')).find(isOriginal), lateness);
    await page.pressDownload(option, lateness);
  };
  return page.download(
    {
      begin,
      watch({ name, received, size }) {
        // The announced size can end the download early, and the received bytes catch one that
        // grows beyond it. Exactly 512 MiB still passes.
        if (!extensions.includes(extensionOf(name)) || Math.max(received, size) > largestFile)
          throw new Error(`Use an MP4/MOV video up to ${byteLimit(largestFile)}.`);
        onProgress?.({ stage: 'Downloading', loaded: received, total: size });
      },
      longest: longestDownload,
      late: 'Frame.io download timed out.',
      broken: 'Frame.io download did not complete.',
    },
    extensionOf,
  );
}
