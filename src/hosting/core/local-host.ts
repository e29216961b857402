// The host on this computer: found where it runs already, started otherwise. It goes on until somebody stops it.

import { randomBytes } from 'node:crypto';
import { existsSync } from 'node:fs';
import { mkdir, readFile, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { statusOf } from '../../cloud/core/api.ts';
import { ask } from '../../cloud/core/ask.ts';
import { readAnswer } from '../../cloud/core/cloud-fetch.ts';
import { startApart } from '../../core/apart.ts';
import { type Fields, fields } from '../../model/reading.ts';
import { proof } from '../../service/settings.ts';
import { hostRoutes, portIsTaken, protocolVersion, usualPort } from '../wire.ts';
import { hostApi } from './host-api.ts';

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

type Found = { told: Fields; challenge: string };

/** What the program at the port says of itself; nothing if it isn't there, or no host. */
async function health(host: LocalHost, patience: number): Promise<Found | undefined> {
  const challenge = randomBytes(32).toString('base64url');
  try {
    const answer = await fetch(`${origin(host)}/health?challenge=${challenge}`, {
      signal: AbortSignal.timeout(patience),
    });
    return { told: fields(await readAnswer(answer)), challenge };
  } catch {
    return undefined;
  }
}

/**
 * What makes the host obey this user; nothing if another program has the port, which gets neither that nor a sign-in.
 * Everybody on this computer can learn the id of a host, but only its user can read what the proof is made with.
 */
async function ownSecret(host: LocalHost, { told, challenge }: Found): Promise<string | undefined> {
  const text = await readFile(join(host.folder, 'host.json'), 'utf8').catch(() => '{}');
  const { id, admin } = JSON.parse(text) as { id?: string; admin?: string };
  if (!admin || told['service'] !== 'pelliton' || told['id'] !== id) return undefined;
  if (told['version'] !== protocolVersion || told['proof'] === undefined)
    throw new Error(
      'An older local host is running. Stop hosting in the previous preview, then host again in this version.',
    );
  return told['proof'] === proof({ key: admin }, host.port, challenge) ? admin : undefined;
}

const taken = (): Error => new Error(portIsTaken);

/** Fails if another program answers in the place of this user's host. */
export async function requireOwnHost(host: LocalHost): Promise<void> {
  const found = await health(host, longestStart);
  if (found && !(await ownSecret(host, found))) throw taken();
}

/** `isNew`: it had to be started. */
export async function runningHost(host: LocalHost): Promise<{ server: string; admin: string; isNew: boolean }> {
  const { program, folder, port } = host;
  await mkdir(folder, { recursive: true, mode: 0o700 });
  let found = await health(host, 1000);
  const isNew = !found;
  if (isNew) {
    const lastWords = startApart({
      ...{ program, folder, args: [folder, String(port)], log: join(folder, 'host.log'), appends: true },
      node: process.env['PELLITON_NODE'],
    });
    for (
      const end = performance.now() + longestStart;
      !found && lastWords() === undefined && performance.now() < end;
    ) {
      await wait(150);
      found = await health(host, 500);
    }
    if (!found && lastWords()) throw new Error(lastWords());
  }
  const admin = found && (await ownSecret(host, found));
  if (!admin) throw taken();
  await writeFile(mark(host), '');
  return { server: origin(host), admin, isNew };
}

/** Starts it again when the computer was switched off meanwhile: people may be waiting for it. */
export async function reviveHost(host: LocalHost): Promise<void> {
  if (existsSync(mark(host))) await runningHost(host);
}

export async function stopHost(host: LocalHost): Promise<void> {
  const found = await health(host, longestStart);
  const admin = found && (await ownSecret(host, found));
  // One that has gone already is what the user wants.
  if (admin)
    await ask(hostApi(origin(host), { headers: { 'X-Host-Secret': admin } }), hostRoutes.stop, {}).catch((cause) => {
      if (statusOf(cause)) throw new Error('Could not stop the local host.', { cause });
    });
  await rm(mark(host), { force: true });
}
