// The media of each board that is opened are unpacked anew, and may be gigabytes. What was copied from one may still be
// pasted into the next, so they stay a while; but an application that is open for weeks must not fill the disk.

import { join, relative, sep } from 'node:path';
import { type AssetRecord, assetRecords, forgetAsset } from '../../media/core/assets.ts';
import { inBackground } from './in-background.ts';
import { isUnpacked } from './leftovers.ts';

/** Of so many boards, the open one included. */
const kept = 3;

/** What was known when each of the last boards had been opened, the newest last. */
const openings: ReadonlySet<AssetRecord>[] = [];

/** Another board has been opened: clears what was unpacked for one before the last. */
export async function clearEarlierMedia(profile: string, cacheDir: string): Promise<void> {
  openings.push(new Set(assetRecords()));
  if (openings.length <= kept) return;
  const old = openings.shift()!;
  const placeOf = ({ path }: AssetRecord): string => relative(cacheDir, path).split(sep)[0]!;
  const needed = new Set([...assetRecords()].flatMap((record) => (old.has(record) ? [] : placeOf(record))));
  const places = new Set([...old].map(placeOf).filter((place) => isUnpacked(place) && !needed.has(place)));
  if (!places.size) return;
  const gone = new Set(await inBackground([join(cacheDir, 'any')], 'clearUnpacked', profile, [...places]));
  for (const record of old) if (gone.has(placeOf(record))) forgetAsset(record);
}
