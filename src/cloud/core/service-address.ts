// Where the online service is: the one whose address is set, or the one of this computer.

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
  const set = env['QUILLFEN_SERVICE'];
  // A test profile keeps everything to itself.
  const folder = env['PELLITON_TEST_PROFILE'] ? join(profile, 'Quillfen Service') : usualFolder();
  if (!set) return ownService(join(app, 'service/main.js'), folder);
  const expected = () => readOrigin(set);
  return { expected, origin: async () => expected() };
}

/** Tokens leave this computer encrypted or not at all. */
function readOrigin(text: string): string {
  const { protocol, hostname, origin } = URL.canParse(text) ? new URL(text) : new URL('about:blank');
  if (protocol === 'https:' || (protocol === 'http:' && hostname === '127.0.0.1')) return origin;
  throw new Error('The address set in QUILLFEN_SERVICE must look like https://boards.example.com.');
}

/** The place to which `api` alone goes on an isolated profile, for tests of the application against a stand-in. */
export function testOrigin(env = process.env): string | undefined {
  const origin = env['QUILLFEN_QA_API_ORIGIN'] ?? '';
  return env['PELLITON_TEST_PROFILE'] && /^http:\/\/127\.0\.0\.1:\d+$/.test(origin) ? origin : undefined;
}
