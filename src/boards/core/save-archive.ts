// Writes a board as a portable scene file. Under its name a file only ever appears whole.

import { randomUUID } from 'node:crypto';
import { accessSync, chmodSync, constants, lstatSync, realpathSync, rmSync, statSync } from 'node:fs';
import { isOn } from '../../core/drives.ts';
import { fileFailure } from '../../core/file-failure.ts';
import { requireWritable, unfinishedName } from '../../core/unfinished.ts';
import type { AssetRecord } from '../../media/core/assets.ts';
import type { Item, Scene } from '../../model/scene.ts';
import { validateScene } from '../../model/scene-validation.ts';
import { ARCHIVE_LIMITS } from '../archive.ts';
import { mediumName } from './archive-file.ts';
import { attempt, type EarlierSaves, keepVersion, type Medium, stillThere, writeVersion } from './archive-versions.ts';
import { fileStatus, versionOf } from './file-version.ts';
import { joinPacked, type PackedText, packText } from './packed-text.ts';

type GetAsset = (id: string) => Pick<AssetRecord, 'path'> | undefined;

const tooLarge = () => new Error('This scene is too large to save safely. Split it into smaller boards.');

export const saveArchive = (destination: string, scene: Scene, getAsset: GetAsset): Promise<void> =>
  saveArchives([destination], scene, getAsset, { archives: [] });

/** What happens around each file. */
type Steps = { before?(destination: string): Promise<unknown>; after?(): void };

/**
 * Writes the same board to several files, one after the other; none after one that fails. `drawings` are its drawings if
 * the scene comes without them.
 */
export async function saveArchives(
  destinations: string[],
  scene: Scene,
  getAsset: GetAsset,
  earlier: EarlierSaves,
  steps: Steps = {},
  drawings: readonly PackedText[] = [],
): Promise<void> {
  validateScene(scene);
  const items = scene.items.filter(({ type }) => type !== 'note');
  const originals = new Map(items.map((item) => [item, getAsset(item.assetId ?? '')?.path ?? '']));
  const names = new Map<string, string>();
  for (const path of originals.values()) names.set(path, mediumName(path));
  let packed: PackedText | undefined;
  for (const destination of destinations) {
    await steps.before?.(destination);
    const media = neededMedia(originals, names, earlier);
    packed ??= packScene(scene, drawings, (item) => names.get(originals.get(item) ?? ''));
    await write(destination, media, packed, earlier).catch((error) => {
      throw fileFailure(error, 'save this scene');
    });
    steps.after?.();
  }
}

async function write(
  path: string,
  media: Map<string, Medium>,
  scene: PackedText,
  earlier: EarlierSaves,
): Promise<void> {
  // The file behind a link is replaced, not the link.
  const destination = lstatSync(path, { throwIfNoEntry: false })?.isSymbolicLink() ? realpathSync(path) : path;
  const temporary = unfinishedName(destination);
  const mode = modeFor(destination);
  try {
    const saved = await writeVersion(temporary, destination, media, scene, earlier);
    // Some file systems know no modes.
    attempt(() => chmodSync(temporary, mode));
    if (statSync(temporary).size > ARCHIVE_LIMITS.archive) throw tooLarge();
    keepVersion(temporary, destination, saved, earlier);
  } finally {
    rmSync(temporary, { force: true });
  }
}

/** The file's own mode. Fails if it is write-protected. */
function modeFor(path: string): number {
  const mode = fileStatus(path)?.mode;
  if (mode === undefined) return 0o666 & ~process.umask();
  requireWritable(mode);
  accessSync(path, constants.W_OK);
  return mode;
}

/** The distinct files behind the items, checked before anything is written. */
function neededMedia(
  originals: Map<Item, string>,
  names: Map<string, string>,
  earlier: EarlierSaves,
): Map<string, Medium> {
  const media = new Map<string, Medium>();
  let total = 0;
  for (const [item, path] of originals) {
    if (media.has(path)) continue;
    const isLost = isOn(earlier.lost, path);
    const status = isLost ? undefined : fileStatus(path);
    const medium = status?.isFile()
      ? { size: status.size, version: versionOf(status), source: path, at: 0 }
      : stillThere(path, earlier);
    const name = item.name || 'Untitled';
    if (!medium && isLost)
      throw new Error(`The drive with “${name}” does not answer. Check that it is connected before saving.`);
    if (!medium) throw new Error(`Missing media: ${name}. Reimport it before saving.`);
    total += medium.size;
    if (medium.size > ARCHIVE_LIMITS.entry || total > ARCHIVE_LIMITS.archive) throw tooLarge();
    media.set(path, { name: names.get(path) ?? '', ...medium });
  }
  return media;
}

/** The scene as it is stored: its items name their media within the archive. */
function packScene(
  scene: Scene,
  drawings: readonly PackedText[],
  mediaName: (item: Item) => string | undefined,
): PackedText {
  const items = scene.items.map((item) => ({ ...item, assetId: undefined, media: mediaName(item) }));
  const most = drawings.reduce((left, { size }) => left - size - 1, ARCHIVE_LIMITS.metadata);
  const text = sceneText({ ...scene, items }, drawings.length > 0);
  if (lengthOf(text) <= most) return join(text, drawings);
  // The page makes the videos' thumbnails again. Without them almost every board fits.
  const bare = items.map((item) => ({ ...item, thumbnail: undefined, thumbnailVersion: undefined }));
  const shorter = sceneText({ ...scene, items: bare }, drawings.length > 0);
  if (lengthOf(shorter) > most) throw tooLarge();
  return join(shorter, drawings);
}

const lengthOf = (parts: readonly Buffer[]): number => parts.reduce((sum, { length }) => sum + length, 0);

const mark = randomUUID();

/** In two parts if the drawings are still to come between them. */
const sceneText = (scene: object, isOpen: boolean): Buffer[] =>
  JSON.stringify(isOpen ? { ...scene, annotations: [mark] } : scene)
    .split(`"${mark}"`)
    .map((part) => Buffer.from(part));

function join(text: readonly Buffer[], drawings: readonly PackedText[]): PackedText {
  const comma = packText(Buffer.from(','));
  const between = drawings.flatMap((part, at) => (at ? [comma, part] : [part]));
  const [first, last] = text;
  return last ? joinPacked([packText(first!), ...between, packText(last, true)]) : packText(first!, true);
}
