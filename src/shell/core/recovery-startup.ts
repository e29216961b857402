// The last autosave, "recovery.pelliton", is overwritten by the next board that saves itself. Before that can
// happen it is kept as a recovery copy: once for each content, and not if the board was empty.

import { closeSync, fstatSync, openSync } from 'node:fs';
import { readdir, stat } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { ARCHIVE_LIMITS, archiveExtension } from '../archive.ts';
import type { Recovery } from '../board-files.ts';
import { listEntries, readEntry } from './archive-entries.ts';
import { metadata, writeMetadata } from './json-file.ts';
import { hashFile, preserveRecovery } from './recovery.ts';

/** Which copy holds the last autosave that was kept. */
type Marker = { hash: string; id: string };

export const autosaveFile = (profile: string): string => join(profile, 'recovery.pelliton');
export const recoveryFolder = (profile: string): string => join(profile, 'local-recoveries');

/** Answers the path of the copy that holds the autosave, or null when there is nothing to keep. */
export async function preserveStartup(profile: string): Promise<string | null> {
  const autosave = autosaveFile(profile);
  const status = await stat(autosave).catch(() => undefined);
  if (!status || (await isEmptyBoard(autosave))) return null;
  const markerFile = join(profile, 'startup-recovery.json');
  const marker = (await metadata(markerFile)) as Partial<Marker> | null;
  const kept = await recoveryPath(profile, marker?.id).catch(() => undefined);
  // Two names of one file need no comparing.
  if (kept && (await stat(kept)).ino === status.ino) return kept;
  const hash = await hashFile(autosave);
  if (kept && marker?.hash === hash && (await hashFile(kept).catch(() => '')) === hash) return kept;
  const copy = await preserveRecovery(autosave, recoveryFolder(profile), 'Untitled board');
  await writeMetadata(markerFile, { hash, id: basename(copy) } satisfies Marker);
  return copy;
}

/** A damaged archive counts as full: there may be something in it. */
async function isEmptyBoard(archive: string): Promise<boolean> {
  const file = openSync(archive, 'r');
  try {
    const entries = await listEntries(file, fstatSync(file).size, ARCHIVE_LIMITS.entries);
    const entry = entries?.find(({ name }) => name === 'scene.json');
    if (!entry || entry.size > ARCHIVE_LIMITS.metadata) return false;
    const text = Buffer.alloc(entry.size);
    await readEntry(file, entry, ARCHIVE_LIMITS.metadata, (part, at) => part.copy(text, at));
    const { version, items, annotations, groups, localTables } = JSON.parse(text.toString());
    const none = (list: unknown) => list === undefined || (Array.isArray(list) && !list.length);
    return version === 1 && !items.length && !annotations.length && none(groups) && none(localTables?.tables);
  } catch {
    return false;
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
