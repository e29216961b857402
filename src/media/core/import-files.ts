// Files of the user's that come onto a board. They are registered where they lie, not copied.

import { stat } from 'node:fs/promises';
import { basename, isAbsolute } from 'node:path';
import pLimit from 'p-limit';
import { isNotAnswering, onDrivesOf } from '../../core/drives.ts';
import { fileFailure } from '../../core/file-failure.ts';
import { chooseFiles } from '../../core/last-places.ts';
import { isolated } from '../../model/isolated.ts';
import type { Asset } from '../../model/scene.ts';
import type { Dialogs } from '../../platform/host.ts';
import type { ImportResult } from '../incoming.ts';
import { mediaExtensions } from '../media-types.ts';
import { type AssetRecord, adoptAsset, assetRecords, findAsset, registerAsset } from './assets.ts';
import { holdFile } from './held-files.ts';
import { intactAsset } from './intact.ts';
import { pictureSize } from './picture-size.ts';

/** Files read at a time. */
const lanes = 4;

/** Registers the files that a page names, or those that the user chooses. Answers null when that is cancelled. */
export async function importFiles(dialogs: Dialogs, paths?: unknown): Promise<ImportResult | null> {
  const filters = [{ name: 'References', extensions: mediaExtensions }];
  const chosen = paths ?? (await chooseFiles(dialogs, { title: 'Import references', several: true, filters }));
  return Array.isArray(chosen) ? registerFiles(chosen, 'Not a local file.') : null;
}

/** `refusal` is said of what is no file: a folder, or a path that leads nowhere. */
export async function registerFiles(paths: unknown[], refusal: string): Promise<ImportResult> {
  const result: ImportResult = { assets: [], errors: [] };
  const inLane = pLimit(lanes);
  const register = async (path: string): Promise<Asset> => {
    if (!(await isLocalFile(path))) throw new Error(refusal);
    const asset = await registerAsset(path);
    const record = findAsset(asset.id)!;
    await holdFile(record);
    await mendMissing(record);
    const size = asset.type === 'image' && (await pictureSize(path));
    return size ? { ...asset, size } : asset;
  };
  const registered = await Promise.allSettled(
    paths.map((path) => inLane(() => onDrivesOf([String(path)], () => register(String(path))))),
  );
  let isHeldUp = false;
  for (const [at, one] of registered.entries()) {
    const name = basename(String(paths[at]));
    if (one.status === 'fulfilled') result.assets.push(one.value);
    else if (!isNotAnswering(one.reason))
      result.errors.push(`${name}: ${fileFailure(one.reason, 'read this file').message}`);
    // Once for hundreds of files.
    else if (!isHeldUp) {
      isHeldUp = true;
      result.errors.push(`The drive with “${isolated(name)}” does not answer. Check that it is connected.`);
    }
  }
  return result;
}

/** The paths of all files that have come in, by name and size. */
const known = new Map<string, Set<string>>();

/** A medium whose file has gone gets this one, if that is the same again or nothing better is left. */
async function mendMissing({ path, version }: AssetRecord): Promise<void> {
  const key = `${(await stat(path)).size} ${basename(path)}`;
  const others = known.get(key) ?? new Set();
  known.set(key, others.add(path));
  for (const other of others) {
    if (other === path || (await onDrivesOf([other], () => isLocalFile(other)).catch(() => true))) continue;
    for (const asset of [...assetRecords()].filter((each) => each.path === other))
      if (asset.version === version || (await intactAsset(asset.id))?.path === other)
        adoptAsset({ ...asset, path, version });
  }
}

export async function isLocalFile(path: unknown): Promise<boolean> {
  if (typeof path !== 'string' || !isAbsolute(path)) return false;
  return stat(path).then(
    (status) => status.isFile(),
    () => false,
  );
}
