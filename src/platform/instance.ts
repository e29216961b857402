// One running application for each profile. The lock is the system's own, held by an open database, and so free
// again the moment its holder dies, however that happens. Another start only says "come to the front".

import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import Database from 'better-sqlite3';
import { isOpenAlready, notAnswering } from './open-already.ts';

/** Holds the lock until this process ends, or the answer is called; there is none when another has it. */
export function takeLock(file: string): (() => void) | undefined {
  const lock = new Database(file, { timeout: 0 });
  try {
    lock.exec('BEGIN EXCLUSIVE');
    held.add(lock);
    return () => {
      held.delete(lock);
      lock.close();
    };
  } catch (error) {
    lock.close();
    if ((error as { code?: string }).code === 'SQLITE_BUSY') return undefined;
    throw error;
  }
}

/** A database that is collected gives its lock back. */
const held = new Set<Database.Database>();

/** Takes the lock of a profile, or has the application that holds it come to the front and answers false. */
export async function takeProfile(profile: string): Promise<boolean> {
  // It may itself be starting, and listen a moment later.
  for (let tries = 0; tries < 100; tries++) {
    if (takeLock(join(profile, 'instance.lock'))) return true;
    if (await isOpenAlready(profile)) return false;
    await wait(100);
  }
  throw new Error(notAnswering);
}
