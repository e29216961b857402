// A shared project of reviews: one file, or a folder with all that lies below it. Every file and folder ends with an
// outcome: saved, failed for a reason, left for the user to decide on, or beyond a limit.

import { rm, stat } from 'node:fs/promises';
import { extname } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import type { OnProgress } from '../../bridge/progress.ts';
import { spoken } from '../../core/file-failure.ts';
import { byteLimit } from '../../model/byte-limit.ts';
import { isolated } from '../../model/isolated.ts';
import type { VideoQuality } from '../acquisition-policy.ts';
import { bytesInLabel, type DownloadOption, type FileReview, FileReviewError, reviewChoice } from '../file-policy.ts';
import { projectShareURL } from '../review-links.ts';
import type { Card } from '../share-reader.ts';
import { type Failure, type Listing, type SharedAsset, type Walked, walk } from '../walk.ts';
import { largestFile, largestStaging, SharePage, type Shares, stagedBytes } from './share-page.ts';

/** In milliseconds. */
const longestWait = 45_000;
/**
 * In milliseconds, for one file; each download gets the whole time anew.
 */
const longestDownload = 180_000;
const betweenPasses = 250;
/**
 * With the pauses between them, a listing gives up after about 75 seconds of waiting, plus the
 * time that the reading takes.
 */
const mostPasses = 300;

/** In bytes: what is downloaded without asking. */
const large = 100 * 1024 * 1024;

export type SavedFile = {
  readonly path: string;
  readonly name: string;
  readonly copyKind: 'review' | 'original';
  readonly relativePath: readonly string[];
  readonly source: string;
  readonly providerId: string;
};

/**
 * An asset ends in files, failures or deferred. The failures also hold what went wrong while the
 * folders were walked.
 */
export type ImportedProject = {
  readonly files: SavedFile[];
  readonly failures: (Failure & { readonly relativePath?: readonly string[] })[];
  /** Large files, for the user to decide on. */
  readonly deferred: (FileReview & { readonly relativePath: readonly string[] })[];
  readonly inventory: Pick<SharedAsset, 'id' | 'name' | 'relativePath' | 'url'>[];
  readonly folders: Walked['folders'];
};

export type ProjectAsk = {
  readonly url: string;
  /** Where the files are put. */
  readonly dir: string;
  readonly progress?: OnProgress;
  readonly allowLarge?: boolean;
  readonly videoQuality?: VideoQuality;
};

export async function downloadProject(shares: Shares, ask: ProjectAsk): Promise<ImportedProject> {
  const { dir } = ask;
  const url = projectShareURL(ask.url);
  return SharePage.use(shares, { kind: 'frame-project', dir, shareURL: projectShareURL }, (page) =>
    downloadAll(new Project(page, { ...ask, url }), dir),
  );
}

/**
 * One asset after the other, since all of them share one page. An error in one is noted and the
 * next one gets its turn; only a failing inventory ends the whole import.
 */
async function downloadAll(project: Project, dir: string): Promise<ImportedProject> {
  const { assets, folders, failures } = await project.inventory();
  const answer: ImportedProject = {
    ...{ files: [], failures: [...failures], deferred: [], folders },
    inventory: assets.map(({ id, name, relativePath, url }) => ({ id, name, relativePath, url })),
  };
  for (const asset of assets) {
    const { name, relativePath, url: source } = asset;
    try {
      // Measured anew before each file, as every saved one adds to the folder. Once the limit is
      // reached, the remaining assets fail here without being opened.
      if ((await stagedBytes(dir)) >= largestStaging)
        throw new Error(`Staged imports reached ${byteLimit(largestStaging)}; remaining files were not imported.`);
      answer.files.push(await project.save(asset));
    } catch (error) {
      if (error instanceof FileReviewError) answer.deferred.push({ ...error.review, relativePath });
      else answer.failures.push({ name, source, relativePath, error: spoken(error) });
    }
  }
  return answer;
}

/**
 * Drives a single page, so its calls must not overlap: opening another link takes the page away
 * from whatever still reads it.
 */
