// The library "My boards": boards that were saved on this device, each a portable scene file with a small entry
// beside it, so that Home can list them without opening one.

import { randomUUID } from 'node:crypto';
import { mkdirSync } from 'node:fs';
import { access, readdir } from 'node:fs/promises';
import { basename, dirname, join, resolve } from 'node:path';
import { onDrivesOf } from '../../core/drives.ts';
import { fileFailure } from '../../core/file-failure.ts';
import { metadata, writeMetadata } from '../../core/json-file.ts';
import { succeeds } from '../../model/succeeds.ts';
import { archiveExtension } from '../archive.ts';
import type { LocalBoard } from '../board-files.ts';

export type BoardLibrary = ReturnType<typeof boardLibrary>;

export function boardLibrary(directory: string) {
  // Users keep it on another drive, too, by a link. Nothing here may wait for that, or touch what it leads to.
  try {
    mkdirSync(directory);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error;
  }
  const reach = <T>(work: () => Promise<T>): Promise<T> =>
    onDrivesOf([join(directory, 'board')], work).catch((error) => {
      throw fileFailure(error, 'reach My boards');
    });

  function target(id: string): string {
    if (!/^[0-9a-f-]{36}$/.test(id)) throw new Error('Choose a saved local board.');
    return join(directory, id + archiveExtension);
  }

  const read = (id: string): Promise<LocalBoard> =>
    reach(async () => {
      const archive = target(id);
      const entry = Object(await metadata(`${archive}.json`)) as Partial<LocalBoard>;
      if (entry.id !== id || typeof entry.name !== 'string' || !(await exists(archive)))
        throw new Error('This local board is unavailable.');
      return { id, name: entry.name, updatedAt: Number(entry.updatedAt), storage: 'local' };
    });

  /** The readable boards, the last saved first. */
  async function list(): Promise<LocalBoard[]> {
    const names = await reach(() => readdir(directory));
    const ids = names.flatMap((name) => /^([0-9a-f-]{36})\.pelliton\.json$/.exec(name)?.[1] ?? []);
    const boards = await Promise.all(ids.map((id) => read(id).catch(() => [])));
    return boards.flat().sort((a, b) => b.updatedAt - a.updatedAt);
  }

  /** Enters a board that has just been saved, under its name. */
  async function remember(id: string, name: string): Promise<LocalBoard> {
    const board: LocalBoard = { id, name: name.trim(), updatedAt: Date.now(), storage: 'local' };
    if (!board.name || board.name.length > 150) throw new Error('Name your board using 1–150 characters.');
    await reach(async () => {
      if (!(await exists(target(id)))) throw new Error('Save the board before adding it to Home.');
      await writeMetadata(`${target(id)}.json`, board);
    });
    return board;
  }

  /** The entry of a scene file, if that is one of the library's. */
  async function identify(file: string): Promise<LocalBoard | undefined> {
    if (dirname(resolve(file)) !== resolve(directory)) return undefined;
    return read(basename(file, archiveExtension)).catch(() => undefined);
  }

  /** Enters the time of a save, if the file is one of the library's. The board is saved without that, too. */
  async function refresh(file: string): Promise<LocalBoard | undefined> {
    const entry = await identify(file);
    return entry && remember(entry.id, entry.name).catch(() => entry);
  }

  return { directory, target, allocate: () => randomUUID() as string, list, read, remember, identify, refresh };
}

const exists = (file: string): Promise<boolean> => succeeds(access(file));
