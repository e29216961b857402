// Writes a board as a portable scene file. Under its name there is a whole version at any time.

import { randomUUID } from 'node:crypto';
import { accessSync, chmodSync, constants, lstatSync, realpathSync, rmSync, statSync } from 'node:fs';
import { isOn } from '../../core/drives.ts';
import { fileFailure } from '../../core/file-failure.ts';
import { type FileVersion, fileStatus, keyOf, versionOf } from '../../core/file-version.ts';
import { requireWritable, unfinishedName } from '../../core/unfinished.ts';
import { isolated } from '../../model/isolated.ts';
import { withNotes } from '../../model/lost-media.ts';
import type { Item, Scene } from '../../model/scene.ts';
import { validateScene } from '../../model/scene-validation.ts';
import { ARCHIVE_LIMITS } from '../archive.ts';
import { mediumName } from './archive-file.ts';
import {
  attempt,
  bytesOf,
  type EarlierSaves,
  growVersion,
  keepVersion,
  type Medium,
  stillThere,
  writeVersion,
} from './archive-versions.ts';
import { joinPacked, type PackedText, packText } from './packed-text.ts';

type GetAsset = (id: string) => FileVersion | undefined;

const tooLarge = () => new Error('This scene is too large to save safely. Split it into smaller boards.');

export const saveArchive = (destination: string, scene: Scene, getAsset: GetAsset): Promise<void> =>
  saveArchives([destination], scene, getAsset, { archives: [] });

/**
 * What happens around each file. `lost` hears of a medium whose bytes are nowhere any more: another program has written
 * over them before any save. The board gets what has taken their place.
 */
type Steps = {
  /** What the files say of themselves. */
  comment?: string;
  before?(destination: string): Promise<unknown>;
  lost?(medium: FileVersion, now: FileVersion): void;
  after?(): void;
  /** How many bytes of media may be copied again for it; otherwise it stays as it is, and `left` hears how many it takes. */
  mayCopy?(destination: string): number;
  left?(destination: string, bytes: number): void;
};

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
  const originals = new Map(items.map((item) => [item, getAsset(item.assetId ?? '') ?? { path: '' }]));
  const nameOf = mediaNames(earlier);
  let packed: PackedText | undefined;
  for (const destination of destinations) {
    await steps.before?.(destination);
    // Again if somebody writes over a medium meanwhile, but nobody's work waits for a film that is being rendered.
    let isWhole: boolean | undefined = false;
    for (let tries = 0; tries < 3 && isWhole === false; tries++) {
      const media = neededMedia(originals, nameOf, earlier, (medium, now) => {
        packed = undefined;
        steps.lost?.(medium, now);
      });
      packed ??= packScene(scene, drawings, (item) => {
        const original = originals.get(item);
        return original && nameOf(original);
      });
      if (steps.comment) packed.comment = steps.comment;
      const most = steps.mayCopy?.(destination) ?? Number.POSITIVE_INFINITY;
      isWhole = await write(destination, media, packed, earlier, most).catch((error) => {
        throw fileFailure(error, 'save this scene');
      });
      if (isWhole === undefined) steps.left?.(destination, bytesOf(media));
    }
    if (isWhole !== undefined) steps.after?.();
  }
}

