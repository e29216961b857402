// A board may carry a gigabyte of media and is saved every few seconds, so a save builds on what earlier ones
// wrote and adds only the media that are new. There are two ways:
//   - With the recovery copy and boards of the library nobody else works. There the next version is written into the
//     last one's file, beside all that this one needs: whenever the application dies, one of the two is whole.
//   - Elsewhere another program may be reading the last version, or get it from the user. There the file system copies
//     that, and the copy gets the new end. Where it can't share the bytes, that takes its time, and who saves says how
//     much may be copied for it.

import {
  chmodSync,
  closeSync,
  constants,
  copyFileSync,
  existsSync,
  fstatSync,
  fsyncSync,
  ftruncateSync,
  lstatSync,
  openSync,
  renameSync,
  rmSync,
  statSync,
} from 'node:fs';
import { dirname } from 'node:path';
import { isOn } from '../../core/drives.ts';
import { isFull } from '../../core/file-failure.ts';
import { type FileVersion, fileStatus, keyOf, versionOf } from '../../core/file-version.ts';
import type { HeldFile } from '../../media/core/held-files.ts';
import { ARCHIVE_LIMITS } from '../archive.ts';
import { type ArchiveEntry, startOf } from './archive-entries.ts';
import {
  contentOf,
  finishArchive,
  mediumName,
  nameMedium,
  type StoredMedium,
  storeMedium,
  wholeArchive,
} from './archive-file.ts';
import { isDense, type Layout, layOut, partOf } from './archive-layout.ts';
import { fateOf, type KnownFile, knownFile } from './known-file.ts';
import type { PackedText } from './packed-text.ts';
import { giveSecondName } from './second-name.ts';

/**
 * A file that a board needs, and its name in the archive. `source` is the original itself or, if that is no longer what
 * came onto the board, an archive that has it, or the original still held open.
 */
export type Medium = { name: string; path: string; version: string; size: number; source: string | number; at: number };

/** With the file that it came from; without a version if that changed while it was read. */
export type SavedMedium = StoredMedium & { path: string; version: string };
/** `scene` is where its scene begins. */
export type SavedArchive = KnownFile & { path: string; media: SavedMedium[]; scene: number };

/**
 * What earlier saves left, and archives that were opened, the newest last. It goes to each save's worker and comes
 * back from it. Beside them are the files that are `held` open until a save has them, and the drives that are `lost`:
 * they don't answer, and are left alone.
 */
export type EarlierSaves = {
  /** Files that nobody else works with, and folders of such. */
  ours?: readonly string[];
  archives: SavedArchive[];
  held?: ReadonlyMap<string, HeldFile>;
  lost?: string[];
};

/**
 * An archive that was opened, for later saves to build on. `known` is its file as it was before, and `unpacked` tells
 * where each of its media lies now. Answers nothing unless the archive is one that a save could have written.
 */
export function openedArchive(
  path: string,
  known: KnownFile,
  file: number,
  entries: ArchiveEntry[],
  unpacked: ReadonlyMap<string, string>,
): SavedArchive | undefined {
  const media: SavedMedium[] = [];
  for (const { name, at, size, packed, crc, method } of entries) {
    if (name === 'scene.json' && media.length === unpacked.size) return { path, ...known, media, scene: at };
    const original = unpacked.get(name) ?? '';
    const version = fileStatus(original);
    if (!version || method !== 0 || packed !== size || name.length !== mediumName(original).length) return undefined;
    const medium = { name, at, size, crc, path: original, version: versionOf(version) };
    if (startOf(file, medium) !== contentOf(medium)) return undefined;
    media.push(medium);
  }
  return undefined;
}

/** Asked only of a file that is about to be used: its drive may not answer, and others may do as well. */
function isSame({ path, version }: FileVersion, { lost }: EarlierSaves): boolean {
  const status = isOn(lost, path) ? undefined : fileStatus(path);
  return !!status && versionOf(status) === version;
}

/** A folder that is a link leads where others may work as well: another computer, or a program that syncs it. */
const isOurs = (path: string, { ours = [] }: EarlierSaves): boolean =>
  ours.includes(path) ||
  (ours.includes(dirname(path)) && !lstatSync(dirname(path), { throwIfNoEntry: false })?.isSymbolicLink());

