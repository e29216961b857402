// Users delete the files that lie on their boards, and export over them. A board keeps what was dropped: whoever needs a
// medium's bytes asks here first, and has them looked for when another file lies in their place.

import { stat } from 'node:fs/promises';
import { onDrivesOf } from '../../core/drives.ts';
import { keyOf, versionOf } from '../../core/file-version.ts';
import { type AssetRecord, findAsset } from './assets.ts';

type Search = (asset: AssetRecord) => Promise<unknown>;

let search: Search = async () => {};
/** Whoever keeps boards knows where else their media are, and gives a medium that it finds its new file. */
export const searchWith = (way: Search): void => void (search = way);

const searches = new Map<string, Promise<unknown>>();

/** The medium with a file that holds what came onto the board, if that is to be had. */
export async function intactAsset(id: unknown): Promise<AssetRecord | undefined> {
  const asset = findAsset(id);
  if (!asset || (await isIntact(asset))) return asset;
  const key = `${id} ${keyOf(asset)}`;
  const found = searches.get(key) ?? search(asset).finally(() => searches.delete(key));
  searches.set(key, found);
  await found;
  return findAsset(id);
}

/** Is its file still what came in? */
export const isIntact = ({ path, version }: AssetRecord): Promise<boolean> =>
  onDrivesOf([path], () => stat(path)).then(
    (status) => !version || versionOf(status) === version,
    () => false,
  );
