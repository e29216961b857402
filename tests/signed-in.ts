// A profile on which a member of a test service is signed in, as the application itself would leave it.

import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { createCloudFetch } from '../src/cloud/core/cloud-fetch.ts';
import { serviceAddress } from '../src/cloud/core/service-address.ts';
import { accountSession } from '../src/cloud/core/session.ts';
import { fileStore, userSecrets } from '../src/platform/secrets.ts';
import type { TestMember } from './service.ts';

/** Answers what the application needs in its environment. */
export async function signIn(
  profile: string,
  { id, token, origin, person }: TestMember,
): Promise<Record<string, string>> {
  mkdirSync(profile, { recursive: true });
  const env = { QUILLFEN_SERVICE: origin };
  const session = accountSession({
    profile,
    secrets: userSecrets(fileStore(join(profile, 'key'))),
    cloudFetch: createCloudFetch(fetch),
    address: serviceAddress('', profile, env),
  });
  await session.keep(token);
  await session.confirm({ id, ...person }, token);
  return env;
}
