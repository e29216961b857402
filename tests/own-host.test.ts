// The host of boards that the application starts on the user's own computer.

import { mkdirSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, onTestFinished, test } from 'vitest';
import { Collaboration } from '../src/hosting/core/collaboration.ts';
import { localHost, reviveHost, runningHost, stopHost } from '../src/hosting/core/local-host.ts';
import type { HostingEvent } from '../src/hosting/requests.ts';
import { builtApp } from './build.ts';
import { freePort, killPrograms } from './programs.ts';

/**
 * Kills, stops and revives the board host as real processes and checks what comes back. Both tests
 * share one temporary profile and so one host folder, which is also what killPrograms is given to
 * end the processes. Each test takes a free port and clears up when it finishes. The first drives
 * the host functions directly and asks the port for its health; the second goes through two
 * Collaboration clients and counts the events they emit.
 */
const profile = mkdtempSync(join(tmpdir(), 'quillfen-'));
const folder = join(profile, 'collaboration-host');
afterAll(() => rmSync(profile, { recursive: true, force: true, maxRetries: 5 }));

test.runIf(process.platform === 'linux')(
  'only the user ends it: after a restart of the computer it comes back',
  async () => {
    const host = { ...localHost(await builtApp(), profile), port: await freePort() };
    // A refused connection rejects the fetch; here that counts as false, so polling gets a plain
    // answer.
    const isThere = (): Promise<boolean> =>
      fetch(`http://127.0.0.1:${host.port}/health`).then(
        ({ ok }) => ok,
        () => false,
      );
    onTestFinished(() => killPrograms(folder));
    // Nobody has hosted anything yet.
    await reviveHost(host);
    expect(await isThere()).toBe(false);

    expect(await runningHost(host)).toMatchObject({ isNew: true });
    expect(await runningHost(host)).toMatchObject({ isNew: false });
    killPrograms(folder);
    // Without this wait, a true answer after the revival could still come from the killed process.
    await expect.poll(isThere).toBe(false);
    await reviveHost(host);
    expect(await isThere()).toBe(true);

    // Unlike the kill above, this is a deliberate end, so the same reviveHost must now leave the
    // host off.
    await stopHost(host);
    await expect.poll(isThere).toBe(false);
    await reviveHost(host);
    expect(await isThere()).toBe(false);
  },
);

test.runIf(process.platform === 'linux')(
  'one that dies is there again at once, for its owner and his guests',
  async () => {
    const host = { ...localHost(await builtApp(), profile), port: await freePort() };
    onTestFinished(() => killPrograms(folder));
    // Both clients write to this one list and it is never emptied, so the counts below are running
    // totals for the two together.
    const events: HostingEvent[] = [];
    const client = (name: string): Collaboration =>
      new Collaboration({
        profile: join(profile, name),
        localHost: host,
        secrets: {
          available: async () => true,
          unlock: async () => true,
          encrypt: async (text) => Buffer.from(text),
          decrypt: async (bytes) => String(bytes),
        },
        askWhoWaits: () => new Promise(() => {}),
        emit: (event) => events.push(event),
      });
    for (const name of ['mara', 'ilse']) mkdirSync(join(profile, name));
    const [mara, ilse] = [client('mara'), client('ilse')];
    await mara.host({ name: 'Chairs', user: 'Mara' });
    const code = await mara.invite({ server: `http://127.0.0.1:${host.port}`, role: 'editor' });
    await ilse.join({ code, name: 'Ilse' });
    killPrograms(folder);
    await expect.poll(() => events.filter(({ type }) => type === 'snapshot').length, { timeout: 20_000 }).toBe(2);
    // What the last one may have carried out can't be sent to the next, and whoever has sent it learns so at once.
    killPrograms(folder);
    await ilse.publish({ id: 'edit', changes: [{ collection: 'items', id: 'gone', remove: true }] });
    const offline = () => events.filter(({ type }) => type === 'offline').length;
    // One, not two: Ilse has just published, while Mara had nothing on its way.
    await expect.poll(offline, { timeout: 8000 }).toBe(1);
    await expect.poll(() => events.filter(({ type }) => type === 'snapshot').length, { timeout: 20_000 }).toBe(3);
    mara.leave();
    killPrograms(folder);
    // Mara has left and the host is dead, so resuming has to bring the host back as well.
    expect(await mara.resume()).toMatchObject({ name: 'Chairs', hosting: true });
    expect(offline()).toBe(1);
    for (const each of [mara, ilse]) each.leave();
  },
);