/** In ours, a save that was cut off has changed nothing that counts. */
const isUnchanged = (archive: SavedArchive, earlier: EarlierSaves): boolean =>
  isSame(archive, earlier) ||
  (isOurs(archive.path, earlier) && !isOn(earlier.lost, archive.path) && !fateOf(archive.path, archive));

/** A medium whose original has gone: users delete files that they have put on a board, and write over them. */
export function stillThere(original: FileVersion, earlier: EarlierSaves): Omit<Medium, 'name'> | undefined {
  const { path, version } = original;
  for (const archive of earlier.archives.toReversed()) {
    const medium = archive.media.find((saved) => saved.path === path && (!version || saved.version === version));
    if (medium && isUnchanged(archive, earlier))
      return { path, version: medium.version, size: medium.size, source: archive.path, at: contentOf(medium) };
  }
  const held = isOn(earlier.lost, path) ? undefined : earlier.held?.get(keyOf(original));
  if (!held) return undefined;
  const status = fstatSync(held.file);
  // Some programs write into the file that is there.
  if (!held.isCopy && version && versionOf(status) !== version) return undefined;
  return { path, version: version ?? versionOf(status), size: status.size, source: held.file, at: 0 };
}

/** The same archives once a medium has another file. */
export const withMoved = (archives: SavedArchive[], key: string, now: FileVersion): SavedArchive[] =>
  archives.map((archive) => ({
    ...archive,
    media: archive.media.map((medium) =>
      keyOf(medium) === key ? { ...medium, path: now.path, version: now.version ?? '' } : medium,
    ),
  }));

/** Where its media and its scene lie. */
type Version = Pick<SavedArchive, 'media' | 'scene'>;

/**
 * Writes the board's next version into the file of the last one, and answers its media. Answers nothing if it takes a new
 * file.
 */
export async function growVersion(
  destination: string,
  needed: ReadonlyMap<string, Medium>,
  scene: PackedText,
  earlier: EarlierSaves,
): Promise<SavedMedium[] | undefined> {
  if (!isOurs(destination, earlier)) return undefined;
  const isNew = !existsSync(destination);
  const last = earlier.archives.find(({ path }) => (isNew ? earlier.ours?.includes(path) : path === destination));
  if (!last || !isAlone(last, earlier)) return undefined;
  // The recovery copy gets a second name. So whoever saves a board for the first time needn't wait for a copy of its
  // media; the next autosave makes one.
  if (isNew && !(await giveSecondName(last.path, destination))) return undefined;
  let version: Version | undefined;
  const file = openSync(destination, 'r+');
  try {
    const { size, directory } = wholeArchive(file);
    const kept = last.media.filter((medium) => needed.has(keyOf(medium)));
    const end = { at: Math.min(last.scene, directory), end: size };
    const layout = layOut(kept, [...last.media.map(partOf), end], missing(kept, needed), scene);
    if (layout.size > mostRoom(needed)) return undefined;
    // What a save has left that was cut off.
    ftruncateSync(file, size);
    version = await fill(file, kept, layout, needed, scene, earlier).catch((error) => {
      attempt(() => fstatSync(file).size > size && ftruncateSync(file, size));
      // A new file lies elsewhere on the disk, but needs more room.
      if (isFull(error)) throw error;
      return undefined;
    });
    // Somebody may have deleted the file meanwhile, or put another in its place.
    if (fileStatus(destination)?.ino !== fstatSync(file).ino) version = undefined;
  } finally {
    closeSync(file);
    if (isNew && !version) rmSync(destination, { force: true });
  }
  if (!version) return undefined;
  const known = knownFile(destination);
  for (const path of new Set([last.path, destination])) remember(path, known, version, earlier);
  return version.media;
}

/** A recovery copy may be a second name of the same file. */
const isAlone = (archive: SavedArchive, earlier: EarlierSaves): boolean =>
  isOurs(archive.path, earlier) && isUnchanged(archive, earlier) && statSync(archive.path).nlink === 1;

/** What was taken off the board stays in the file until that is twice as large as it has to be. */
const mostRoom = (needed: ReadonlyMap<string, Medium>): number =>
  Math.min(ARCHIVE_LIMITS.archive, 2 * bytesOf(needed) + 64 * 1024 * 1024);

/**
 * Writes the board's next version under a temporary name, to be put in its place by `keepVersion`. Answers nothing, and
 * writes nothing, if all of its media would have to be copied and are more than `most` bytes.
 */
