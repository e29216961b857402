// The last autosave, "recovery.pelliton", is overwritten by the next board that saves itself. Before that can
// happen it is kept as a recovery copy, unless one has all of it already, or the board was empty. Boards may carry gigabytes,
// so one that was only looked at must not leave another copy behind each time.

import { closeSync, openSync } from 'node:fs';
import { readdir, readFile, realpath, rm, stat } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { onDrivesOf } from '../../core/drives.ts';
import { metadata } from '../../core/json-file.ts';
import { fields, isList, isOneOf, isText, readJson } from '../../model/reading.ts';
import { ARCHIVE_LIMITS, archiveExtension, recoveryLabel } from '../archive.ts';
import type { Recovery } from '../board-files.ts';
import { listEntries, readText } from './archive-entries.ts';
import { isHeld, notePlace, type Place, placeOf } from './board-places.ts';
import { type KnownFile, knownFile } from './known-file.ts';
import { preserveRecovery, recoveryFolder } from './recovery.ts';
import { areRelated, lacks, openedAs, type Revisions } from './revisions.ts';

export const autosaveFile = (profile: string): string => join(profile, 'recovery.pelliton');
/** What earlier versions kept beside it. It goes at the next start. */
export const spareFile = (profile: string): string => join(profile, 'spare.pelliton');

/** What copies of boards without a name are called. */
const nameless = ['Untitled board', 'Before account switch'] as const;
export const [untitled, lastAccount] = nameless;

/** The name of the board that a copy is of, if it had one. Files of the library are named by their ids. */
export function nameOfCopy(path: string): string | undefined {
  const label = recoveryLabel(basename(path, archiveExtension));
  return isOneOf(label, nameless) || /^[\da-f-]{36}$/.test(label) ? undefined : label;
}

/** Whether the path leads to a file that autosaves replace: no board may have its only place there. */
export async function isReplaced(profile: string, path: string): Promise<boolean> {
  const own = [autosaveFile(profile), spareFile(profile)].map((file) => basename(file));
  if (!own.includes(basename(path).toLowerCase())) return false;
  const [folder, its] = [dirname(path), profile].map((each) =>
    onDrivesOf([join(each, 'any')], () => realpath(each)).catch(() => each),
  );
  return (await folder) === (await its);
}

/** Answers the path of the copy that holds the autosave, or null when there is nothing to keep: its own file has it all. */
export async function preserveStartup(profile: string, label: string): Promise<string | null> {
  const autosave = autosaveFile(profile);
  const known = knownFile(autosave);
  if (!known) return null;
  const [opening, place] = (await placeOf(profile, known.has)) ?? [undefined, await placeBefore(profile, known)];
  if (await isHeld(place, known.has)) return null;
  const copy = await preserveAutosave(profile, known.has, place.name ?? label);
  if (!opening) for (const name of marksBefore) await rm(join(profile, name), { force: true });
  const newer = copy && !known.has['lacks'] ? basename(copy) : undefined;
  const { name, path } = place;
  if (opening && path && newer && newer !== place.newer) await notePlace(profile, opening, { name, path, newer });
  return copy;
}

const marksBefore = ['autosaved-board.json', 'unnamed-board', 'newer-copies.json'] as const;
/** What the last version has noted of an archive that says nothing itself. */
async function placeBefore(profile: string, { version }: KnownFile): Promise<Place> {
  const placed = fields(await metadata(join(profile, marksBefore[0])));
  const name = await readFile(join(profile, marksBefore[1]), 'utf8').catch(() => placed['name']);
  return { name: isText(name) && name ? name : undefined, isOnline: placed['saved'] === version };
}

async function preserveAutosave(profile: string, has: Revisions, name: string): Promise<string | null> {
  const autosave = autosaveFile(profile);
  // A damaged archive counts as full: there may be something in it.
  if (await isEmpty(autosave).catch(() => false)) return null;
  return (await copyWith(profile, has)) ?? preserveRecovery(autosave, recoveryFolder(profile), name);
}

/** The newest copy that has all of this, if what else it has `fits`. */
async function findCopy(
  profile: string,
  has: Revisions,
  fits: (its: Revisions) => boolean,
): Promise<string | undefined> {
  for (const { id } of await listRecoveries(profile)) {
    const copy = join(recoveryFolder(profile), id);
    const its = knownFile(copy)?.has ?? {};
    if (fits(its) && lacks(its, has) !== 'work') return copy;
  }
  return undefined;
}

/** Whichever board it was made of. Nothing may have been counted yet: then it has to be of the same opening. */
const copyWith = (profile: string, has: Revisions): Promise<string | undefined> =>
  findCopy(profile, has, (its) => areRelated(its, has) && its['lacks'] === has['lacks']);

/** One of the board from the time that it was open when it had this. */
export const copyFrom = (profile: string, has: Revisions): Promise<string | undefined> =>
  findCopy(profile, has, (its) => !its['lacks'] && openedAs(its) === openedAs(has));

async function isEmpty(archive: string): Promise<boolean> {
  const file = openSync(archive, 'r');
  try {
    const entry = (await listEntries(file, ARCHIVE_LIMITS.entries))?.find(({ name }) => name === 'scene.json');
    if (!entry) return false;
    const board = fields(readJson(readText(file, entry, ARCHIVE_LIMITS.metadata).toString()));
    const { version, items, annotations, groups = [], localTables } = board;
    const lists = [items, annotations, groups, fields(localTables)['tables'] ?? []];
    return version === 1 && lists.every((list) => isList(list) && !list.length);
  } finally {
    closeSync(file);
  }
}

/** The recovery copies of local boards, newest first. */
export async function listRecoveries(profile: string): Promise<Recovery[]> {
  const folder = recoveryFolder(profile);
  const names = await readdir(folder).catch(() => []);
  const copies = names.filter((name) => name.endsWith(archiveExtension));
  const entries = await Promise.all(
    copies.map(async (id): Promise<Recovery> => {
      const name = id.slice(0, -archiveExtension.length).replace(/-[0-9a-f]{12,}$/, '');
      return { id, name, modified: (await stat(join(folder, id))).mtimeMs };
    }),
  );
  return entries.sort((a, b) => b.modified - a.modified);
}

/** The path of a listed copy. Pages name copies by `id` and never learn where they lie. */
export async function recoveryPath(profile: string, id: unknown): Promise<string> {
  const listed = (await listRecoveries(profile)).find((copy) => copy.id === id);
  if (!listed) throw new Error('Choose an existing recovery.');
  return join(recoveryFolder(profile), listed.id);
}
