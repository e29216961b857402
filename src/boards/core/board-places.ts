// Where the boards of recovery copies have files of their own. A copy tells whose it is by the time that the board was open
// (see revisions.ts), and only the file that lies there now can say whether it has the same.

import { stat } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { metadata, writeMetadata } from '../../core/json-file.ts';
import { knownFile } from './known-file.ts';
import { lacks, openedAs, type Revisions } from './revisions.ts';

export type Place = {
  name?: string | undefined;
  path?: string | undefined;
  /** A team has the board now, with all that was on it. */
  isOnline?: boolean;
  /** The recovery copy with what the file lacked when the application ended. Whoever opens the file is offered it, once. */
  newer?: string;
  isDeclined?: boolean;
};

const list = (profile: string): string => join(profile, 'board-places.json');
/** In milliseconds. */
const patience = 1500;
/** More openings than anybody has copies of. */
const most = 500;

const read = async (profile: string): Promise<Record<string, Place>> => Object((await metadata(list(profile))) ?? {});

/** Only in the queue of writes. Without it there may be a copy too many, or one without its name. */
export async function notePlace(profile: string, opening: string, place: Place): Promise<void> {
  const { [opening]: _, ...others } = await read(profile);
  const all = [...Object.entries(others), [opening, place] as const];
  await writeMetadata(list(profile), Object.fromEntries(all.slice(-most))).catch(() => {});
}

/** The opening that an archive was last saved in, and what is known of its board. */
export async function placeOf(profile: string, has: Revisions): Promise<[opening: string, place: Place] | undefined> {
  const opening = openedAs(has);
  const place = opening && (await read(profile))[opening];
  return place ? [opening, place] : undefined;
}

/** Does the board's own place have all of this at the moment? */
export async function isHeld({ path, isOnline }: Place, has: Revisions): Promise<boolean> {
  if (isOnline || !path) return !!isOnline;
  // Nobody waits for a drive that doesn't answer: then there is a copy too many.
  const isThere = await Promise.race([stat(path).catch(() => undefined), wait(patience, undefined, { ref: false })]);
  return !!isThere && lacks(knownFile(path)?.has, has) !== 'work';
}

/** The recovery copy that has all of this file, and more. */
export async function newerCopy(profile: string, path: string, folder: string): Promise<string | undefined> {
  const has = knownFile(path)?.has;
  const known = Object.values(await read(profile)).filter(
    (place) => place.path === path && place.newer && !place.isDeclined,
  );
  return known
    .map(({ newer }) => newer!)
    .findLast((id) => {
      const copy = knownFile(join(folder, id))?.has;
      return copy && !lacks(copy, has ?? {}) && lacks(has, copy) === 'work';
    });
}

/** Whoever wants the file as it is, isn't asked again. */
export async function declineNewer(profile: string, path: string): Promise<void> {
  for (const [opening, place] of Object.entries(await read(profile)))
    if (place.path === path && place.newer) await notePlace(profile, opening, { ...place, isDeclined: true });
}
