// Writes a board as a portable scene file. Under its name a file only ever appears whole.

import { randomUUID } from 'node:crypto';
import { rm, stat } from 'node:fs/promises';
import type { Item, Scene } from '../../model/scene.ts';
import { validateScene } from '../../model/scene-validation.ts';
import { ARCHIVE_LIMITS } from '../archive.ts';
import { finishArchive } from './archive-file.ts';
import {
  beginVersion,
  type EarlierSaves,
  forgetChanged,
  keepVersion,
  type Medium,
  type SavedMedium,
  stillSaved,
  versionOf,
} from './archive-versions.ts';
import type { AssetRecord } from './assets.ts';
import { fileFailure } from './file-failure.ts';

const tooLarge = () => new Error('This scene is too large to save safely. Split it into smaller boards.');

export async function saveArchive(
  destination: string,
  scene: Scene,
  getAsset: (id: string) => Pick<AssetRecord, 'path'> | undefined,
  earlier: EarlierSaves = { archives: [] },
): Promise<void> {
  validateScene(scene);
  await forgetChanged(earlier);
  const originals = new Map<Item, string>();
  for (const item of scene.items)
    if (item.type !== 'note') originals.set(item, getAsset(item.assetId ?? '')?.path ?? '');
  const media = await neededMedia(originals, earlier);
  const temporary = `${destination}.${randomUUID()}.tmp`;
  try {
    const version = await beginVersion(temporary, destination, media, earlier);
    try {
      await finishArchive(version.file, version.media, sceneText(scene, originals, version.media));
      if ((await version.file.stat()).size > ARCHIVE_LIMITS.archive) throw tooLarge();
    } finally {
      await version.file.close();
    }
    await keepVersion(temporary, destination, version.media, earlier);
  } catch (error) {
    throw fileFailure(error, 'save this scene');
  } finally {
    await rm(temporary, { force: true });
  }
}

/** The distinct files behind the items, checked before anything is written. */
async function neededMedia(originals: Map<Item, string>, earlier: EarlierSaves): Promise<Map<string, Medium>> {
  const found = await Promise.all(
    [...new Set(originals.values())].map(async (path): Promise<[string, Medium | undefined]> => {
      const status = await stat(path).catch(() => undefined);
      if (!status?.isFile()) return [path, stillSaved(path, earlier)];
      return [path, { size: status.size, version: versionOf(status), source: path, at: 0 }];
    }),
  );
  const files = new Map(found);
  const media = new Map<string, Medium>();
  let total = 0;
  for (const [item, path] of originals) {
    const medium = files.get(path);
    if (!medium) throw new Error(`Missing media: ${item.name || 'Untitled'}. Reimport it before saving.`);
    if (media.has(path)) continue;
    total += medium.size;
    if (medium.size > ARCHIVE_LIMITS.entry || total > ARCHIVE_LIMITS.archive) throw tooLarge();
    media.set(path, medium);
  }
  return media;
}

function sceneText(scene: Scene, originals: Map<Item, string>, media: SavedMedium[]): Buffer {
  const names = new Map(media.map((medium) => [medium.original, medium.name]));
  const items = scene.items.map((item) => ({
    ...item,
    assetId: undefined,
    media: names.get(originals.get(item) ?? ''),
  }));
  const text = Buffer.from(JSON.stringify({ ...scene, items }));
  if (text.length <= ARCHIVE_LIMITS.metadata) return text;
  // The page makes the videos' thumbnails again. Without them almost every board fits.
  const bare = items.map((item) => ({ ...item, thumbnail: undefined, thumbnailVersion: undefined }));
  const shorter = Buffer.from(JSON.stringify({ ...scene, items: bare }));
  if (shorter.length > ARCHIVE_LIMITS.metadata) throw tooLarge();
  return shorter;
}
