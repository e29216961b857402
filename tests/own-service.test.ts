// The online service that the application starts by itself on the user's own computer.

import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { cpSync, existsSync, mkdtempSync, rmSync, utimesSync } from 'node:fs';
import { createServer } from 'node:http';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import { type ServiceAddress, serviceAddress } from '../src/cloud/core/service-address.ts';
import { makeSettings, writeSettings } from '../src/service/settings.ts';
import { builtApp } from './build.ts';
import { freePort, killPrograms } from './programs.ts';

const profile = mkdtempSync(join(tmpdir(), 'quillfen-'));
const folder = join(profile, 'Quillfen Service');
// Else it might share the usual port, which it leaves for a moment, with the services of other tests.
writeSettings(folder, { ...makeSettings(folder), port: await freePort() });
// The services end by themselves when their folder is gone.
afterAll(() => rmSync(profile, { recursive: true, force: true, maxRetries: 5 }));

const address = async (): Promise<ServiceAddress> =>
  serviceAddress(await builtApp(), profile, { PELLITON_TEST_PROFILE: profile });

/** Another user's program, which has taken the port and would like to see a token. */
async function takePort(port: number) {
  const asked: string[] = [];
  const server = createServer((request, response) => {
    asked.push(`${request.url}`);
    response.end(JSON.stringify({ proof: 'believe me' }));
  });
  // The port is free as soon as the service has really ended.
  server.on('error', () => setTimeout(() => server.listen(port, '127.0.0.1'), 10));
  await new Promise<void>((resolve) => server.listen(port, '127.0.0.1', resolve));
  return { asked, close: () => server.close() };
}

/** Ends the service, and another one that may just have come too late. */
const kill = (): void => killPrograms('--folder', folder);

test.runIf(process.platform === 'linux')(
  'windows share one service; it comes back after a crash, and another program at its address learns nothing',
  async () => {
    const [first, second] = [await address(), await address()];
    const [origin, same] = await Promise.all([first.origin(), second.origin()]);
    expect([same, second.expected()]).toEqual([origin, origin]);
    expect((await fetch(`${origin}/auth/signin`)).status).toBe(200);

    kill();
    const thief = await takePort(Number(new URL(origin).port));
    // The system frees the port a moment before it tells that the connection has gone.
    await expect.poll(() => first.origin()).not.toBe(origin);
    const moved = await first.origin();
    await expect.poll(() => second.origin()).toBe(moved);
    expect(thief.asked.every((path) => path.startsWith('/api/service?challenge='))).toBe(true);
    thief.close();

    // Links contain the port, so it stays where it is now.
    kill();
    await expect.poll(async () => (await fetch(`${await first.origin()}/auth/signin`)).status).toBe(200);
    expect(await first.origin()).toBe(moved);
  },
);

test.runIf(process.platform === 'linux')('a newer application and a service for the team take over', async () => {
  const build = await builtApp();
  const before = await (await address()).origin();
  const newer = `${build}-newer`;
  for (const part of ['service', 'core', 'reskin']) cpSync(join(build, part), join(newer, part), { recursive: true });
  utimesSync(join(newer, 'service/main.js'), new Date(), new Date(Date.now() + 3_600_000));
  try {
    const env = { PELLITON_TEST_PROFILE: profile };
    expect(await serviceAddress(newer, profile, env).origin()).toBe(before);
    // Whoever is older makes do with it.
    expect(await (await address()).origin()).toBe(before);
    const guest = async () => (await (await fetch(`${before}/api/service?challenge=x`)).json()).guest;
    const { pid, built } = await guest();
    expect(built).toBeGreaterThan(Date.now());

    const team = spawn(process.execPath, [join(build, 'service/main.js'), '--folder', folder], { stdio: 'pipe' });
    const [said] = await once(team.stdout, 'data');
    expect(String(said)).toContain(before);
    expect(await guest()).toBeUndefined();
    await expect.poll(() => existsSync(`/proc/${pid}/exe`)).toBe(false);
    team.kill();
  } finally {
    rmSync(newer, { recursive: true, force: true });
  }
});
