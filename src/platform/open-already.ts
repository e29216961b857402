// How a start finds the application that has the profile already: it leaves a port and a secret there. Needs nothing that
// has to be installed, since another start asks before it installs or builds anything.

import { readFileSync, writeFileSync } from 'node:fs';
import { type AddressInfo, connect, createServer } from 'node:net';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';

export const openAlready = 'Quillfen is already running; its window comes to the front.';

type Door = { port: number; secret: string };
const doorFile = (profile: string) => join(profile, 'instance.json');

/** Calls back whenever somebody starts the application again; answer whether it has a window to show. */
export async function hearStarts(profile: string, again: () => boolean): Promise<void> {
  // Later: to load it would hold up the start.
  const { randomBytes, timingSafeEqual } = await import('node:crypto');
  const secret = randomBytes(24).toString('base64url');
  const server = createServer((socket) => {
    socket.on('error', () => {});
    socket.setTimeout(1000, () => socket.destroy());
    socket.once('data', (data) => {
      const isOurs = data.length === secret.length && timingSafeEqual(data, Buffer.from(secret));
      if (isOurs) socket.end(again() ? shown : ending);
      else socket.destroy();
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

/** By now, another program may have the port that the last run had, and answer something else or nothing. */
const [shown, ending] = ['shown', 'ending'];

/** In milliseconds: how long an application that is ending may still write. */
const longestEnd = 60_000;
export const notAnswering = "Quillfen is already running, but doesn't answer. End it and start it again.";

/** Has the application that runs on this profile come to the front, if there is one. One that is ending is waited for. */
export async function isOpenAlready(profile: string): Promise<boolean> {
  for (const end = performance.now() + longestEnd; performance.now() < end; await wait(100)) {
    const isShown = await knock(profile).catch(() => undefined);
    if (isShown !== false) return isShown === true;
  }
  throw new Error(notAnswering);
}

/** Answers false while it is ending. Fails if there is none. */
async function knock(profile: string): Promise<boolean> {
  const { port, secret } = JSON.parse(readFileSync(doorFile(profile), 'utf8')) as Door;
  return new Promise((resolve, reject) => {
    let answer = '';
    const socket = connect(port, '127.0.0.1', () => socket.write(secret));
    socket.on('data', (data) => (answer += data));
    socket.once('close', () => (answer === shown || answer === ending ? resolve(answer === shown) : reject()));
    socket.once('error', reject);
    socket.setTimeout(3000, () => socket.destroy(new Error('No answer.')));
  });
}
