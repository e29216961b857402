// Lets the application save a board again and again, and kills it, its browser or its save worker at any moment.
// Whatever an autosave has reported as saved must be there afterwards, in the board's file or in a recovery copy,
// and no file may be half written.

import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import type { Item, Scene } from '../src/model/scene.ts';
import { openArchive } from '../src/shell/core/open-archive.ts';
import { type App, startApp, until } from './app.ts';

const folder = mkdtempSync(join(tmpdir(), 'quillfen-'));
const boards = join(folder, 'boards');
const profile = join(folder, 'profile');
const boardFile = join(boards, 'board.pelliton');
const faults = join(folder, 'faults');
mkdirSync(boards);
const media = ['a', 'b', 'c'].map((name) => {
  const path = join(folder, `${name}.mp4`);
  writeFileSync(path, name.repeat(3_000_000));
  return path;
});

export const clearTorture = (): void => rmSync(folder, { recursive: true, force: true, maxRetries: 10 });

/** From now on what is written to the board's folder, or to the profile, fails with the code; none heals it. */
export const breakDisk = (code: string, where: 'boards' | 'profile' = 'boards'): void =>
  writeFileSync(faults, code && `${code} ${join(folder, where)}`);

/** The application at work: every edit is saved by itself, and reported. */
export type Run = { app: App /** The last edit that was reported. */; saved: number; failure: string };

let edit = 1;

export async function startRun(): Promise<Run> {
  breakDisk('');
  const app = await startApp({
    profile,
    env: {
      NODE_OPTIONS: `--import ${join(process.cwd(), 'tests/faults.mjs')}`,
      QUILLFEN_FAULTS: faults,
      // Takes the lock of its profile, as an ordinary start does.
      QUILLFEN_TEST_USER_VIEW: '1',
    },
  });
  const run: Run = { app, saved: 0, failure: '' };
  app.page.on('console', (message) => {
    const [word, ...rest] = message.text().split(' ');
    if (word === 'saved') run.saved = Number(rest[0]);
    if (word === 'failed') run.failure = rest.join(' ');
  });
  app.answerDialog([boardFile]);
  await app.page.evaluate(editAndSave, { media, first: edit });
  return run;
}

/** Runs in the page. Each edit changes a note and which of the videos are on the board. */
async function editAndSave({ media, first }: { media: string[]; first: number }): Promise<void> {
  const imported = await board.importFiles(media);
  if (!imported.ok || !imported.value) throw new Error('Nothing was imported.');
  const { assets } = imported.value;
  const at = { x: 0, y: 0, w: 9, h: 9, locked: false };
  const scene = (edit: number): Scene => {
    const videos = assets.filter((_, i) => (edit >> i) & 1);
    const items: Item[] = [
      { ...at, id: 'note', type: 'note', name: 'Note', text: `${edit}` },
      ...videos.map(({ id }): Item => ({ ...at, id, type: 'video', name: 'Film', assetId: id })),
    ];
    return {
      colorLibraryId: '',
      version: 1,
      items,
      annotations: [],
      groups: [],
      layers: [],
      camera: { x: 0, y: 0, z: 1 },
    };
  };
  const saved = await board.save(scene(first), true);
  if (!saved.ok) throw new Error(saved.error);
  const goOn = async (edit: number): Promise<void> => {
    const { ok, ...answer } = await board.autosave(scene(edit));
    console.log(ok ? `saved ${edit}` : `failed ${'error' in answer ? answer.error : ''}`);
    return goOn(edit + 1);
  };
  void goOn(first + 1);
}

export async function kill({ app }: Run, victim: 'core' | 'browser'): Promise<void> {
  const { pid = 0 } = app.core;
  const [browser = ''] = readFileSync(`/proc/${pid}/task/${pid}/children`, 'utf8').split(' ');
  process.kill(victim === 'core' ? pid : Number(browser), 'SIGKILL');
  await app.ended;
  await until(() => !existsSync(`/proc/${browser}`));
}

/** Ends the thread that saves just now, and waits until the next edits are saved all the same. */
export async function killWorker(run: Run): Promise<void> {
  run.app.core.send('kill-worker');
  const { saved } = run;
  await until(() => run.saved > saved + 2);
}

const seen = new Set<string>();

/** Reads every file that the run has left and answers the last edit found; fails if one can't be read. */
export async function lastEdit(): Promise<number> {
  const recoveries = join(profile, 'local-recoveries');
  const copies = existsSync(recoveries) ? readdirSync(recoveries).map((name) => join(recoveries, name)) : [];
  const autosave = join(profile, 'recovery.pelliton');
  const files = [boardFile, ...(existsSync(autosave) ? [autosave] : []), ...copies.filter((copy) => !seen.has(copy))];
  for (const file of files) {
    const scene = await openArchive(file, join(folder, 'read'), async (path) => ({
      id: path,
      name: '',
      type: 'video',
      url: '',
    }));
    for (const { assetId } of scene.items)
      if (assetId && readFileSync(assetId).length !== 3_000_000) throw new Error(`${file} has half a medium.`);
    edit = Math.max(edit, Number(scene.items[0]?.text) + 1);
    rmSync(join(folder, 'read'), { recursive: true, force: true });
    seen.add(file);
  }
  return edit - 1;
}

/** Kills the application `rounds` times, and answers what was wrong afterwards. */
export async function torture(rounds: number, log: (line: string) => void = () => {}): Promise<string[]> {
  const faults: string[] = [];
  for (let round = 0; round < rounds; round++) {
    const run = await startRun();
    const victim = (['core', 'browser', 'worker'] as const)[round % 3]!;
    await wait(Math.random() * 1500);
    if (victim === 'worker') await killWorker(run);
    await kill(run, victim === 'browser' ? 'browser' : 'core');
    const found = await lastEdit().catch((error: Error) => error.message);
    const verdict = typeof found === 'number' && found >= run.saved ? 'ok' : 'LOST';
    const line = `${round + 1}: killed the ${victim} after edit ${run.saved}, found ${found}: ${verdict}`;
    log(line);
    if (verdict === 'LOST') faults.push(line);
  }
  return faults;
}
