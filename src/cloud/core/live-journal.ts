// What the online service doesn't have yet of the edits made here. It is on the disk before an edit leaves, so that
// nothing is lost whenever the application or the network stops.

import { createHash } from 'node:crypto';
import { constants, existsSync } from 'node:fs';
import { copyFile, mkdir, readdir, readFile, rename, writeFile } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { onDrivesOf } from '../../core/drives.ts';
import type { FileVersion } from '../../core/file-version.ts';
import { readIfThere } from '../../core/json-file.ts';
import { adoptAsset, findAsset, registerAsset } from '../../media/core/assets.ts';
import type { Change } from '../../model/changes.ts';
import { repairDrawingOperations } from '../../model/drawing-repair.ts';
import { oneForAll } from '../../model/one-for-all.ts';
import { fields, isList, readJson } from '../../model/reading.ts';
import { accountFolder } from './team-files.ts';

/** A file of this computer that the board needs. */
export type LocalMedium = FileVersion & { id: string; name: string };
/** A list of changes as the page has sent it, with the media that came with it. */
export type LiveEdit = { id: string; changes: readonly Change[]; assets: readonly LocalMedium[] };

type Content = {
  boardId: string;
  accountId?: string;
  operations: LiveEdit[];
  media: LocalMedium[];
  /** What of it a recovery copy has, should the service have lost the board. */
  handedBack?: string | undefined;
};

/** Makes a medium known that an earlier run has put on the board. What has been written over it since is another one. */
export async function registerMedium({ id, path, version, name }: LocalMedium): Promise<void> {
  await registerAsset(path, name, id);
  if (version) adoptAsset({ ...findAsset(id)!, version });
}

const ending = '.live-pending.json';

/** The boards for which the account still has something to send. */
export async function pendingBoards(cache: string, account: string | undefined): Promise<string[]> {
  const folder = accountFolder(cache, account);
  const names = (await readdir(folder).catch(() => [])).filter((name) => name.endsWith(ending));
  const journals = await Promise.all(names.map((name) => readFile(join(folder, name), 'utf8').catch(() => '')));
  return names.flatMap((name, at) => {
    const { operations, media } = fields(readJson(journals[at])) as Partial<Content>;
    return operations?.length || media?.length ? name.slice(0, -ending.length) : [];
  });
}

/**
 * Journals in use, by file: a board that is opened again while it is open has the same one. `leaving` are those of its
 * users who only wait until it is written.
 */
const inUse = new Map<string, { journal: Promise<LiveJournal>; users: number; leaving: number }>();

export class LiveJournal {
  readonly #file: string;
  readonly #of: Pick<Content, 'boardId' | 'accountId'>;
  /** Edits, oldest first. */
  operations: readonly LiveEdit[];
  /** Media of edits that the service has, whose bytes are still on their way. */
  media: readonly LocalMedium[];
  handedBack: string | undefined;
  /** Resolves when no file of it is on its way. */
  upload: Promise<unknown> = Promise.resolve();

  private constructor(file: string, { operations, media, handedBack, ...of }: Content) {
    this.#file = file;
    this.#of = of;
    this.operations = operations;
    this.media = media;
    this.handedBack = handedBack;
  }

  /**
   * Fails, and leaves the file as it is, when that can't be read or is somebody else's. Whoever has opened it says when
   * it is no longer needed.
   */
  static async open(cache: string, boardId: string, accountId: string | undefined): Promise<LiveJournal> {
    const file = join(accountFolder(cache, accountId), boardId + ending);
    const entry = inUse.get(file) ?? {
      journal: LiveJournal.#read(cache, file, boardId, accountId),
      users: 0,
      leaving: 0,
    };
    inUse.set(file, entry);
    entry.users++;
    return entry.journal.catch((error) => {
      inUse.delete(file);
      throw error;
    });
  }

  /** Begins anew. What was there stays beside it, for a person to find. */
  async setAside(): Promise<void> {
    await this.save();
    await copyFile(this.#file, `${this.#file}.set-aside-${Date.now()}`);
    this.operations = this.media = [];
    await this.save();
  }

  async release(): Promise<void> {
    const entry = inUse.get(this.#file)!;
    entry.leaving++;
    // The next one reads what stands on the disk.
    await this.save().catch(() => {});
    entry.leaving--;
    if (!--entry.users) inUse.delete(this.#file);
  }

  /** Does somebody else work with it as well? */
  get isShared(): boolean {
    const { users, leaving } = inUse.get(this.#file)!;
    return users - leaving > 1;
  }

  static async #read(
    cache: string,
    file: string,
    boardId: string,
    accountId: string | undefined,
  ): Promise<LiveJournal> {
    const name = basename(file);
    await mkdir(dirname(file), { recursive: true });
    const older = join(cache, name);
    if (!existsSync(file) && existsSync(older)) {
      const { accountId: owner } = fields(readJson(await readFile(older, 'utf8')));
      if (owner && owner !== accountId)
        throw new Error('Pending edits belong to another account. The original file is preserved.');
      await copyFile(older, file, constants.COPYFILE_EXCL);
    }
    const empty = { boardId, ...(accountId && { accountId }), operations: [], media: [] };
    const bytes = await readIfThere(file);
    if (!bytes) return new LiveJournal(file, empty);
    const kept = fields(readJson(bytes.toString()));
    const isOurs = kept['boardId'] === boardId && (!kept['accountId'] || kept['accountId'] === accountId);
    if (!isOurs || !isList(kept['operations']))
      throw new Error('Live recovery could not be read. The original file is preserved.');
    const { operations, media = [], handedBack } = kept as Content;
    const repaired = repairDrawingOperations(operations) as LiveEdit[];
    const journal = new LiveJournal(file, { ...empty, operations: repaired, media, handedBack });
    if (repaired !== operations) {
      const mark = createHash('sha256').update(bytes).digest('hex').slice(0, 16);
      const copy = `${file}.before-drawing-repair-${mark}`;
      if (!existsSync(copy)) await copyFile(file, copy);
      await journal.save();
    }
    return journal;
  }

  get isEmpty(): boolean {
    return !this.operations.length && !this.media.length;
  }

  /** Resolves when what stands here now is on the disk. */
  save(): Promise<void> {
    const saved = this.#write();
    // It goes on when nobody waits any more.
    saved.catch(() => {});
    return onDrivesOf([this.#file], () => saved);
  }

  readonly #write = oneForAll(async () => {
    const { operations, media, handedBack } = this;
    const text = JSON.stringify({ ...this.#of, operations, ...(media.length && { media }), handedBack });
    const temporary = `${this.#file}.tmp`;
    await writeFile(temporary, text, { flush: true });
    await rename(temporary, this.#file);
  });
}
