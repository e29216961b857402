// A board may carry a gigabyte of media and is saved every few seconds, so a save builds on what earlier ones
// wrote and adds only the media that are new. There are two ways:
//   - In the profile nobody else works with the files. There the version before last is kept as a spare; it
//     gets a new end and takes its place again, and no medium is copied at all.
//   - Elsewhere another program may still be reading the version before last. There the file system copies the
//     last version, and the copy gets the new end. Where it can't share the bytes, that takes its time, and who
//     saves says how much may be copied for it.

import {
  chmodSync,
  closeSync,
  constants,
  copyFileSync,
  existsSync,
  fstatSync,
  fsyncSync,
  linkSync,
  openSync,
  renameSync,
  rmSync,
  statSync,
} from 'node:fs';
import { dirname, join, sep } from 'node:path';
import { isOn } from '../../core/drives.ts';
import { type FileVersion, fileStatus, keyOf, versionOf } from '../../core/file-version.ts';
import type { HeldFile } from '../../media/core/held-files.ts';
import type { ArchiveEntry } from './archive-entries.ts';
import {
  contentOf,
  endOf,
  finishArchive,
  mediumName,
  nameMedium,
  type StoredMedium,
  storeMedium,
} from './archive-file.ts';
import type { PackedText } from './packed-text.ts';

/**
 * A file that a board needs, and its name in the archive. `source` is the original itself or, if that is no longer what
 * came onto the board, an archive that has it, or the original still held open.
 */
export type Medium = { name: string; path: string; version: string; size: number; source: string | number; at: number };

/** With the file that it came from; without a version if that changed while it was read. */
export type SavedMedium = StoredMedium & { path: string; version: string };
export type SavedArchive = { path: string; version: string; media: SavedMedium[] };

/**
 * What earlier saves left, and archives that were opened, the newest last. It goes to each save's worker and comes
 * back from it. Beside them are the files that are `held` open until a save has them, and the drives that are `lost`:
 * they don't answer, and are left alone.
 */
export type EarlierSaves = {
  profile?: string;
  archives: SavedArchive[];
  held?: ReadonlyMap<string, HeldFile>;
  lost?: string[];
};

/**
 * An archive that was opened, for later saves to build on. `unpacked` tells where each of its media lies now. Answers
 * nothing unless the archive is one that a save could have written.
 */
export function openedArchive(
  path: string,
  entries: ArchiveEntry[],
  unpacked: ReadonlyMap<string, string>,
): SavedArchive | undefined {
  const status = fileStatus(path);
  const media: SavedMedium[] = [];
  let end = 0;
  for (const { name, at, size, packed, crc, method } of entries) {
    const original = unpacked.get(name) ?? '';
    if (at !== end) return undefined;
    if (name === 'scene.json') break;
    const version = fileStatus(original);
    if (!version || method !== 0 || packed !== size || name.length !== mediumName(original).length) return undefined;
    media.push({ name, at, size, crc, path: original, version: versionOf(version) });
    end = endOf(media.at(-1));
  }
  return status && media.length === unpacked.size ? { path, version: versionOf(status), media } : undefined;
}

/** Asked only of an archive that is about to be used: its drive may not answer, and others may do as well. */
function isUnchanged({ path, version }: Pick<SavedArchive, 'path' | 'version'>, { lost }: EarlierSaves): boolean {
  const status = isOn(lost, path) ? undefined : fileStatus(path);
  return !!status && versionOf(status) === version;
}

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

/**
 * Writes the board's next version under a temporary name, and answers its media. Answers nothing, and writes nothing, if
 * all of them would have to be copied and are more than `most` bytes.
 */
export async function writeVersion(
  temporary: string,
  destination: string,
  needed: ReadonlyMap<string, Medium>,
  scene: PackedText,
  earlier: EarlierSaves,
  most: number,
): Promise<SavedMedium[] | undefined> {
  const base = reuse(temporary, destination, needed, earlier, most);
  if (!base) return undefined;
  const file = openSync(temporary, base.length ? 'r+' : 'wx');
  try {
    const media = base.map((medium) => ({ ...medium, name: needed.get(keyOf(medium))!.name }));
    for (const medium of media) nameMedium(file, medium);
    const there = new Set(media.map(keyOf));
    for (const [key, { name, size, path, version, source, at }] of needed) {
      if (there.has(key)) continue;
      const stored = await reading(source, (from) => storeMedium(file, media.at(-1), name, { file: from, at }, size));
      const isStill = source !== path || isUnchanged({ path, version }, earlier);
      media.push({ ...stored, path, version: isStill ? version : '' });
    }
    finishArchive(file, media, scene);
    return media;
  } finally {
    closeSync(file);
  }
}

export async function reading<T>(source: string | number, read: (file: number) => Promise<T>): Promise<T> {
  if (typeof source === 'number') return read(source);
  const file = openSync(source, 'r');
  try {
    return await read(file);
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
  const bases = earlier.archives.filter(({ media }) => media.length && media.every((each) => needed.has(keyOf(each))));
  const spare = spareFor(destination, earlier);
  const kept = bases.find((archive) => archive.path === spare && isUnchanged(archive, earlier));
  // A recovery copy may be a second name of the same file.
  if (kept && statSync(kept.path).nlink === 1) {
    // Fails where the user keeps the folder on another drive, by a link.
    attempt(() => renameSync(kept.path, temporary));
    if (existsSync(temporary)) return kept.media;
  }
  const others = bases.filter((archive) => archive.path !== spare && isUnchanged(archive, earlier)).reverse();
  const copy = (archive: SavedArchive, mode = 0): SavedMedium[] => {
    copyFileSync(archive.path, temporary, mode);
    // The copy is write-protected if that is.
    chmodSync(temporary, 0o600);
    return archive.media;
  };
  for (const archive of others) {
    attempt(() => copy(archive, constants.COPYFILE_FICLONE_FORCE));
    if (existsSync(temporary)) return archive.media;
  }
  if (bytesOf(needed) > most) return undefined;
  if (spare && ![...needed.values()].some(({ source }) => source === spare)) rmSync(spare, { force: true });
  return others[0] ? copy(others[0]) : [];
}

export const bytesOf = (media: ReadonlyMap<string, Medium>): number =>
  [...media.values()].reduce((sum, { size }) => sum + size, 0);

/** Puts the finished version in its place. */
export function keepVersion(temporary: string, destination: string, media: SavedMedium[], earlier: EarlierSaves): void {
  const spare = spareFor(destination, earlier);
  const last = earlier.archives.find(({ path, media }) => path === destination && media.length);
  if (spare) rmSync(spare, { force: true });
  if (spare && last) attempt(() => linkSync(destination, spare));
  renameSync(temporary, destination);
  // Makes the renaming last through a power cut. Not every system lets a folder be opened.
  attempt(() => {
    const folder = openSync(dirname(destination), 'r');
    attempt(() => fsyncSync(folder));
    closeSync(folder);
  });
  earlier.archives = earlier.archives.filter(({ path }) => path !== destination && path !== spare);
  if (spare && last && existsSync(spare)) earlier.archives.unshift({ ...last, path: spare });
  earlier.archives.push({ path: destination, version: versionOf(statSync(destination)), media });
}

export const spareFile = (profile: string): string => join(profile, 'spare.pelliton');

function spareFor(destination: string, { profile }: EarlierSaves): string | undefined {
  return profile && destination.startsWith(profile + sep) ? spareFile(profile) : undefined;
}

/** For what a save does without if it must. */
export function attempt(work: () => void): void {
  try {
    work();
  } catch {
    // The board is as safe without.
  }
}
