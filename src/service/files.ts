// The files of the data folder: archives, media and whatever else is too large for the database. A name in the
// database stands for a whole file: write aside, sync, rename, and only then commit the name.

import { randomBytes } from 'node:crypto';
import { existsSync, mkdirSync, readdirSync, rmSync, statfsSync, writeFileSync } from 'node:fs';
import { open, readdir, rename, rm, stat, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { isDiskFull, Refusal } from './refusal.ts';

export const diskIsFull = (): Refusal => new Refusal(503, 'The disk of the online service is full.');

const gigabyte = 1e9;
/** In bytes: a few changes of the database. */
const spareSize = 4 * 1024 * 1024;

export class Files {
  readonly folder: string;
  readonly #spare: string;

  constructor(folder: string) {
    this.folder = folder;
    this.#spare = join(folder, 'spare-room');
  }

  get disk(): { free: number; size: number } {
    const { bavail, blocks, bsize } = statfsSync(this.folder);
    return { free: bavail * bsize, size: blocks * bsize };
  }

  /** Files leave some of the disk to the edits. */
  hasRoom(bytes: number): boolean {
    const { free, size } = this.disk;
    return free - bytes >= Math.min(size / 50, gigabyte);
  }

  demandRoom(bytes: number): void {
    if (!this.hasRoom(bytes)) throw diskIsFull();
  }

  /** Holds room for what must be possible on a full disk. */
  holdSpareRoom(): void {
    if (!existsSync(this.#spare) && this.disk.free > 2 * spareSize) writeFileSync(this.#spare, randomBytes(spareSize));
  }

  /** For what puts a full disk in order. */
  withSpareRoom<T>(work: () => T): T {
    try {
      return work();
    } catch (error) {
      if (!isDiskFull(error) || !existsSync(this.#spare)) throw error;
      rmSync(this.#spare);
      return work();
    }
  }

  /** Ids are spread over subfolders, so that none grows too long. */
  path(kind: string, id: string): string {
    return join(this.folder, kind, id.slice(0, 2), id);
  }

  /** Makes a finished file the one of that id. Nothing is lost when the computer stops in between. */
  async keep(finished: string, kind: string, id: string): Promise<void> {
    const place = this.path(kind, id);
    mkdirSync(dirname(place), { recursive: true });
    const file = await open(finished, 'r+');
    await file.sync().finally(() => file.close());
    await rename(finished, place);
    await syncFolder(dirname(place));
  }

  /** For what has arrived in one piece. */
  async put(bytes: Uint8Array, kind: string, id: string): Promise<void> {
    this.demandRoom(bytes.length);
    const aside = `${this.path(kind, id)}.part`;
    mkdirSync(dirname(aside), { recursive: true });
    try {
      await writeFile(aside, bytes);
      await this.keep(aside, kind, id);
    } finally {
      await rm(aside, { force: true });
    }
  }

  async drop(kind: string, id: string): Promise<void> {
    await rm(this.path(kind, id), { force: true });
  }

  /** Bytes of everything in the folder. */
  async size(): Promise<number> {
    const entries = await readdir(this.folder, { recursive: true, withFileTypes: true });
    let sum = 0;
    for (const entry of entries)
      if (entry.isFile()) sum += (await stat(join(entry.parentPath, entry.name)).catch(() => ({ size: 0 }))).size;
    return sum;
  }

  /** The ids of every file of a kind. */
  ids(kind: string): string[] {
    const folder = join(this.folder, kind);
    return existsSync(folder) ? readdirSync(folder).flatMap((part) => readdirSync(join(folder, part))) : [];
  }
}

/** Renaming is only certain once the folder is on the disk as well. Windows has no such thing. */
async function syncFolder(folder: string): Promise<void> {
  if (process.platform === 'win32') return;
  const handle = await open(folder, 'r');
  await handle.sync().finally(() => handle.close());
}
