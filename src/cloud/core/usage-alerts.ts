// Tells the owner of the workspace what the online service has to say about it, each thing once on this computer.

import { join } from 'node:path';
import { metadata, writeMetadata } from '../../core/json-file.ts';
import { textsIn } from '../../model/reading.ts';
import { accountRoutes, usageRoutes } from '../routes.ts';
import type { Api } from './api.ts';
import { ask } from './ask.ts';

type Parts = { profile: string; api: Api; tell(message: string): void };

const mostKept = 100;

/** Answers the check. A failure only means that nothing is heard until the next one. */
export function usageAlerts({ profile, api, tell }: Parts): () => Promise<void> {
  const file = join(profile, 'usage-alerts-seen.json');
  let seen: Promise<Set<string>> | undefined;

  async function read(): Promise<Set<string>> {
    return new Set(textsIn(await metadata(file)).slice(-mostKept));
  }

  async function check(): Promise<void> {
    const { user } = await ask(api, accountRoutes.me, {});
    if (user.role !== 'owner') return;
    const { alerts } = await ask(api, usageRoutes.alerts, {});
    const known = await (seen ??= read());
    const fresh = alerts.filter(({ id }) => !known.has(id));
    if (!fresh[0]) return;
    tell(`${fresh[0].message} Open Your boards > Usage & costs.`);
    for (const { id } of fresh) known.add(id);
    await writeMetadata(file, [...known].slice(-mostKept));
  }

  let checking: Promise<void> | undefined;
  return () =>
    (checking ??= check()
      .catch(() => {})
      .finally(() => (checking = undefined)));
}

/** In milliseconds. */
const first = 30_000;
const every = 300_000;

export function watchUsage(parts: Parts): void {
  const check = usageAlerts(parts);
  setTimeout(check, first).unref();
  setInterval(check, every).unref();
}
