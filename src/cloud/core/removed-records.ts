// What others delete on a live board goes at once, here too. A copy of the board as it was before stays on this computer
// for a while; it is written beside the edits, which never wait for it.

import { randomUUID } from 'node:crypto';
import { mkdir, readdir, rename, rm, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { archiveExtension } from '../../boards/archive.ts';
import type { Shared } from '../../model/changes.ts';
import type { Scene } from '../../model/scene.ts';

/** In milliseconds: deletions in quick succession need one copy. */
const pause = 2000;
const most = 5;
const mostBytes = 512 * 1024 * 1024;

/** A whole scene again: how somebody looks at a live board is nobody else's matter. */
export const withView = (board: Shared): Scene => ({ ...board, camera: { x: 0, y: 0, z: 1 } }) as unknown as Scene;

/** Answers the function that keeps a board. `save` writes it as a scene file. */
export function copiesBeforeRemoval(cache: string, save: (path: string, scene: Scene) => Promise<unknown>) {
  let waiting: { board: string; scene: Shared } | undefined;
  let work: Promise<void> | undefined;

  async function write(): Promise<void> {
    while (waiting) {
      await wait(pause, undefined, { ref: false });
      const { board, scene } = waiting;
      waiting = undefined;
      const folder = join(cache, 'live-recoveries', board);
      await mkdir(folder, { recursive: true });
      // Later saves build on what they know of a path, and would remember each of these for ever.
      const unfinished = join(folder, 'unfinished');
      await save(unfinished, withView(scene));
      const name = `${Date.now()}-${randomUUID()}${archiveExtension}`;
      await rename(unfinished, join(folder, name));
      await dropOld(folder);
    }
  }

  return (board: string, scene: Shared): void => {
    // The first one has the most.
    waiting ??= { board, scene };
    work ??= write()
      .catch((error) => {
        console.error(error);
        waiting = undefined;
      })
      .finally(() => (work = undefined));
  };
}

/** The newest always stays. */
export async function dropOld(folder: string): Promise<void> {
  const names = (await readdir(folder)).filter((name) => name.endsWith(archiveExtension)).sort();
  let sum = 0;
  for (const [at, name] of names.reverse().entries()) {
    const path = join(folder, name);
    sum += (await stat(path)).size;
    if (at && (at >= most || sum > mostBytes)) await rm(path, { force: true });
  }
}
