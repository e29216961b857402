// npm run service. The application starts it in the same way when no other address is set.

import { randomBytes } from 'node:crypto';
import { statSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { parseArgs } from 'node:util';
import { ownersLink } from '../../cloud/service/invitations.ts';
import { isServiceAddress } from '../../cloud/team-link.ts';
import { keepOwnBuild } from '../../service/own-build.ts';
import { proxiesIn, proxyFor, wayOut } from '../../service/proxies.ts';
import { isDiskFull } from '../../service/refusal.ts';
import { endGuest, type Introduction, proof, readSettings, usualFolder } from '../../service/settings.ts';
import { Store } from '../../service/store.ts';
import { startService } from './start.ts';
import { subjects } from './subjects.ts';

/**
 * Reads the options and does one of two jobs on a folder: it runs the service, or prints a link
 * for a new password. Both go through beforeGuest, which sends away a guest that holds the folder
 * and tries once more; only a run with --rest-after skips that, being a guest itself. Whatever
 * fails on the way comes out at the one catch below, which prints its message and sets the exit
 * code to 1. The process settings come before that, as they must hold for everything the service
 * does.
 */
const usage = `npm run service -- [options]

  --folder <path>      where the service keeps everything (~/Quillfen Service)
  --port <number>      43190 unless another one was kept there
  --address <origin>   where others reach it, such as https://boards.example.com; kept until another is named, '' for none
  --new-password       while the service is stopped: makes a link with which the owner sets a new password, once and
                       within an hour
  --rest-after <min>   ends by itself after so many minutes in which nobody has used it
`;

// Replaced for the whole process, so modules that call the global fetch later go the same way. The
// environment is read whenever the way for a URL is asked for.
globalThis.fetch = wayOut(async (url) => proxyFor(url, proxiesIn(process.env))).fetch;

// Nobody else on this computer reads what the service writes.
process.umask(0o077);
keepOwnBuild();
// A failure that nobody waits for is no reason to leave everybody without the service: what counts is in transactions.
process.on('uncaughtException', (error) => console.error(error));

try {
  const { values } = parseArgs({
    options: {
      folder: { type: 'string' },
      port: { type: 'string' },
      address: { type: 'string' },
      'rest-after': { type: 'string' },
      'new-password': { type: 'boolean' },
      help: { type: 'boolean' },
    },
  });
  if (values.help) console.log(usage);
  else {
    const folder = resolve(values.folder ?? usualFolder());
    // Both jobs are functions that are called in one place, so a folder that can't be written to
    // gets the same explanation in either case.
    const work = values['new-password']
      ? async () => console.log(await linkForOwner(folder))
      : () => run(folder, values);
    await work().catch((cause) => {
      if (!refuses(folder, cause)) throw cause;
      const way = 'Run it as the user who owns that, or name another one with --folder.';
      throw new Error(`The online service can’t write to its folder ${folder}. ${way}`, { cause });
    });
  }
} catch (error) {
  console.error((error as Error).message);
  process.exitCode = 1;
}

/** It belongs to somebody else, or would lie in the home of a user who has none. */
function refuses(folder: string, error: unknown): boolean {
  // Object() lets even a thrown null or string be taken apart; code is then '' and path undefined,
  // and the answer is false.
  const { code = '', path } = Object(error) as NodeJS.ErrnoException;
  if (/^SQLITE_(CANTOPEN|READONLY)/.test(code)) return true;
  // The path may lie in the folder or above it: for /home/a/data, a failure at /home/a counts as
  // well. A full disk has nothing to do with the owner and keeps its own message.
  return !isDiskFull(error) && !!path && (path.startsWith(folder) || folder.startsWith(path));
}

async function run(folder: string, values: { port?: string; address?: string; 'rest-after'?: string }): Promise<void> {
  // An empty address passes, since it means that there is none from now on. One that isn't given
  // stays undefined, and the kept one holds.
  if (values.address && !isServiceAddress(values.address))
    throw new Error('No application goes to this address. Name one that begins with https://.');
  // Minutes become milliseconds: 5 gives 300,000. Without the option, or with 0, the service
  // doesn't rest.
  const restAfter = values['rest-after'] ? Number(values['rest-after']) * 60_000 : undefined;
  const start = () =>
    startService({
      folder,
      assets: join(import.meta.dirname, '../reskin'),
      port: values.port === undefined ? undefined : Number(values.port),
      address: values.address,
      diagnostics: process.env['QUILLFEN_SERVICE_DIAGNOSTICS'],
      restAfter,
      built: statSync(import.meta.filename).mtimeMs,
    });
  const running = await (restAfter ? start() : beforeGuest(folder, start));
  // Each handler works once. The first signal closes the service in order; the same signal again
  // ends the process at once.
  for (const signal of ['SIGTERM', 'SIGINT'] as const) process.once(signal, () => void running.stop());
  // A model may still be at work for somebody who has gone.
  void running.ended.then(() => process.exit());
  const { origin, here } = running;
  console.log(
    `The online service listens at ${here}, on this computer alone, and keeps its data in ${folder}.`,
    ...(origin === here ? [] : [`Others reach it at ${origin}.`]),
  );
}

async function linkForOwner(folder: string): Promise<string> {
  const settings = readSettings(folder);
  if (!settings) throw new Error(`No service has worked on the folder ${folder} yet.`);
  // Opening the store is also the test whether a service is running. The function is async so that
  // an error thrown by the constructor becomes a rejection, which beforeGuest can catch.
  const store = await beforeGuest(folder, async () => new Store(join(folder, 'service.sqlite'))).catch((cause) => {
    throw cause.code === 'IN_USE'
      ? new Error('The service is running. Stop it, and ask for the link again.', { cause })
      : cause;
  });
  try {
    // Only the start of the service brings the tables up to date, so nothing is written to older
    // ones here.
    if (store.isOlder(subjects)) throw new Error('Start the service once after its update, and stop it again.');
    const origin = settings.address ?? `http://127.0.0.1:${settings.port}`;
    const link = ownersLink({ store, now: Date.now, key: Buffer.from(settings.key, 'base64url'), origin });
    return `Start the service, and open this link within an hour to set a new password:\n${link}`;
  } finally {
    store.close();
  }
}

/** Whoever runs the service for a team goes before the application on the same computer, which has its own. */
async function beforeGuest<Done>(folder: string, work: () => Promise<Done>): Promise<Done> {
  return work().catch(async (error) => {
    if (error.code !== 'IN_USE' || !(await sendGuestAway(folder))) throw error;
    return work();
  });
}

/**
 * True only if the one at the kept port is a guest and knows the key of this folder. No answer
 * within three seconds, one that isn't JSON, or a service without a guest entry all give false,
 * and the caller then throws its first error.
 */
async function sendGuestAway(folder: string): Promise<boolean> {
  const settings = readSettings(folder);
  if (!settings) return false;
  const challenge = randomBytes(32).toString('base64url');
  const address = `http://127.0.0.1:${settings.port}/api/service?challenge=${challenge}`;
  const answer = await fetch(address, { signal: AbortSignal.timeout(3000) }).catch(() => undefined);
  const told = (await answer?.json().catch(() => undefined)) as Introduction | undefined;
  // The challenge is new each time, so an answer from before doesn't fit. Without the proof, the
  // process id in guest could be that of any program that happens to hold the port.
  if (!told?.guest || told.proof !== proof(settings, settings.port, challenge)) return false;
  endGuest(told.guest);
  return true;
}
