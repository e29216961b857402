// Drives that have stopped answering, as one in the network does when its server is gone. Whatever touches such a
// drive waits with it, for ever if need be, and nothing tells beforehand. So only threads of their own work on the
// user's drives, and while a job takes long, scouts see whether its drives still answer.

import { readFileSync } from 'node:fs';
import { dirname, join, parse, sep } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { Worker } from 'node:worker_threads';

/** In milliseconds: how long a job runs before somebody looks, and how long a drive may take for one small answer. */
const unwatched = 3000;
const patience = 5000;

/** Each with the scout that still waits there. */
const lost = new Set<string>();

export const lostDrives = (): string[] => [...lost];
export const isOn = (drives: readonly string[] | undefined, path: string): boolean =>
  !!drives?.some((drive) => path === drive || path.startsWith(drive.endsWith(sep) ? drive : drive + sep));

/** A folder on each drive that the paths lie on, but for the drive of `home`: without that one, nothing works. */
export function elsewhere(paths: Iterable<string>, home: string): string[] {
  const folders = new Set<string>();
  for (const path of paths) if (!isOn([home], path)) folders.add(dirname(path));
  if (!folders.size) return [];
  const drives = mounted();
  const known = new Set([driveOf(home, drives)]);
  return [...folders].filter((folder) => {
    const drive = driveOf(folder, drives);
    return !known.has(drive) && known.add(drive);
  });
}

/** Fails as soon as a drive that one of the folders lies on stops answering; never ends otherwise. */
export async function watchDrives(folders: string[], signal: AbortSignal): Promise<never> {
  if (folders.some((folder) => isOn(lostDrives(), folder))) throw notAnswering();
  for (;;) {
    await wait(folders.length ? unwatched : 2 ** 31 - 1, undefined, { signal, ref: false });
    for (const folder of folders) if (!(await answers(folder))) throw notAnswering();
  }
}

/** What the work answers, or nothing if it waits for a drive that doesn't. */
export async function unlessLost<T>(folders: string[], work: () => Promise<T>): Promise<T | undefined> {
  if (folders.some((folder) => isOn(lostDrives(), folder))) return undefined;
  const done = new AbortController();
  try {
    return await Promise.race([work(), watchDrives(folders, done.signal)]);
  } catch (error) {
    if (isNotAnswering(error)) return undefined;
    throw error;
  } finally {
    done.abort();
  }
}

export const notAnswering = (): Error => Object.assign(new Error('The drive does not answer.'), { code: 'ETIMEDOUT' });
export const isNotAnswering = (error: unknown): boolean => (error as NodeJS.ErrnoException).code === 'ETIMEDOUT';

/** Scouts on their way, by drive. */
const asking = new Map<string, Promise<boolean>>();

function answers(folder: string): Promise<boolean> {
  const drive = driveOf(folder, mounted());
  const answer = asking.get(drive) ?? ask(drive, folder).finally(() => asking.delete(drive));
  asking.set(drive, answer);
  return answer;
}

async function ask(drive: string, folder: string): Promise<boolean> {
  if (lost.has(drive)) return false;
  // A name that nobody has asked for yet, so that no cache can answer.
  const path = JSON.stringify(join(folder, `.${Date.now()}`));
  const scout = new Worker(`require('fs').statSync(${path}, { throwIfNoEntry: false })`, { eval: true });
  const back = new Promise<true>((resolve) => scout.once('exit', () => resolve(true)));
  scout.on('error', () => {});
  await new Promise((resolve) => scout.once('online', resolve));
  if (await Promise.race([back, wait(patience, false)])) return true;
  lost.add(drive);
  void back.then(() => lost.delete(drive));
  return false;
}

function driveOf(path: string, drives: string[]): string {
  return drives.find((drive) => isOn([drive], path)) ?? /^\/Volumes\/[^/]+/.exec(path)?.[0] ?? parse(path).root;
}

/** On Linux, where drives stand in the tree of folders, the innermost first. */
function mounted(): string[] {
  try {
    const lines = readFileSync('/proc/self/mounts', 'utf8').split('\n');
    const folders = lines.map((line) => (line.split(' ')[1] ?? '').replaceAll('\\040', ' '));
    return folders.filter(Boolean).sort((a, b) => b.length - a.length);
  } catch {
    return [];
  }
}
