// The host on this computer: found where it runs already, started otherwise. It goes on until somebody stops it.

import { existsSync } from 'node:fs';
import { mkdir, readFile, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { type Fields, fields } from '../../model/reading.ts';
import { startApart } from '../../shell/core/apart.ts';
import { protocolVersion, usualPort } from '../wire.ts';
import { callHost } from './ask-host.ts';

/** Of the built application in the folder `app`. Tests have ports of their own. */
export const localHost = (app: string, profile: string): LocalHost => ({
  program: join(app, 'host/main.js'),
  folder: join(profile, 'collaboration-host'),
  port: Number(process.env['QUILLFEN_HOST_PORT']) || usualPort,
});

export type LocalHost = {
  /** What the host runs, and where it keeps everything. */
  readonly program: string;
  readonly folder: string;
  readonly port: number;
};

/** There as long as nobody has stopped the host, whatever else has ended it. */
const mark = ({ folder }: LocalHost): string => join(folder, 'hosting');

/** In milliseconds. A busy computer takes its time. */
const longestStart = 20_000;

const origin = ({ port }: LocalHost): string => `http://127.0.0.1:${port}`;

/** Where the host is, and what makes it obey this user. */
async function readHost(host: LocalHost): Promise<{ server: string; id: string; admin: string }> {
  const { id, admin } = JSON.parse(await readFile(join(host.folder, 'host.json'), 'utf8'));
  return { server: origin(host), id, admin };
}

/** What the program at the port says of itself; nothing if it isn't there, or no host. */
async function health(host: LocalHost, patience: number): Promise<Fields | undefined> {
  try {
    const answer = await fetch(`${origin(host)}/health`, { signal: AbortSignal.timeout(patience) });
    return fields(await answer.json());
  } catch {
    return undefined;
  }
}

/** `isNew`: it had to be started. */
export async function runningHost(host: LocalHost): Promise<{ server: string; admin: string; isNew: boolean }> {
  const { program, folder, port } = host;
  await mkdir(folder, { recursive: true, mode: 0o700 });
  let found = await health(host, 1000);
  const isNew = !found;
  if (isNew) {
    const hasEnded = startApart({
      ...{ program, folder, args: [folder, String(port)], log: join(folder, 'host.log'), appends: true },
      node: process.env['PELLITON_NODE'],
    });
    for (const end = Date.now() + longestStart; !found && !hasEnded() && Date.now() < end; ) {
      await wait(150);
      found = await health(host, 500);
    }
  }
  const { server, id, admin } = await readHost(host);
  // Another user's host, or any other program, must not get the secret.
  if (found?.['service'] !== 'pelliton' || found['id'] !== id)
    throw new Error('The collaboration port is already in use by another program.');
  if (found['version'] !== protocolVersion)
    throw new Error(
      'An older local host is running. Stop hosting in the previous preview, then host again in this version.',
    );
  await writeFile(mark(host), '');
  return { server, admin, isNew };
}

/** Starts it again when the computer was switched off meanwhile: people may be waiting for it. */
export async function reviveHost(host: LocalHost): Promise<void> {
  if (existsSync(mark(host))) await runningHost(host);
}

export async function stopHost(host: LocalHost): Promise<void> {
  const { server, admin } = await readHost(host);
  // One that has gone already is what the user wants.
  const answer = await callHost(server, '/stop', { method: 'POST', headers: { 'X-Host-Secret': admin } }).catch(
    () => undefined,
  );
  if (answer && !answer.ok) throw new Error('Could not stop the local host.');
  await rm(mark(host), { force: true });
}
