// One running application for each profile. The lock is the system's own, held by an open database, and so free
// again the moment its holder dies, however that happens. Another start only says "come to the front".

import { randomBytes, timingSafeEqual } from 'node:crypto';
import { readFileSync, writeFileSync } from 'node:fs';
import { type AddressInfo, connect, createServer } from 'node:net';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import Database from 'better-sqlite3';

/** Holds the lock until this process ends; answers false when another has it. */
export function takeLock(file: string): boolean {
  const lock = new Database(file, { timeout: 0 });
  try {
    lock.exec('BEGIN EXCLUSIVE');
    held.push(lock);
    return true;
  } catch (error) {
    lock.close();
    if ((error as { code?: string }).code === 'SQLITE_BUSY') return false;
    throw error;
  }
}

/** A database that is collected gives its lock back. */
const held: Database.Database[] = [];

type Door = { port: number; secret: string };
const doorFile = (profile: string) => join(profile, 'instance.json');

/** Calls back whenever somebody starts the application again. */
export async function hearStarts(profile: string, again: () => void): Promise<void> {
  const secret = randomBytes(24).toString('base64url');
  const server = createServer((socket) => {
    socket.on('error', () => {});
    socket.setTimeout(1000, () => socket.destroy());
    socket.once('data', (data) => {
      if (data.length === secret.length && timingSafeEqual(data, Buffer.from(secret))) again();
      socket.end();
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

/** Brings the running application to the front. */
export async function tellRunning(profile: string): Promise<void> {
  // It may itself be starting, and listen a moment later.
  for (const end = Date.now() + 10_000; ; await wait(100)) {
    try {
      return await knock(JSON.parse(readFileSync(doorFile(profile), 'utf8')));
    } catch (cause) {
      if (Date.now() > end)
        throw new Error("Quillfen is already running, but doesn't answer. End it and start it again.", { cause });
    }
  }
}

const knock = ({ port, secret }: Door): Promise<void> =>
  new Promise((resolve, reject) => {
    const socket = connect(port, '127.0.0.1', () => socket.end(secret));
    socket.once('close', () => resolve());
    socket.once('error', reject);
    socket.setTimeout(3000, () => socket.destroy());
  });
