// Reads a portable scene file that may come from anybody. Everything that can be checked without unpacking is
// checked before the first medium is written, and an archive that is refused leaves nothing behind.

import { randomUUID } from 'node:crypto';
import { fstatSync, mkdirSync, rmSync, statfsSync } from 'node:fs';
import { basename, join } from 'node:path';
import { fileFailure } from '../../core/file-failure.ts';
import { repairDrawingScene } from '../../model/drawing-repair.ts';
import { readValues } from '../../model/reading-values.ts';
import type { Asset, Scene } from '../../model/scene.ts';
import { validateScene } from '../../model/scene-validation.ts';
import { ARCHIVE_LIMITS, type ArchiveLimits, isMediaName } from '../archive.ts';
import { type ArchiveEntry, listEntries, readEntry, readText } from './archive-entries.ts';
import { openedArchive, type SavedArchive, withFile } from './archive-versions.ts';
import { readBoard, writeBoard } from './board-text.ts';
import { writeBytes } from './copy-bytes.ts';
import { type KnownFile, knownFile } from './known-file.ts';
import { readWithoutPoints } from './points-text.ts';

/** An item as the archive has it: its medium is named, not registered. */
type StoredItem = Scene['items'][number] & { media?: unknown };

const spareRoom = 64 * 1024 * 1024;
const tooLarge = () => new Error('This scene is too large to open safely.');
const invalid = (cause?: unknown) => new Error('Invalid or oversized scene archive.', { cause });

type Register = (path: string, name: string, start?: Buffer) => Promise<Asset>;

/** Unpacks the media into a new folder within `cacheDir`, registers them and answers the board. */
export const openArchive = async (
  source: string,
  cacheDir: string,
  registerAsset: Register,
  limits: ArchiveLimits = ARCHIVE_LIMITS,
): Promise<Scene> => readBoard(writeBoard((await openToSave(source, cacheDir, registerAsset, limits)).scene)) as Scene;

/** The same for `writeBoard`, which alone knows the points of long strokes, with what the next save can build on. */
export async function openToSave(
  source: string,
  cacheDir: string,
  registerAsset: Register,
  limits: ArchiveLimits = ARCHIVE_LIMITS,
): Promise<{ scene: Scene; archive: SavedArchive | undefined; file: KnownFile | undefined }> {
  // Whatever takes its place while it is read is another's.
  const known = knownFile(source);
  try {
    return await withFile(source, async (file) => {
      const entries = await checkedEntries(file, limits);
      const scene = readScene(file, entries, limits);
      const unpacked = await unpackMedia(file, scene, entries, join(cacheDir, randomUUID()), registerAsset, limits);
      return { scene, archive: known && openedArchive(source, known, file, entries, unpacked), file: known };
    });
  } catch (error) {
    throw fileFailure(error, 'open this scene');
  }
}

async function checkedEntries(file: number, limits: ArchiveLimits): Promise<ArchiveEntry[]> {
  const { size } = fstatSync(file);
  if (size > limits.archive) throw tooLarge();
  const entries = await listEntries(file, limits.entries).catch((error) => Promise.reject(invalid(error)));
  if (!entries || new Set(entries.map(({ name }) => name.toLowerCase())).size < entries.length) throw invalid();
  let total = 0;
  for (const entry of entries) {
    total += entry.size;
    if (entry.size > Math.max(limits.entry, limits.metadata) || total > limits.total) throw tooLarge();
  }
  return entries;
}

function readScene(file: number, entries: ArchiveEntry[], limits: ArchiveLimits): Scene {
  const entry = entries.find(({ name }) => name === 'scene.json');
  if (!entry || entry.size > limits.metadata) throw new Error('Scene information is missing or too large.');
  const text = readText(file, entry, limits.metadata);
  let stored: unknown;
  try {
    stored = readWithoutPoints(text);
  } catch (cause) {
    throw new Error('Scene information is damaged.', { cause });
  }
  return readValues(validateScene(repairDrawingScene(stored)));
}

/** Answers where each medium lies now, by its name in the archive. */
async function unpackMedia(
  file: number,
  scene: Scene,
  entries: ArchiveEntry[],
  folder: string,
  registerAsset: Register,
  limits: ArchiveLimits,
): Promise<Map<string, string>> {
  const items = (scene.items as StoredItem[]).filter(({ type }) => type !== 'note');
  const media = namedMedia(items, entries, limits);
  const paths = new Map([...media.keys()].map((name) => [name, join(folder, basename(name))]));
  if (!media.size) return paths;
  mkdirSync(folder, { recursive: true });
  try {
    const { bavail, bsize } = statfsSync(folder);
    if (bavail * bsize < entries.reduce((sum, { size }) => sum + size, spareRoom))
      throw new Error('There is not enough free space to open this scene.');
    const assets = new Map<unknown, string>();
    const starts = new Map<string, Buffer>();
    for (const [name, path] of paths) starts.set(name, await unpack(file, media.get(name)!.entry, path, limits));
    // Each waits for the disk a few times, so some go side by side.
    const left = paths.entries();
    const register = async () => {
      for (const [name, path] of left)
        assets.set(name, (await registerAsset(path, media.get(name)!.title, starts.get(name))).id);
    };
    await Promise.all([register(), register(), register(), register()]);
    for (const item of items) {
      item.assetId = assets.get(item.media)!;
      delete item.media;
    }
    return paths;
  } catch (error) {
    rmSync(folder, { recursive: true, force: true });
    throw error;
  }
}

/** The entries that items name, each with the name of the first such item. */
function namedMedia(items: StoredItem[], entries: ArchiveEntry[], limits: ArchiveLimits) {
  const byName = new Map(entries.map((entry) => [entry.name, entry]));
  const media = new Map<string, { entry: ArchiveEntry; title: string }>();
  for (const { media: name, name: title } of items) {
    if (!isMediaName(name)) throw new Error('Unsafe media path in scene.');
    const entry = byName.get(name);
    if (!entry) throw new Error(`Missing bundled media: ${title}`);
    if (entry.size > limits.entry) throw tooLarge();
    if (!media.has(name)) media.set(name, { entry, title });
  }
  return media;
}

/** Answers how the file begins. */
async function unpack(file: number, entry: ArchiveEntry, path: string, limits: ArchiveLimits): Promise<Buffer> {
  let start = Buffer.alloc(0);
  const write = (target: number) =>
    readEntry(file, entry, limits.entry, (part, at) => {
      if (!at) start = Buffer.from(part.subarray(0, 4096));
      writeBytes(part, { file: target, at });
    });
  await withFile(path, write, 'wx');
  return start;
}
