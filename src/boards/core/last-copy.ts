// Nothing takes the place of the last copy of a board before that is put aside. A board of this computer saves itself to the
// recovery copy first, where the next one will do so, too: until its own file has the same, at this very moment, that is all
// there is of it. A full disk may refuse another copy: then nothing takes its place until that has worked.

import { access, readFile, rm, stat, writeFile } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { versionOf } from '../../core/file-version.ts';
import { succeeds } from '../../model/succeeds.ts';
import { declineNewer } from './board-places.ts';
import { inBackground } from './in-background.ts';
import type { OpenBoard } from './open-board.ts';
import { autosaveFile, untitled } from './recovery-startup.ts';
import { queueWrite, writesDone } from './write-queue.ts';

/** In milliseconds. */
const patience = 1000;

let isKept = false;
/** Of the board that saved itself last, if nothing else has all of it. */
let last: string | null = null;

/** Answers the path of the copy that the user has to know of, if there is one. Only in the queue of writes. */
export async function putAside(
  profile: string,
  job = () => inBackground([autosaveFile(profile)], 'preserveStartup', profile, untitled),
): Promise<string | null> {
  isKept = false;
  last = await job();
  isKept = true;
  return last;
}

/** Soon after the start, and when the page has crashed. What fails is tried again before the next autosave. */
export const keepAutosave = (profile: string, job?: () => Promise<string | null>): Promise<string | null> =>
  queueWrite(() => putAside(profile, job)).catch(() => null);

/** The user wants a board's file without his last changes: they are kept all the same, but no longer offered with it. */
export const discardNews = ({ path }: OpenBoard, profile: string): Promise<unknown> =>
  queueWrite(async () => {
    await putAside(profile);
    if (path) await declineNewer(profile, path);
  }).catch(() => {});

/** Has another program moved, deleted or written over the board's own file? Then the board may be nowhere else. */
export async function hasLostFile({ path, file }: OpenBoard): Promise<boolean> {
  if (!path) return false;
  const status = await Promise.race([stat(path).catch(() => null), wait(patience)]);
  // On a drive that doesn't answer, it is there again once that does.
  if (status === undefined || (status && versionOf(status) === file?.version)) return false;
  return !!(await inBackground([path], 'fateOf', path, file).catch(() => true));
}

/** Only in the queue of writes. */
export async function requireKept(profile: string): Promise<void> {
  if (!isKept) await putAside(profile);
}

const toldFile = (profile: string): string => join(profile, 'told-copy');
/** The copy that the user was told of last, also before this start: it is no news. */
export const noteTold = (profile: string, copy: string): Promise<void> =>
  writeFile(toldFile(profile), basename(copy)).catch(() => {});
export const wasTold = (profile: string, copy: string): Promise<boolean> =>
  readFile(toldFile(profile), 'utf8').then(
    (told) => told === basename(copy),
    () => false,
  );

const untoldFile = (profile: string): string => join(profile, 'untold-copy');
/** There is a copy of which the user hasn't heard yet. Should the application end before, the next start leads him there. */
export const noteUntold = (profile: string, isUntold: boolean): Promise<void> =>
  (isUntold ? writeFile(untoldFile(profile), '') : rm(untoldFile(profile), { force: true })).catch(() => {});

/** Is something nowhere but among the recovery copies: the board that saved itself last, or what nobody has heard of? */
export async function hasUnnamed(profile: string): Promise<boolean> {
  // Right after a start, the copy may still be on its way there.
  await writesDone();
  return last !== null || succeeds(access(untoldFile(profile)));
}
