// Where the online service is: the one whose address is set, or the one of this computer.

import { createHash } from 'node:crypto';
import { existsSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { usualFolder } from '../../service/settings.ts';
import { ownService } from './own-service.ts';

export type ServiceAddress = {
  /** Where it answers. The service of this computer is started first if it isn't running. */
  origin(): Promise<string>;
  /** The same without waiting for it, as far as that can be known before it runs. */
  expected(): string;
};

/** `app` is the folder of the built application. */
export function serviceAddress(app: string, profile: string, env = process.env): ServiceAddress {
  const set = choose(profile, env['QUILLFEN_SERVICE']);
  // A test profile keeps everything to itself.
  const folder = env['PELLITON_TEST_PROFILE'] ? join(profile, 'Quillfen Service') : usualFolder();
  if (!set) return ownService(join(app, 'service/main.js'), folder);
  const expected = () => readOrigin(set);
  return { expected, origin: async () => expected() };
}

/**
 * The address is set once, and stays until another one is. Whoever was signed in at the last service is again as soon as
 * that one is back: no service ever sees the token of another.
 */
function choose(profile: string, wish: string | undefined): string {
  const file = join(profile, 'service-address');
  const last = existsSync(file) ? readFileSync(file, 'utf8') : '';
  if (wish === undefined || wish === last) return last;
  // The user hears of it when there is something to ask there.
  if (wish && !isOrigin(wish)) return wish;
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

/** Tokens leave this computer encrypted or not at all. */
function isOrigin(text: string): boolean {
  const { protocol, hostname } = URL.canParse(text) ? new URL(text) : new URL('about:blank');
  return protocol === 'https:' || (protocol === 'http:' && hostname === '127.0.0.1');
}

function readOrigin(text: string): string {
  if (isOrigin(text)) return new URL(text).origin;
  throw new Error('The address set in QUILLFEN_SERVICE must look like https://boards.example.com.');
}

/** The place to which `api` alone goes on an isolated profile, for tests of the application against a stand-in. */
export function testOrigin(env = process.env): string | undefined {
  const origin = env['QUILLFEN_QA_API_ORIGIN'] ?? '';
  return env['PELLITON_TEST_PROFILE'] && /^http:\/\/127\.0\.0\.1:\d+$/.test(origin) ? origin : undefined;
}
