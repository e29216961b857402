// File dialogs begin where the user was last, also after a restart: on Linux they wouldn't by themselves.

import { dirname, join } from 'node:path';
import type { Dialogs } from '../platform/host.ts';
import { metadata, writeMetadata } from './json-file.ts';
import { isThere } from './user-folders.ts';

let file: string | undefined;
/** The last file that was chosen in each dialog, by the dialog's title. */
let places: Record<string, string> = {};

export async function keepPlacesIn(profile: string): Promise<void> {
  file = join(profile, 'last-places.json');
  places = { ...(Object((await metadata(file)) ?? {}) as typeof places), ...places };
}

export async function chooseFiles(dialogs: Dialogs, ask: Parameters<Dialogs['open']>[0]): Promise<string[] | null> {
  const last = places[ask.title];
  const path = typeof last === 'string' && (await isThere(dirname(last))) ? last : undefined;
  const chosen = await dialogs.open({ ...ask, ...(path && { path }) });
  if (chosen?.[0]) {
    places[ask.title] = chosen[0];
    if (file) void writeMetadata(file, places).catch(() => {});
  }
  return chosen;
}
