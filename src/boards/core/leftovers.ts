// What earlier runs left in the profile and nobody needs any more: half a save of a run that was killed, and media
// unpacked for boards that were open then.

import { readdir, readFile, rename, rm, stat } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { unfinishedStem } from '../../core/unfinished.ts';
import { spareFile } from './recovery-startup.ts';

/**
 * Clears what is older than `start`, in milliseconds. Only for the run that has the profile to itself, and while it
 * saves nothing.
 */
export async function clearLeftovers(profile: string, start: number): Promise<void> {
  await rm(spareFile(profile), { force: true });
  for (const name of await readdir(profile)) {
    const path = join(profile, name);
    if (name.endsWith('.tmp')) await clearIfOld(path, start);
    // The browser looks after its own.
    const files = name === 'browser' ? [] : await readdir(path, { recursive: true }).catch(() => []);
    for (const file of files) {
      const [, medium] = cutOff.exec(file) ?? [];
      if (medium) await keepForRest(join(path, file), join(path, `${medium}.part`), start);
      else if (aside.test(file)) await clearIfOld(join(path, file), start);
      else if (begun.test(file)) await clearIfOld(join(path, file), start - keptForRest);
    }
  }
  await clearMedia(profile, start);
}

async function clearIfOld(path: string, start: number): Promise<void> {
  const status = await stat(path).catch(() => undefined);
  if (status && status.mtimeMs < start) await rm(path, { recursive: true, force: true });
}

/** The next download of the medium goes on with it. */
async function keepForRest(download: string, part: string, start: number): Promise<void> {
  const status = await stat(download).catch(() => undefined);
  if (status && status.mtimeMs < start) await rename(download, part);
}

const uuid = '[0-9a-f]{8}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{12}';
const aside = new RegExp(`\\.${uuid}\\.(tmp|download)$`);
/** The beginning of a medium, whose size stands in its name; and one that a run was downloading when it was killed. */
const begun = /\.\d+\.part$/;
const cutOff = new RegExp(`^(.+\\.\\d+)\\.${uuid}\\.download$`);
/** In milliseconds: nobody comes back for the rest of a medium after a week. */
const keptForRest = 7 * 24 * 3600 * 1000;
const unpacked = new RegExp(`^(${uuid}|(clipboard|snip)-${uuid}\\.\\w+)$`);
export const isUnpacked = (name: string): boolean => unpacked.test(name);
/** What the assistant has brought may be wanted for some time: no board may have taken it yet. In milliseconds. */
const keptForBoard = 24 * 3600 * 1000;

async function clearMedia(profile: string, start: number): Promise<void> {
  const folder = join(profile, 'media-cache');
  const within = async (place: string, before: number, isOurs = (_: string): boolean => true) =>
    (await readdir(place).catch(() => [])).filter(isOurs).map((name) => ({ name, path: join(place, name), before }));
  const old = [
    ...(await within(folder, start, isUnpacked)),
    ...(await within(join(folder, 'assistant-imports'), start - keptForBoard)),
  ];
  for (const { path, before } of await notAwaited(profile, old)) await clearIfOld(path, before);
}

/** Edits of team boards that wait for their upload may still need a file: their journals name it. */
async function notAwaited<File extends { name: string }>(profile: string, media: File[]): Promise<File[]> {
  if (!media.length) return [];
  const boards = join(profile, 'team-board-cache');
  const files = await readdir(boards, { recursive: true }).catch(() => []);
  const journals = files.filter((name) => name.endsWith('.json'));
  const texts = await Promise.all(journals.map((name) => readFile(join(boards, name), 'utf8').catch(() => '')));
  return media.filter(({ name }) => !texts.some((text) => text.includes(name)));
}

/** Removes what was unpacked under these names, and answers which of them have gone. */
export async function clearUnpacked(profile: string, names: string[]): Promise<string[]> {
  const ours = names.map((name) => ({ name }));
  const gone = (await notAwaited(profile, ours)).map(({ name }) => name);
  for (const name of gone) await rm(join(profile, 'media-cache', name), { recursive: true, force: true });
  return gone;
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
