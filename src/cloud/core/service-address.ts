// Where the online service is: the one whose address is set, or the one of this computer.

import { createHash } from 'node:crypto';
import { existsSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { usualFolder } from '../../service/settings.ts';
import { isServiceAddress } from '../team-link.ts';
import { ownService } from './own-service.ts';

export type ServiceAddress = {
  /** Where it answers. The service of this computer is started first if it isn't running. */
  origin(): Promise<string>;
  /** The same without waiting for it, as far as that can be known before it runs. */
  expected(): string;
};

export type ChosenAddress = ServiceAddress & {
  /** The address that is set; empty while it is the service of this computer. */
  readonly team: string;
  /** The team's that was left last for the service of this computer. */
  readonly lastTeam: string;
  /** Everything goes there from now on; to the service of this computer when it is empty. */
  choose(team: string): void;
};

/** `app` is the folder of the built application. */
export function serviceAddress(app: string, profile: string, env = process.env): ChosenAddress {
  let team = choose(profile, env['QUILLFEN_SERVICE']);
  // A test profile keeps everything to itself.
  const folder = env['PELLITON_TEST_PROFILE'] ? join(profile, 'Quillfen Service') : usualFolder();
  const own = ownService(join(app, 'service/main.js'), folder);
  const expected = () => (team ? readOrigin(team) : own.expected());
  return {
    expected,
    origin: async () => (team ? expected() : own.origin()),
    get team() {
      return team;
    },
    get lastTeam() {
      return read(join(profile, lastTeamFile));
    },
    choose(next) {
      if (team && !next) writeFileSync(join(profile, lastTeamFile), team);
      team = choose(profile, next);
    },
  };
}

const lastTeamFile = 'last-service-address';
const read = (file: string): string => (existsSync(file) ? readFileSync(file, 'utf8') : '');

/**
 * The address is set once, and stays until another one is. Whoever was signed in at the last service is again as soon as
 * that one is back: no service ever sees the token of another.
 */
function choose(profile: string, wish: string | undefined): string {
  const file = join(profile, 'service-address');
  const last = read(file);
  if (wish === undefined || wish === last) return last;
  // The user hears of it when there is something to ask there.
  if (wish && !isServiceAddress(wish)) return wish;
  const mark = (address: string): string => createHash('sha256').update(address).digest('hex').slice(0, 12);
  const move = (from: string, to: string): void => {
    if (existsSync(join(profile, from))) renameSync(join(profile, from), join(profile, to));
  };
  for (const name of ['cloud-account', 'accounts']) {
    move(`${name}.enc`, `${name}-${mark(last)}.enc`);
    move(`${name}-${mark(wish)}.enc`, `${name}.enc`);
  }
  writeFileSync(file, wish);
  return wish;
}

function readOrigin(text: string): string {
  if (isServiceAddress(text)) return new URL(text).origin;
  throw new Error('The address set in QUILLFEN_SERVICE must look like https://boards.example.com.');
}

/** The place to which `api` alone goes on an isolated profile, for tests of the application against a stand-in. */
export function testOrigin(): string | undefined {
  const { env } = process;
  const origin = env['QUILLFEN_QA_API_ORIGIN'] ?? '';
  return env['PELLITON_TEST_PROFILE'] && /^http:\/\/127\.0\.0\.1:\d+$/.test(origin) ? origin : undefined;
}
