// The page of a shared review, opened where nobody sees it and forgotten afterwards.

import { randomUUID } from 'node:crypto';
import { mkdir, readdir, rename, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import type { Host, PrivatePage } from '../../platform/host.ts';
import type { DownloadOption } from '../file-policy.ts';
import type { ShareReader } from '../share-reader.ts';

/** What opening such a page takes: a host, and the script that reads it (page/share-reader.ts). */
export type Shares = { readonly openPrivately: Host['openPrivately']; readonly reader: () => string };

/** In bytes. */
export const largestFile = 512 * 1024 * 1024;
/** Of all files that wait to be saved with a board. */
export const largestStaging = 1536 * 1024 * 1024;

/** How many bytes lie directly in the folder. */
export async function stagedBytes(folder: string): Promise<number> {
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => []);
  const files = entries.filter((entry) => entry.isFile());
  const sizes = await Promise.all(
    files.map(({ name }) =>
      stat(join(folder, name)).then(
        ({ size }) => size,
        () => 0,
      ),
    ),
  );
  return sizes.reduce((all, size) => all + size, 0);
}

/** In milliseconds: how long a page may take to answer a press, and how often it is looked at meanwhile. */
const [patience, every] = [2000, 200];

/** There is one page of a kind at a time. Folders that a killed run has left are known by these names. */
const busy = {
  'frame-fetch': 'A Frame.io fetch is already running. Please wait.',
  'frame-project': 'A Frame.io import is already running.',
};
const open = new Set<string>();

type Opening = {
  readonly kind: keyof typeof busy;
  /** What the page hands out comes into this folder. */
  readonly dir: string;
  /** Fails for addresses that the page may not go to. */
  shareURL(address: string): string;
};

export class SharePage {
  readonly #page: PrivatePage;
  readonly #script: string;
  readonly #dir: string;

  private constructor(page: PrivatePage, script: string, dir: string) {
    this.#page = page;
    this.#script = script;
    this.#dir = dir;
  }

  /** Opens a page for as long as the work on it takes. */
  static async use<Answer>(
    { openPrivately, reader }: Shares,
    { kind, dir, shareURL }: Opening,
    work: (page: SharePage) => Promise<Answer>,
  ): Promise<Answer> {
    if (open.has(kind)) throw new Error(busy[kind]);
    open.add(kind);
    let page: PrivatePage | undefined;
    const mayGo = (address: string): boolean => {
      try {
        return !!shareURL(address);
      } catch {
        return false;
      }
    };
    try {
      await mkdir(dir, { recursive: true });
      page = await openPrivately({ folder: join(dir, `${kind}-${randomUUID()}`), mayGo });
      return await work(new SharePage(page, reader(), dir));
    } finally {
      await page?.close();
      open.delete(kind);
    }
  }

  isOpen = (): boolean => this.#page.isOpen();
  load = (address: string): Promise<void> => this.#page.load(address);

  async read<Question extends keyof ShareReader>(
    question: Question,
    ...about: Parameters<ShareReader[Question]>
  ): Promise<ReturnType<ShareReader[Question]>> {
    const asked = about.map((value) => JSON.stringify(value)).join();
    const script = `(() => { ${this.#script}; return shareReader.reader.${question}(${asked}); })()`;
    const answer = this.#page.evaluate(script).catch((cause) => {
      throw new Error('Frame.io’s page could not be read. Please try again.', { cause });
    });
    return (await answer) as ReturnType<ShareReader[Question]>;
  }

  /** Asks the page until it answers something. `lateness` throws when it has taken too long. */
  async until<Answer>(ask: () => Promise<Answer>, lateness: () => unknown): Promise<NonNullable<Answer>> {
    for (;;) {
      // Between two pages there is nobody to answer.
      const answer = await ask().catch(() => undefined);
      if (answer) return answer;
      await lateness();
      await wait(every);
    }
  }

  /** Opens the menu of what can be downloaded, and answers its entries. */
  openDownloads(lateness: () => unknown): Promise<DownloadOption[]> {
    let pressed = 0;
    const open = async (): Promise<DownloadOption[] | undefined> => {
      const options = await this.read('downloads');
      if (options.length) return options;
      const place = Date.now() - pressed > patience && (await this.read('placeOf', 'Download'));
      // The page may be there before it listens. Then it needs another press.
      if (place) {
        pressed = Date.now();
        await this.#page.press(place);
      }
      return undefined;
    };
    return this.until(open, lateness);
  }

  /** Presses an entry of that menu, as soon as that can be done. */
  async pressDownload({ index }: DownloadOption, lateness: () => unknown): Promise<void> {
    await this.#page.press(await this.until(() => this.read('placeOf', index), lateness));
  }

  /** As `PrivatePage.download`, into a file of its own whose extension follows from its name. */
  async download(
    ask: Parameters<PrivatePage['download']>[0],
    extensionOf: (name: string) => string,
  ): Promise<{ path: string; name: string }> {
    const { path: unnamed, name } = await this.#page.download(ask);
    const path = join(this.#dir, randomUUID() + extensionOf(name));
    await rename(unnamed, path);
    return { path, name };
  }
}