/** Answers whether each medium is one version of its file, and no mixture; nothing if the file stays as it is. */
async function write(
  path: string,
  media: Map<string, Medium>,
  scene: PackedText,
  earlier: EarlierSaves,
  most: number,
): Promise<boolean | undefined> {
  // The file behind a link is replaced, not the link.
  const destination = lstatSync(path, { throwIfNoEntry: false })?.isSymbolicLink() ? realpathSync(path) : path;
  const mode = modeFor(destination);
  const grown = await growVersion(destination, media, scene, earlier);
  if (grown) return grown.every(({ version }) => version);
  const temporary = unfinishedName(destination);
  try {
    const saved = await writeVersion(temporary, destination, media, scene, earlier, most);
    if (!saved) return undefined;
    // Some file systems know no modes.
    attempt(() => chmodSync(temporary, mode));
    if (statSync(temporary).size > ARCHIVE_LIMITS.archive) throw tooLarge();
    keepVersion(temporary, destination, saved, earlier);
    return saved.media.every(({ version }) => version);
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

/**
 * The distinct files behind the items, checked before anything is written. `originals` then says which version of each
 * the board has.
 */
function neededMedia(
  originals: Map<Item, FileVersion>,
  nameOf: (medium: FileVersion) => string,
  earlier: EarlierSaves,
  lost: NonNullable<Steps['lost']>,
): Map<string, Medium> {
  const media = new Map<string, Medium>();
  const found = new Map<string, FileVersion>();
  let total = 0;
  for (const [item, original] of originals) {
    const known = found.get(keyOf(original));
    if (known) {
      originals.set(item, known);
      continue;
    }
    const medium = findMedium(original, item.name || 'Untitled', earlier);
    const { path, version } = medium;
    const now = { path, version };
    found.set(keyOf(original), now);
    originals.set(item, now);
    if (original.version && original.version !== version) lost(original, now);
    const key = keyOf(now);
    if (media.has(key)) continue;
    total += medium.size;
    if (medium.size > ARCHIVE_LIMITS.entry || total > ARCHIVE_LIMITS.archive) throw tooLarge();
    media.set(key, { name: nameOf(now), ...medium });
  }
  return media;
}

/**
 * The board with a note in the place of whatever can't be saved with it, and the names of these: one that is nowhere any more,
 * or that a file has no room for, must not keep the rest from being saved.
 */
export function withoutLost(
  scene: Scene,
  getAsset: GetAsset,
  earlier: EarlierSaves,
): { scene: Scene; names: readonly string[] } {
  const sizes = new Map<string, number>();
  const sizeOf = ({ name, assetId = '' }: Item): number => {
    const original = getAsset(assetId) ?? { path: '' };
    const key = keyOf(original);
    if (!sizes.has(key)) sizes.set(key, sizeFound(original, name, earlier));
    return sizes.get(key)!;
  };
  let room: number = ARCHIVE_LIMITS.archive - ARCHIVE_LIMITS.metadata;
  const taken = new Set<string>();
  const isLost = (item: Item): boolean => {
    const size = sizeOf(item);
    if (size > Math.min(room, ARCHIVE_LIMITS.entry)) return true;
    const key = keyOf(getAsset(item.assetId!)!);
    if (!taken.has(key)) room -= size;
    taken.add(key);
    return false;
  };
  const items = withNotes(scene.items, isLost);
  const names = scene.items.flatMap((item, at) => (item === items[at] ? [] : item.name));
  return { scene: { ...scene, items }, names };
}

function sizeFound(original: FileVersion, name: string, earlier: EarlierSaves): number {
  try {
    return findMedium(original, name, earlier).size;
  } catch {
    return Number.POSITIVE_INFINITY;
  }
}

/**
 * What each medium is called in the archives. It keeps its name from save to save, or the file would be written to in a
 * thousand places.
 */
function mediaNames({ archives }: EarlierSaves): (medium: FileVersion) => string {
  const last = new Map(archives.flatMap(({ media }) => media.map((medium) => [keyOf(medium), medium.name])));
  const names = new Map<string, string>();
  // Archives that began as copies of each other call different files alike.
  const taken = new Set<string>();
  return (medium) => {
    const key = keyOf(medium);
    const known = names.get(key);
    if (known) return known;
    const before = last.get(key);
    const name = before && !taken.has(before) ? before : mediumName(medium.path);
    names.set(key, name);
    taken.add(name);
    return name;
  };
}

/** What lies at the medium's path, as long as that is what came onto the board; else what earlier saves have of it. */
function findMedium(original: FileVersion, name: string, earlier: EarlierSaves): Omit<Medium, 'name'> {
  const { path, version } = original;
  const isLost = isOn(earlier.lost, path);
  const status = isLost ? undefined : fileStatus(path);
  const there = status?.isFile() && { path, version: versionOf(status), size: status.size, source: path, at: 0 };
  if (there && (!version || version === there.version)) return there;
  const medium = stillThere(original, earlier) ?? there;
  if (medium) return medium;
  throw new Error(
    isLost
      ? `The drive with “${isolated(name)}” does not answer. Check that it is connected before saving.`
      : `Missing media: ${name}. Reimport it before saving.`,
  );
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
