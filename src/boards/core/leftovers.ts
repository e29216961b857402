// What earlier runs left in the profile and nobody needs any more: half a save of a run that was killed, and media
// unpacked for boards that were open then.

import { readdir, readFile, rm, stat } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { unfinishedStem } from '../../core/unfinished.ts';
import { spareFile } from './archive-versions.ts';

/**
 * Clears what is older than `start`, in milliseconds. Only for the run that has the profile to itself, and while it
 * saves nothing.
 */
export async function clearLeftovers(profile: string, start: number): Promise<void> {
  await rm(spareFile(profile), { force: true });
  for (const folder of [profile, join(profile, 'My boards')])
    for (const name of await readdir(folder).catch(() => []))
      if (name.endsWith('.tmp')) await clearIfOld(join(folder, name), start);
  await clearMedia(profile, start);
}

async function clearIfOld(path: string, start: number): Promise<void> {
  const status = await stat(path).catch(() => undefined);
  if (status && status.mtimeMs < start) await rm(path, { recursive: true, force: true });
}

const uuid = '[0-9a-f]{8}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{12}';
const unpacked = new RegExp(`^(${uuid}|(clipboard|snip)-${uuid}\\.\\w+)$`);

/** Edits of team boards that wait for their upload may still need a file from here: their journals name it. */
async function clearMedia(profile: string, start: number): Promise<void> {
  const folder = join(profile, 'media-cache');
  const names = (await readdir(folder).catch(() => [])).filter((name) => unpacked.test(name));
  if (!names.length) return;
  const boards = join(profile, 'team-board-cache');
  const files = await readdir(boards, { recursive: true }).catch(() => []);
  const journals = files.filter((name) => name.endsWith('.json'));
  const texts = await Promise.all(journals.map((name) => readFile(join(boards, name), 'utf8').catch(() => '')));
  for (const name of names) if (!texts.some((text) => text.includes(name))) await clearIfOld(join(folder, name), start);
}

/** What a killed save left beside the board's file. One that lives has written to its own within the last minute. */
export async function clearUnfinished(file: string): Promise<void> {
  const stem = unfinishedStem(file);
  const unfinished = new RegExp(`^\\.${uuid}\\.tmp$`);
  for (const name of await readdir(dirname(file)).catch(() => [])) {
    if (!name.startsWith(stem) || !unfinished.test(name.slice(stem.length))) continue;
    const path = join(dirname(file), name);
    const { mtimeMs } = await stat(path).catch(() => ({ mtimeMs: Date.now() }));
    if (mtimeMs < Date.now() - 60_000) await rm(path, { force: true });
  }
}
