// Nothing takes the place of the last copy of a board before that is put aside. A board of this computer saves itself to the
// recovery copy first, where the next one will do so, too: until its own file has the same, at this very moment, that is all
// there is of it. A full disk may refuse another copy: then nothing takes its place until that has worked.

import { stat } from 'node:fs/promises';
import { onDrivesOf } from '../../core/drives.ts';
import { versionOf } from '../../core/file-version.ts';
import { declineNewer } from './board-places.ts';
import { inBackground } from './in-background.ts';
import type { OpenBoard } from './open-board.ts';
import { autosaveFile, untitled } from './recovery-startup.ts';
import { queueWrite, writesDone } from './write-queue.ts';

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
export const keepAutosave = (profile: string, job?: () => Promise<string | null>): Promise<unknown> =>
  queueWrite(() => putAside(profile, job)).catch(() => {});

/** The user wants a board's file without his last changes: they are kept all the same, but no longer offered with it. */
export const discardNews = ({ path }: OpenBoard, profile: string): Promise<unknown> =>
  queueWrite(async () => {
    await putAside(profile);
    if (path) await declineNewer(profile, path);
  }).catch(() => {});

/** Has another program moved, deleted or written over the board's own file? Then the board may be nowhere else. */
export async function hasLostFile({ path, file }: OpenBoard): Promise<boolean> {
  if (!path) return false;
  const status = await onDrivesOf([path], () => stat(path)).catch(() => undefined);
  if (status && versionOf(status) === file?.version) return false;
  return !!(await inBackground([path], 'fateOf', path, file).catch(() => true));
}

/** Only in the queue of writes. */
export async function requireKept(profile: string): Promise<void> {
  if (!isKept) await putAside(profile);
}

/** Is the board that saved itself last, or its last changes, nowhere but among the recovery copies? */
export async function hasUnnamed(): Promise<boolean> {
  // Right after a start, the copy may still be on its way there.
  await writesDone();
  return last !== null;
}
