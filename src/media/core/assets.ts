// The registry of media files: pages know a file by an id and never see where it lies. Records stay as long as the
// account does, also after another board is opened; only what was unpacked for a board goes with its files.

import { randomUUID } from 'node:crypto';
import { stat } from 'node:fs/promises';
import { basename, extname } from 'node:path';
import { type FileVersion, versionOf } from '../../core/file-version.ts';
import type { Asset } from '../../model/scene.ts';
import { assetType } from '../media-types.ts';
import { pngHasAlpha } from './assets-alpha.ts';
import { largeSize } from './picture-size.ts';

/** With its file as that was when it came in: what has been written over it since is another medium. */
export type AssetRecord = Pick<Asset, 'id' | 'name' | 'type' | 'large'> & FileVersion & { hasAlpha?: true };

const records = new Map<string, AssetRecord>();
const descriptors = new Map<string, Asset>();

export const findAsset = (id: unknown): AssetRecord | undefined => records.get(id as string);
export const assetRecords = (): IterableIterator<AssetRecord> => records.values();

/** What pages are told of every registered file. */
export const publicAssets = (): Asset[] => [...descriptors.values()];

export const publicAsset = (id: string): Asset | undefined => descriptors.get(id);

/** Registers a local file, under an id of the caller's or a new one. `start` is how it begins, if that is known. */
export async function registerAsset(
  path: string,
  name?: string,
  id: string = randomUUID(),
  start?: Buffer,
): Promise<Asset> {
  const type = assetType(extname(path));
  if (!type) throw new Error(`Unsupported file: ${basename(path)}`);
  const status = await stat(path).catch(() => undefined);
  const record: AssetRecord = { id, path, version: status && versionOf(status), name: name || basename(path), type };
  if (extname(path).toLowerCase() === '.png' && (await pngHasAlpha(path))) record.hasAlpha = true;
  const large = type === 'image' && (await largeSize(path, start));
  if (large) record.large = large;
  return adoptAsset(record);
}

/** Takes over a record that another thread has made. */
export function adoptAsset(record: AssetRecord): Asset {
  const { path: _, version: __, ...known } = record;
  const asset: Asset = { ...known, url: `pelmedia://asset/${record.id}` };
  records.set(record.id, record);
  descriptors.set(record.id, asset);
  return asset;
}

/** Its file has been removed. A record that has taken its place stays. */
export function forgetAsset(record: AssetRecord): void {
  if (records.get(record.id) !== record) return;
  records.delete(record.id);
  descriptors.delete(record.id);
}

/** Another account knows none of them. */
export function forgetAssets(): void {
  records.clear();
  descriptors.clear();
}
