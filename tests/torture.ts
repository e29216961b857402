// Works on a board with pictures in the running application, and kills it, its browser or its save worker at any
// moment. What the last finished autosave held must be there afterwards, in the board's file or in a recovery copy,
// and no file may be half written.

import { execFileSync } from 'node:child_process';
import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import sharp from 'sharp';
import { openArchive } from '../src/boards/core/open-archive.ts';
import { type App, startApp, until } from './app.ts';

const folder = mkdtempSync(join(tmpdir(), 'quillfen-'));
const boards = join(folder, 'boards');
const profile = join(folder, 'profile');
const boardFile = join(boards, 'board.pelliton');
const faults = join(folder, 'faults');
mkdirSync(boards);

/** Pictures of a megabyte each, which nothing can make smaller. */
const pictures = ['a', 'b', 'c'].map((name) => join(folder, `${name}.png`));
for (const path of pictures)
  await sharp({
    create: { width: 600, height: 600, channels: 3, background: 'black', noise: { type: 'gaussian', sigma: 60 } },
  }).toFile(path);
const bytes = pictures.map((path) => readFileSync(path));

export async function clearTorture(): Promise<void> {
  await running?.stop();
  rmSync(folder, { recursive: true, force: true, maxRetries: 10 });
}

/** From now on what is written to the board's folder, or to the profile, fails with the code; none heals it. */
export const breakDisk = (code: string, where: 'boards' | 'profile' = 'boards'): void =>
  writeFileSync(faults, code && `${code} ${join(folder, where)}`);

/** The application at work: a note with the next number comes onto the board again and again. */
export type Run = {
  app: App;
  /** The last note in the last save that was finished. */
  saved: number;
  /** What the board has complained of last. */
  failure: string;
};

/** The last note that was written, in this run or an earlier one. */
let last = 0;
let running: App | undefined;

export async function startRun(): Promise<Run> {
  breakDisk('');
  // It still holds the profile if a check has failed.
  await running?.stop();
  const app = await startApp({
    profile,
    env: {
      NODE_OPTIONS: `--import ${join(process.cwd(), 'tests/faults.mjs')}`,
      QUILLFEN_FAULTS: faults,
      // Takes the lock of its profile, as an ordinary start does.
      QUILLFEN_TEST_USER_VIEW: '1',
    },
  });
  running = app;
  const run: Run = { app, saved: 0, failure: '' };
  app.core.on('message', ({ saved }: { saved?: number }) => {
    run.saved = saved ?? run.saved;
  });
  app.page.on('console', (message) => {
    run.failure = message.text();
  });
  await app.page.evaluate(() => {
    const toast = document.getElementById('toast')!;
    const report = () => toast.classList.contains('error') && console.log(toast.textContent);
    new MutationObserver(report).observe(toast, { childList: true });
  });
  const known = existsSync(boardFile);
  app.answerDialog([boardFile]);
  await app.page.keyboard.press(known ? 'Control+o' : 'Control+Shift+s');
  // It asks if it was killed before the file had all.
  if (known) app.answerBox('Open with them').catch(() => {});
  await app.page.waitForFunction(() => document.title === 'board.pelliton - Quillfen');
  await app.page.keyboard.press('Control+a');
  await app.page.keyboard.press('Delete');
  app.answerDialog(pictures.filter(() => Math.random() < 0.6));
  await app.page.keyboard.press('Control+i');
  void write(app);
  return run;
}

async function write(app: App): Promise<void> {
  // A key that is pressed when the application dies comes to nothing.
  while (app.core.connected) {
    await app.setClipboard({ formats: { 'text/plain': `${++last}` } }).catch(() => {});
    await app.page.keyboard.press('Control+v').catch(() => {});
    await wait(Math.random() * 100);
  }
}

export async function kill({ app }: Run, victim: 'core' | 'browser'): Promise<void> {
  const { pid = 0 } = app.core;
  const [browser = ''] = readFileSync(`/proc/${pid}/task/${pid}/children`, 'utf8').split(' ');
  process.kill(victim === 'core' ? pid : Number(browser), 'SIGKILL');
  await app.ended;
  await until(() => !existsSync(`/proc/${browser}`));
}

/** Ends the thread that saves just now, and waits until what was written since is saved all the same. */
export async function killWorker(run: Run): Promise<void> {
  run.app.core.send('kill-worker');
  const written = last;
  await until(() => run.saved > written);
}

/** Nothing reaches the browser any more: what was written is saved all the same, and the application ends by itself. */
async function cutLine({ app }: Run): Promise<void> {
  // The last ones may still be on their way onto the board.
  const written = last - 3;
  app.core.send('cut-line');
  await app.ended;
  const found = await lastNote();
  if (found < written) throw new Error(`Note ${written} was not saved when the line was cut, only ${found}.`);
}

/** Builds anew beside the running application, more often than the last build stays by itself. */
async function replaceBuild(run: Run): Promise<void> {
  for (let times = 0; times < 3; times++) execFileSync(process.execPath, ['scripts/build.mjs']);
  const written = last;
  await until(() => run.saved > written);
}

/** What happens before the application is killed. */
const accidents = { core: undefined, browser: undefined, worker: killWorker, line: cutLine, build: replaceBuild };
type Accident = keyof typeof accidents;

/** The last note in a board's file; fails if that can't be read. */
export async function noteIn(file = boardFile): Promise<number> {
  const unpacked = join(folder, 'unpacked');
  const { items } = await openArchive(file, unpacked, async (path) => ({ id: path, name: '', type: 'image', url: '' }));
  for (const { assetId } of items)
    if (assetId && !bytes.some((picture) => picture.equals(readFileSync(assetId))))
      throw new Error(`${file} has a damaged picture.`);
  rmSync(unpacked, { recursive: true, force: true });
  return Math.max(0, ...items.map(({ text }) => Number(text ?? 0)));
}

const seen = new Set<string>();

/** The last note in all the files that the application has left. */
export async function lastNote(): Promise<number> {
  const recoveries = join(profile, 'local-recoveries');
  const copies = existsSync(recoveries) ? readdirSync(recoveries).map((name) => join(recoveries, name)) : [];
  const autosave = join(profile, 'recovery.pelliton');
  let found = await noteIn();
  for (const file of existsSync(autosave) ? [autosave, ...copies] : copies) {
    if (!seen.has(file)) found = Math.max(found, await noteIn(file));
    if (file !== autosave) seen.add(file);
  }
  return found;
}

/** Kills the application `rounds` times, and answers what was wrong afterwards. */
export async function torture(
  rounds: number,
  log: (line: string) => void = () => {},
  victims: readonly Accident[] = ['core', 'browser', 'worker', 'line'],
): Promise<string[]> {
  const faults: string[] = [];
  for (let round = 0; round < rounds; round++) {
    const run = await startRun();
    const victim = victims[round % victims.length]!;
    await wait(500 + Math.random() * 5000);
    await accidents[victim]?.(run);
    if (victim !== 'line') await kill(run, victim === 'browser' ? 'browser' : 'core');
    const found = await lastNote().catch((error: Error) => error.message);
    const verdict = typeof found === 'number' && found >= run.saved ? 'ok' : 'LOST';
    const line = `${round + 1}: ${victim} after note ${last}, ${run.saved} saved, ${found} found: ${verdict}`;
    log(line);
    if (verdict === 'LOST') faults.push(line);
  }
  return faults;
}
