// Images that records and sections of a team's tables hold. They are kept by the online service, never on the board: this
// page only has small pictures of those that it shows, for a while.

import pLimit from 'p-limit';
import { Recent } from '../../../model/recent.ts';
import type { AskTeam, ImagePlace } from '../../changes/requests.ts';
import { place, state } from '../state/tables.ts';

/** Most entries, most characters of their addresses, and how long one counts as new, in milliseconds. */
const limits = { entries: 32, size: 8 * 1024 * 1024, age: 30_000 };

type Picture = { readonly url: string; readonly time: number };
const pictures = new Recent<Picture>(limits, ({ url }) => url.length);
let scope = '';

const inLane = pLimit(2);

/** A small picture as it was last read; nothing if it has to be read. */
export const knownImage = (of: ImagePlace, photoId: string): string | undefined =>
  pictures.get(keyOf(of, photoId))?.url;

export const isFresh = (of: ImagePlace, photoId: string): boolean =>
  Date.now() - (pictures.get(keyOf(of, photoId))?.time ?? 0) < limits.age;

function keyOf({ tableId, recordId, sectionId }: ImagePlace, photoId: string): string {
  const now = `${place?.key}:${state?.me}`;
  if (scope !== now) {
    pictures.clear();
    scope = now;
  }
  return `${now}:${tableId}:${sectionId ?? recordId}:${photoId}`;
}

/** Reads a small picture, when it is its turn; `isWanted` says whether it still is then. */
export async function readImage(of: ImagePlace, photoId: string, isWanted = () => true): Promise<string | undefined> {
  const key = keyOf(of, photoId);
  const known = pictures.get(key);
  if (known && isFresh(of, photoId)) return known.url;
  return inLane(async () => {
    if (!isWanted()) return undefined;
    const { url } = await ask('tables-photo-read', { ...of, photoId });
    if (keyOf(of, photoId) === key) pictures.set(key, { url, time: Date.now() });
    return url;
  });
}

export const readFullImage = async (of: ImagePlace, photoId: string): Promise<string> =>
  (await ask('tables-photo-read', { ...of, photoId, full: true })).url;

export const forgetImage = (of: ImagePlace, photoId: string): void => void pictures.delete(keyOf(of, photoId));

/** Boards that aren't online refuse, and say why. */
export const ask: AskTeam = (action, ...data) => (place!.askTeam ?? (place!.ask as AskTeam))(action, ...data);
