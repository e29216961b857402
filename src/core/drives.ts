// Drives that have stopped answering, as one in the network does when its server is gone. Whatever touches such a drive
// waits with it, for ever if need be, and nothing tells beforehand. So while work on files takes long, a scout goes the
// way to them, in a thread of its own that may get stuck.

import { rm } from 'node:fs/promises';
import { dirname, sep } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { Worker } from 'node:worker_threads';

/** In milliseconds: how long work may take before somebody looks, and a folder to give one small answer. */
const unwatched = 2000;
const patience = 5000;

/** Folders that don't answer, each the outermost of its drive or a link to one. */
const lost = new Set<string>();

export const lostDrives = (): string[] => [...lost];
export const isOn = (drives: readonly string[] | undefined, path: string): boolean =>
  !!drives?.some((drive) => path === drive || path.startsWith(drive.endsWith(sep) ? drive : drive + sep));

type Job = { files: string[]; giveUp(): void };
const underWay = new Set<Job>();

/** Does work that needs these files. Fails as soon as a drive that one of them lies on has stopped answering. */
export async function onDrivesOf<T>(files: Iterable<string>, work: () => Promise<T>): Promise<T> {
  const job: Job = { files: [...files], giveUp: () => {} };
  if (isHeldUp(job)) throw notAnswering();
  const heldUp = new Promise<never>((_, reject) => (job.giveUp = () => reject(notAnswering())));
  underWay.add(job);
  void watch();
  try {
    return await Promise.race([work(), heldUp]);
  } finally {
    underWay.delete(job);
  }
}

/** Removes what nobody needs. If its drive doesn't answer, it goes later, and nobody waits for that. */
export async function discard(file: string): Promise<void> {
  const gone = rm(file, { force: true }).catch(() => {});
  await onDrivesOf([file], () => gone).catch(() => {});
}

export const notAnswering = (): Error =>
  Object.assign(new Error('The drive does not answer.'), { code: 'ETIMEDOUT', syscall: 'stat' });
export const isNotAnswering = (error: unknown): boolean => {
  const { code, syscall } = Object(error) as NodeJS.ErrnoException;
  return code === 'ETIMEDOUT' && syscall === 'stat';
};

const isHeldUp = ({ files }: Job): boolean => lost.size > 0 && files.some((file) => isOn(lostDrives(), file));

let isWatched = false;

async function watch(): Promise<void> {
  if (isWatched) return;
  isWatched = true;
  while (underWay.size) {
    const before = [...underWay];
    await wait(unwatched, undefined, { ref: false });
    const files = before.flatMap((job) => (underWay.has(job) ? job.files : []));
    if (files.length) await scout([...new Set([...new Set(files.map(dirname))].flatMap(wayTo))]);
    for (const job of underWay) if (isHeldUp(job) && underWay.delete(job)) job.giveUp();
  }
  isWatched = false;
}

/** The folder after those that it lies in. */
function wayTo(folder: string): string[] {
  const outer = dirname(folder);
  return outer === folder ? [folder] : [...wayTo(outer), folder];
}

/** Asks each folder for a name that nobody has asked for yet, so that no cache can answer. */
const steps = `
  const { parentPort, workerData } = require('node:worker_threads');
  for (const folder of workerData) {
    parentPort.postMessage(folder);
    try { require('node:fs').statSync(folder + '/.' + Date.now()); } catch {}
  }`;

/** Resolves when all folders have answered, or one hasn't in time. That one is lost until it does. */
function scout(folders: string[]): Promise<void> {
  return new Promise((resolve) => {
    const thread = new Worker(steps, {
      eval: true,
      workerData: folders.filter((folder) => !isOn(lostDrives(), folder)),
    });
    let asked = '';
    let late: NodeJS.Timeout | undefined;
    const answered = (): void => {
      clearTimeout(late);
      lost.delete(asked);
    };
    thread.on('message', (folder: string) => {
      answered();
      asked = folder;
      late = setTimeout(() => {
        lost.add(folder);
        // This thread may have been busy itself: then the answer is there by now.
        setImmediate(resolve);
      }, patience).unref();
    });
    thread.on('error', () => {});
    thread.once('exit', () => {
      answered();
      resolve();
    });
  });
}