class Project {
  readonly #page: SharePage;
  readonly #ask: ProjectAsk;
  /** The link that the page was opened with last. */
  #shown = '';

  constructor(page: SharePage, ask: ProjectAsk) {
    this.#page = page;
    this.#ask = ask;
  }

  /** Fails only if the share itself can't be opened. */
  async inventory(): Promise<Walked> {
    const { url, progress } = this.#ask;
    await this.#open(url);
    // Read after opening, because the page may have moved on to another address than the one asked
    // for.
    const address = new URL(await this.#page.read('address'));
    if (!address.pathname.includes('/view/'))
      return walk({ url, list: (folder) => this.#list(folder) }, progress && { progress });
    // The last part of the path that isn't empty: "/share/x/view/42/" gives "42".
    const id = address.pathname.split('/').filter(Boolean).at(-1)!;
    const [name = id] = (await this.#page.read('title')).split(' - ');
    const source = address.href;
    const file = { id, folder: false, name, url: source, directoryURL: source, relativePath: [] };
    return { assets: [file], folders: [], failures: [] };
  }

  async save({ id, name, url, relativePath }: SharedAsset): Promise<SavedFile> {
    const { dir, progress, allowLarge = false, videoQuality = 'medium' } = this.#ask;
    // Does nothing if the page already shows this link, as after the inventory of a single file.
    await this.#open(url);
    const page = this.#page;
    const choice = reviewChoice(await page.openDownloads(this.#lateness()), videoQuality);
    if (!choice) throw new Error('No downloadable version is available.');
    const isReview = /proxy/i.test(choice.label);
    const size = bytesInLabel(choice.text);
    // An original of unknown size is left to the user, but a review copy of unknown size goes
    // ahead, and watch stops it if it turns out too large. With a label of 150 MB, either kind is
    // put off unless allowLarge is set.
    if (!allowLarge && ((!isReview && size === null) || (size ?? 0) > large))
      throw new FileReviewError(name, url, size);

    // Taken once before the download, so that watch can add the bytes of this file without
    // measuring the folder on every report.
    const staged = await stagedBytes(dir);
    const file = await page.download(
      {
        begin: () => {
          progress?.({ stage: `Requesting ${isolated(name)}` });
          return page.pressDownload(choice, this.#lateness());
        },
        watch({ received, size }) {
          // The announced size stops a large file early; the received bytes count when they exceed
          // it, or when it is 0.
          const bytes = Math.max(received, size);
          if (staged + bytes > largestStaging)
            throw new Error(`Staged project imports reached${byteLimit(largestStaging)}.`);
          // Comes before the limit per file, so without allowLarge the user is asked instead of
          // being told of a failure.
          if (!allowLarge && bytes > large) throw new FileReviewError(name, url, bytes);
          if (bytes > largestFile)
            throw new Error(`Frame.io original exceeds the ${byteLimit(largestFile)} per-file limit.`);
          progress?.({ stage: `Downloading ${isolated(name)}`, loaded: received, total: size });
        },
        longest: longestDownload,
        late: 'Frame.io original download timed out.',
        broken: 'Frame.io original download was interrupted.',
      },
      extensionOf,
    );
    // The empty file is removed first; otherwise it would stay in the folder although the asset
    // counts as failed.
    if ((await stat(file.path)).size === 0) {
      await rm(file.path);
      throw new Error('Frame.io returned an empty file.');
    }
    const copy = isReview
      ? ({ copyKind: 'review', name: reviewName(name, choice) } as const)
      : { copyKind: 'original' as const };
    // The copy is spread after the file, so a review's own name replaces the one from the
    // download. An original keeps the name that came with it.
    return { ...file, ...copy, relativePath, source: url, providerId: id };
  }

  async #open(url: string): Promise<void> {
    if (url === this.#shown) return;
    // Forgotten before loading: if that fails halfway, the next call loads again instead of taking
    // the page for ready.
    this.#shown = '';
    this.#ask.progress?.({ stage: 'Opening Frame.io folder', source: url });
    await this.#page.load(projectShareURL(url));
    await this.#page.until(() => this.#page.read('hasContent'), this.#lateness());
    this.#shown = url;
  }

  /** Reads a folder to its end. */
  async #list(folder: string): Promise<Listing> {
    await this.#open(folder);
    // By id, because passes may show the same card again. Its latest state wins and the count
    // stays right.
    const cards = new Map<string, Card>();
    const groups = new Map<string, number>();
    let passesWithoutNews = 0;
    for (let pass = 0; pass < mostPasses; pass++) {
      if (pass) await wait(betweenPasses);
      const known = cards.size;
      const shown = await this.#page.read('nextCards');
      if (shown.cards.some(({ id, name }) => !id || !name)) throw new Error('Frame.io asset metadata is incomplete.');
      for (const card of shown.cards) cards.set(card.id, card);
      for (const [label, count] of shown.groups) groups.set(label, count);
      // Counts quiet passes in a row: at the end of the list, and no new card. One new card starts
      // it over. A short folder takes three passes, one that finds the cards and two that confirm
      // them; an empty one takes two.
      passesWithoutNews = shown.isEnd && cards.size === known ? passesWithoutNews + 1 : 0;
      if (passesWithoutNews < 2) continue;
      // The page's own counts check the result: if its groups promise 12 and only 10 cards were
      // found, the folder fails rather than passing for complete.
      const expected = [...groups.values()].reduce((all, count) => all + count, 0);
      if (expected > cards.size)
        throw new Error(`Frame.io list is incomplete: ${cards.size} of ${expected} rows found.`);
      const share = await this.#share();
      // Files get "view/" in their address, which is how inventory tells a single file from a
      // folder.
      const entries = [...cards.values()].map((card) => ({
        ...{ ...card, url: `${share}/${card.folder ? '' : 'view/'}${card.id}` },
      }));
      return { name: shown.name, entries };
    }
    throw new Error('Frame.io folder listing did not finish; no complete inventory can be claimed.');
  }

  /** What the addresses of all that is shared begin with. */
  async #share(): Promise<string> {
    const { origin, pathname } = new URL(await this.#page.read('address'));
    // Cuts off whatever follows the share's own part: "/share/ab-1/view/7" becomes "/share/ab-1".
    // An address that doesn't begin this way ends the listing.
    const [path] = /^\/share\/[\w-]+/.exec(pathname) ?? [];
    if (!path) throw new Error('Frame.io redirected outside the shared project.');
    return origin + path;
  }

  /** Says why, once the page has kept us waiting for too long. */
  #lateness(): () => Promise<void> {
    // The time starts with this call, so every wait needs a fresh check; one that is kept would
    // run out early.
    const end = Date.now() + longestWait;
    return async () => {
      if (!this.#page.isOpen()) throw new Error('Frame.io window closed.');
      if (Date.now() < end) return;
      // If the text can't be read either, the general message has to do.
      const text = await this.#page.read('text').catch(() => '');
      throw new Error(
        /password|sign(ing)? in|log(ging)? in|access denied|expired/i.test(text)
          ? 'Frame.io requires access, a password, or a renewed share link.'
          : 'Frame.io did not expose the expected folder/file controls.',
      );
    };
  }
}

const known = [
  ...['.mp4', '.mov', '.m4v', '.webm', '.mkv', '.pdf', '.png', '.jpg', '.jpeg', '.gif', '.webp', '.svg'],
  ...['.mp3', '.wav'],
];

function extensionOf(name: string): string {
  const extension = extname(name).toLowerCase();
  // ".MOV" is saved as ".mov"; anything not in the list, or without an extension, becomes ".bin".
  return known.includes(extension) ? extension : '.bin';
}

/** "Stair.mov" as a smaller copy is "Stair_review_720p.mp4". */
function reviewName(name: string, { label }: DownloadOption): string {
  // The height comes from the label of the chosen version: one with "720" in it gives 720.
  const [height = 'proxy'] = /1080|720|540|360/.exec(label) ?? [];
  return `${name.slice(0, name.length - extname(name).length)}_review_${height}p.mp4`;
}
