// The last autosave, "recovery.pelliton", is overwritten by the next board that saves itself. Before that can
// happen it is kept as a recovery copy: once for each content, and not if the board was empty. Boards may carry
// gigabytes, so one that was only looked at must not leave another copy behind each time.

import { createHash } from 'node:crypto';
import { closeSync, openSync } from 'node:fs';
import { readdir, readFile, realpath, rm, stat } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { onDrivesOf } from '../../core/drives.ts';
import { metadata, writeMetadata } from '../../core/json-file.ts';
import { fields, isOneOf, isText } from '../../model/reading.ts';
import type { Scene } from '../../model/scene.ts';
import { shared } from '../../model/shared.ts';
import { ARCHIVE_LIMITS, archiveExtension, recoveryLabel } from '../archive.ts';
import type { Recovery } from '../board-files.ts';
import { listEntries, readText } from './archive-entries.ts';
import { isHeld, notePlace, type Place, placeOf } from './board-places.ts';
import { type KnownFile, knownFile } from './known-file.ts';
import { hashFile, preserveRecovery, recoveryFolder } from './recovery.ts';

/** Which copy holds the last autosave that was kept: the hash of its bytes, and that of the board in it. */
type Marker = { hash: string; id: string; content?: string | undefined };
type StoredBoard = Scene & { items: { media?: string }[]; localTables?: { tables?: unknown } };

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

/** Windows numbers its files higher than plain numbers can tell apart. */
const exactly = { bigint: true } as const;

/** Answers the path of the copy that holds the autosave, or null when there is nothing to keep: its own file has it all. */
export async function preserveStartup(profile: string, label: string): Promise<string | null> {
  const autosave = autosaveFile(profile);
  const known = knownFile(autosave);
  if (!known) return null;
  const [opening, place] = (await placeOf(profile, known.has)) ?? [undefined, await placeBefore(profile, known)];
  if (await isHeld(place, known.has)) return null;
  const copy = await preserveAutosave(profile, place.name ?? label);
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

async function preserveAutosave(profile: string, name: string): Promise<string | null> {
  const autosave = autosaveFile(profile);
  const status = await stat(autosave, exactly);
  // A damaged archive counts as full: there may be something in it.
  const content = await contentOf(autosave).catch(() => undefined);
  if (content === 'empty') return null;
  const markerFile = join(profile, 'startup-recovery.json');
  const marker = (await metadata(markerFile)) as Partial<Marker> | null;
  const kept = await recoveryPath(profile, marker?.id).catch(() => undefined);
  // Two names of one file need no comparing.
  const twin = status.nlink > 1n && (await twinOf(status.ino, profile).catch(() => undefined));
  if (twin) return twin;
  const isIntact = async () => kept && marker?.hash === (await hashFile(kept).catch(() => ''));
  if (content && marker?.content === content && (await isIntact())) return kept ?? null;
  // What can't be read now may still be linked.
  const hash = await hashFile(autosave).catch(() => '');
  if (hash && marker?.hash === hash && (await isIntact())) return kept ?? null;
  const copy = await preserveRecovery(autosave, recoveryFolder(profile), name);
  // Without it the same board may be kept once more, but nothing is lost.
  await writeMetadata(markerFile, { hash, id: basename(copy), content } satisfies Marker).catch(() => {});
  return copy;
}

/** The copy that is this file by another name. */
async function twinOf(ino: bigint, profile: string): Promise<string | undefined> {
  for (const { id } of await listRecoveries(profile)) {
    const copy = join(recoveryFolder(profile), id);
    if ((await stat(copy, exactly)).ino === ino) return copy;
  }
  return undefined;
}

/**
 * A hash that is the same for each archive of one board: how it was looked at is left out, and its media, whose names
 * are new with every save, are named by their checksums.
 */
async function contentOf(archive: string): Promise<string | undefined> {
  const file = openSync(archive, 'r');
  try {
    const entries = await listEntries(file, ARCHIVE_LIMITS.entries);
    const entry = entries?.find(({ name }) => name === 'scene.json');
    if (!entries || !entry || entry.size > ARCHIVE_LIMITS.metadata) return undefined;
    const board: StoredBoard = JSON.parse(readText(file, entry, ARCHIVE_LIMITS.metadata).toString());
    if (isEmpty(board)) return 'empty';
    const media = new Map(entries.map(({ name, crc, size }) => [name, `${crc} ${size}`]));
    for (const item of board.items) if (item.media) item.media = media.get(item.media) ?? '';
    const { colorLibraryId, localTables, reviewThreads } = board;
    const content = JSON.stringify([shared(board), colorLibraryId, localTables, reviewThreads]);
    return createHash('sha256').update(content).digest('hex');
  } finally {
    closeSync(file);
  }
}

function isEmpty({ version, items, annotations, groups, localTables }: StoredBoard): boolean {
  const none = (list: unknown) => list === undefined || (Array.isArray(list) && !list.length);
  return version === 1 && !items.length && !annotations.length && none(groups) && none(localTables?.tables);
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
