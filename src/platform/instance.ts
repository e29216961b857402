// One running application for each profile. The lock is the system's own, held by an open database, and so free
// again the moment its holder dies, however that happens. Another start only says "come to the front".

import { randomBytes, timingSafeEqual } from 'node:crypto';
import { readFileSync, writeFileSync } from 'node:fs';
import { type AddressInfo, connect, createServer } from 'node:net';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import Database from 'better-sqlite3';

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

type Door = { port: number; secret: string };
const doorFile = (profile: string) => join(profile, 'instance.json');

/** Calls back whenever somebody starts the application again; answer whether it has a window to show. */
export async function hearStarts(profile: string, again: () => boolean): Promise<void> {
  const secret = randomBytes(24).toString('base64url');
  const server = createServer((socket) => {
    socket.on('error', () => {});
    socket.setTimeout(1000, () => socket.destroy());
    socket.once('data', (data) => {
      const isOurs = data.length === secret.length && timingSafeEqual(data, Buffer.from(secret));
      socket.end(isOurs && again() ? shown : '');
    });
  });
  await new Promise<void>((resolve, reject) => {
    // For good: later, a call that can't be taken must not end the application.
    server.on('error', reject);
    server.listen(0, '127.0.0.1', resolve);
  });
  server.unref();
  const { port } = server.address() as AddressInfo;
  writeFileSync(doorFile(profile), JSON.stringify({ port, secret } satisfies Door), { mode: 0o600 });
}

const shown = 'shown';

/**
 * Takes the lock of a profile, or has the application that holds it come to the front and answers false. One that is
 * ending, and perhaps still writing, is waited for.
 */
export async function takeProfile(profile: string): Promise<boolean> {
  // It may itself be starting, and listen a moment later.
  for (let end = Date.now() + 10_000; ; await wait(100)) {
    if (takeLock(join(profile, 'instance.lock'))) return true;
    try {
      if (await knock(JSON.parse(readFileSync(doorFile(profile), 'utf8')))) return false;
      end = Date.now() + 10_000;
    } catch (cause) {
      if (Date.now() > end)
        throw new Error("Quillfen is already running, but doesn't answer. End it and start it again.", { cause });
    }
  }
}

/** Answers whether it has come to the front. */
const knock = ({ port, secret }: Door): Promise<boolean> =>
  new Promise((resolve, reject) => {
    let answer = '';
    const socket = connect(port, '127.0.0.1', () => socket.write(secret));
    socket.on('data', (data) => (answer += data));
    socket.once('close', () => resolve(answer === shown));
    socket.once('error', reject);
    socket.setTimeout(3000, () => socket.destroy(new Error('No answer.')));
  });
