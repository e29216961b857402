// The host of boards that the application starts on the user's own computer.

import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, onTestFinished, test } from 'vitest';
import { localHost, reviveHost, runningHost, stopHost } from '../src/hosting/core/local-host.ts';
import { builtApp } from './build.ts';
import { freePort, killPrograms } from './programs.ts';

const profile = mkdtempSync(join(tmpdir(), 'quillfen-'));
const folder = join(profile, 'collaboration-host');
afterAll(() => rmSync(profile, { recursive: true, force: true, maxRetries: 5 }));

test.runIf(process.platform === 'linux')(
  'only the user ends it: after a restart of the computer it comes back',
  async () => {
    const host = { ...localHost(await builtApp(), profile), port: await freePort() };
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
    await expect.poll(isThere).toBe(false);
    await reviveHost(host);
    expect(await isThere()).toBe(true);

    await stopHost(host);
    await expect.poll(isThere).toBe(false);
    await reviveHost(host);
    expect(await isThere()).toBe(false);
  },
);
