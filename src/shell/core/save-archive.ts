// Writes a board as a portable scene file. Under its name a file only ever appears whole.

import { randomUUID } from 'node:crypto';
import { rm, stat } from 'node:fs/promises';
import { extname } from 'node:path';
import type { Item, Scene } from '../../model/scene.ts';
import { validateScene } from '../../model/scene-validation.ts';
import { ARCHIVE_LIMITS } from '../archive.ts';
import { finishArchive, type PackedScene, packScene } from './archive-file.ts';
import {
  beginVersion,
  type EarlierSaves,
  forgetChanged,
  keepVersion,
  type Medium,
  stillSaved,
} from './archive-versions.ts';
import type { AssetRecord } from './assets.ts';
import { fileFailure } from './file-failure.ts';
import { versionOf } from './file-version.ts';

type GetAsset = (id: string) => Pick<AssetRecord, 'path'> | undefined;

const tooLarge = () => new Error('This scene is too large to save safely. Split it into smaller boards.');

export const saveArchive = (destination: string, scene: Scene, getAsset: GetAsset): Promise<void> =>
  saveArchives([destination], scene, getAsset, { archives: [] });

/** Writes the same board to several files, one after the other; none after one that fails. */
export async function saveArchives(
  destinations: string[],
  scene: Scene,
  getAsset: GetAsset,
  earlier: EarlierSaves,
): Promise<void> {
  // Comes before the loop, so a scene that fails here leaves every destination untouched.
  validateScene(scene);
  const items = scene.items.filter(({ type }) => type !== 'note');
  // The keys are the item objects themselves, so a later lookup must use the same objects and not
  // copies of them.
  const originals = new Map(items.map((item) => [item, getAsset(item.assetId ?? '')?.path ?? '']));
  const names = new Map<string, string>();
  // Items that share a file share one name: two that show /a/Cat.PNG both get the same
  // media/<uuid>.png. A repeated path replaces its first name, which is harmless because the names
  // are read only after this loop.
  for (const path of originals.values()) names.set(path, `media/${randomUUID()}${extname(path).toLowerCase()}`);
  let packed: PackedScene | undefined;
  for (const destination of destinations) {
    await forgetChanged(earlier);
    // Looked up again for each destination, because a file can change or vanish while the previous
    // archive is written.
    const media = await neededMedia(originals, names, earlier);
    // Packed once and used for all destinations, which works because the names no longer change.
    packed ??= await packScene(sceneText(scene, (item) => names.get(originals.get(item) ?? '')));
    await write(destination, media, packed, earlier);
  }
}

async function write(
  destination: string,
  media: Map<string, Medium>,
  scene: PackedScene,
  earlier: EarlierSaves,
): Promise<void> {
  // Lies in the folder of its destination, with a random part so that two saves don't write to the
  // same temporary file.
  const temporary = `${destination}.${randomUUID()}.tmp`;
  try {
    const version = await beginVersion(temporary, destination, media, earlier);
    try {
      await finishArchive(version.file, version.media, scene);
      // Measured on the finished file, since the sum in neededMedia counts the media but not the
      // scene. A throw here skips keepVersion.
      if ((await version.file.stat()).size > ARCHIVE_LIMITS.archive) throw tooLarge();
    } finally {
      // Closed on failure too, and before keepVersion takes over the temporary path.
      await version.file.close();
    }
    await keepVersion(temporary, destination, version.media, earlier);
  } catch (error) {
    throw fileFailure(error, 'save this scene');
  } finally {
    // Runs after success as well; force keeps an absent file from raising an error.
    await rm(temporary, { force: true });
  }
}

/** The distinct files behind the items, checked before anything is written. */
async function neededMedia(
  originals: Map<Item, string>,
  names: Map<string, string>,
  earlier: EarlierSaves,
): Promise<Map<string, Medium>> {
  const files = new Map(
    await Promise.all(
      [...names].map(async ([path, name]): Promise<[string, Medium | undefined]> => {
        // A failed stat becomes undefined instead of rejecting the whole Promise.all, so that an
        // earlier save can still supply the file.
        const status = await stat(path).catch(() => undefined);
        if (status?.isFile())
          return [path, { name, size: status.size, version: versionOf(status), source: path, at: 0 }];
        const saved = stillSaved(path, earlier);
        return [path, saved && { name, ...saved }];
      }),
    ),
  );
  const media = new Map<string, Medium>();
  let total = 0;
  // Goes through the items and not the files, so that the error can name the item that lacks its
  // media.
  for (const [item, path] of originals) {
    const medium = files.get(path);
    if (!medium) throw new Error(`Missing media: ${item.name || 'Untitled'}. Reimport it before saving.`);
    // A shared file counts once: two items on one file of 30 MB add 30 to the total, not 60.
    if (media.has(path)) continue;
    total += medium.size;
    if (medium.size > ARCHIVE_LIMITS.entry || total > ARCHIVE_LIMITS.archive) throw tooLarge();
    media.set(path, medium);
  }
  return media;
}

/** The scene as it is stored: its items name their media within the archive. */
function sceneText(scene: Scene, mediaName: (item: Item) => string | undefined): Buffer {
  // JSON.stringify drops keys that are undefined, so no assetId reaches the archive.
  const items = scene.items.map((item) => ({ ...item, assetId: undefined, media: mediaName(item) }));
  const text = Buffer.from(JSON.stringify({ ...scene, items }));
  // A Buffer's length is in bytes, not characters: "é" counts as 2.
  if (text.length <= ARCHIVE_LIMITS.metadata) return text;
  // The page makes the videos' thumbnails again. Without them almost every board fits.
  const bare = items.map((item) => ({ ...item, thumbnail: undefined, thumbnailVersion: undefined }));
  const shorter = Buffer.from(JSON.stringify({ ...scene, items: bare }));
  if (shorter.length > ARCHIVE_LIMITS.metadata) throw tooLarge();
  return shorter;
}
