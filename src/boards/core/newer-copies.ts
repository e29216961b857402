// Recovery copies that are newer than their board's own file: the application has ended before that was written.
// Whoever opens the file is offered the copy.

import { join } from 'node:path';
import { metadata, writeMetadata } from '../../core/json-file.ts';
import { fateOf, type KnownFile } from './known-file.ts';

/** `file` is the board's own as it was then. Once it is another, the copy isn't newer any more. Without it, it is declined. */
type Newer = { id: string; file?: KnownFile | undefined };

const list = (profile: string): string => join(profile, 'newer-copies.json');
/** More than anybody will have lost at once. */
const most = 50;

async function read(profile: string): Promise<Record<string, Newer>> {
  return Object((await metadata(list(profile))) ?? {});
}

export async function rememberNewer(profile: string, path: string, newer: Newer): Promise<void> {
  const { [path]: last, ...others } = await read(profile);
  // The user may have declined it.
  if (last?.id === newer.id && newer.file) return;
  const all = [...Object.entries(others), [path, newer] as const];
  // Without it, the copy is still among the others.
  await writeMetadata(list(profile), Object.fromEntries(all.slice(-most))).catch(() => {});
}

/** It isn't offered again. */
export const declineNewer = (profile: string, path: string, id: string): Promise<void> =>
  rememberNewer(profile, path, { id });

/** The id of the copy that is newer than this file. */
export async function newerCopy(profile: string, path: string): Promise<string | undefined> {
  const { [path]: newer } = await read(profile);
  return newer && !fateOf(path, newer.file) ? newer.id : undefined;
}