export async function writeVersion(
  temporary: string,
  destination: string,
  needed: ReadonlyMap<string, Medium>,
  scene: PackedText,
  earlier: EarlierSaves,
  most: number,
): Promise<Version | undefined> {
  const base = reuse(temporary, destination, needed, earlier, most);
  if (!base) return undefined;
  const layout = layOut(base, base.map(partOf), missing(base, needed), scene);
  return withFile(temporary, (file) => fill(file, base, layout, needed, scene, earlier), base.length ? 'r+' : 'wx');
}

function missing(kept: readonly SavedMedium[], needed: ReadonlyMap<string, Medium>): Medium[] {
  const there = new Set(kept.map(keyOf));
  return [...needed].flatMap(([key, medium]) => (there.has(key) ? [] : medium));
}

/** Writes all that isn't in the file yet. */
async function fill(
  file: number,
  kept: SavedMedium[],
  { added, at }: Layout<Medium>,
  needed: ReadonlyMap<string, Medium>,
  scene: PackedText,
  earlier: EarlierSaves,
): Promise<Version> {
  const media = kept.map((medium) => {
    const { name } = needed.get(keyOf(medium))!;
    if (name === medium.name) return medium;
    const renamed = { ...medium, name };
    nameMedium(file, renamed);
    return renamed;
  });
  for (const [{ name, size, path, version, source, at: from }, place] of added) {
    const stored = await withFile(source, (original) =>
      storeMedium(file, place, name, { file: original, at: from }, size),
    );
    const isStill = source !== path || isSame({ path, version }, earlier);
    media.push({ ...stored, path, version: isStill ? version : '' });
  }
  finishArchive(file, media, scene, at);
  return { media, scene: at };
}

/** Opens a file for as long as the work takes, unless it is open already. */
export async function withFile<T>(
  source: string | number,
  work: (file: number) => Promise<T>,
  flags = 'r',
): Promise<T> {
  if (typeof source === 'number') return work(source);
  const file = openSync(source, flags);
  try {
    return await work(file);
  } finally {
    closeSync(file);
  }
}

/** Starts from an earlier archive all of whose media are still needed, and answers those media. */
function reuse(
  temporary: string,
  destination: string,
  needed: ReadonlyMap<string, Medium>,
  earlier: EarlierSaves,
  most: number,
): SavedMedium[] | undefined {
  // What was taken off the board must not leave our folders with it.
  const mayBuildOn = ({ media }: SavedArchive): boolean =>
    media.length > 0 &&
    media.every((each) => needed.has(keyOf(each))) &&
    (isOurs(destination, earlier) || isDense(media));
  const bases = earlier.archives.filter((archive) => mayBuildOn(archive) && isUnchanged(archive, earlier)).reverse();
  const copy = (archive: SavedArchive, mode = 0): SavedMedium[] => {
    copyFileSync(archive.path, temporary, mode);
    // The copy is write-protected if that is.
    chmodSync(temporary, 0o600);
    return archive.media;
  };
  for (const archive of bases) {
    attempt(() => copy(archive, constants.COPYFILE_FICLONE_FORCE));
    if (existsSync(temporary)) return archive.media;
  }
  if (bytesOf(needed) > most) return undefined;
  return bases[0] ? copy(bases[0]) : [];
}

export const bytesOf = (media: ReadonlyMap<string, Medium>): number =>
  [...media.values()].reduce((sum, { size }) => sum + size, 0);

/** Puts the finished version in its place. */
export function keepVersion(temporary: string, destination: string, version: Version, earlier: EarlierSaves): void {
  // What takes its place from now on is another's.
  const known = knownFile(temporary);
  renameSync(temporary, destination);
  // Makes the renaming last through a power cut. Not every system lets a folder be opened.
  attempt(() => {
    const folder = openSync(dirname(destination), 'r');
    attempt(() => fsyncSync(folder));
    closeSync(folder);
  });
  remember(destination, known, version, earlier);
}

function remember(path: string, known: KnownFile | undefined, version: Version, earlier: EarlierSaves): void {
  earlier.archives = earlier.archives.filter((archive) => archive.path !== path);
  if (known) earlier.archives.push({ path, ...known, ...version });
}

/** For what a save does without if it must. */
export function attempt(work: () => void): void {
  try {
    work();
  } catch {
    // The board is as safe without.
  }
}
