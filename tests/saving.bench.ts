// Saving, opening and playing a board with a gigabyte of video, in the running application and beside the system's
// own copy of the same bytes.

import { execFile, execFileSync } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { answerOf, startCore } from './app.ts';
import { attach } from './attach.ts';
import { fillMemory, writeFilm } from './film.ts';
import { middle, report } from './measure.ts';

const run = promisify(execFile);
const folder = mkdtempSync(join(process.env['QUILLFEN_BENCH_FOLDER'] ?? tmpdir(), 'quillfen-'));
const film = join(folder, 'film.mp4');
await writeFilm(film, 2 ** 30);

const { core, port, ended } = await startCore({
  profile: join(folder, 'profile'),
  env: { NODE_OPTIONS: `--import ${join(process.cwd(), 'tests/stalls.mjs')}` },
});
const page = await attach(port);
const answerDialog = (path: string) => core.send({ rehearse: { dialog: [path] } });

/** The longest time that the core's thread was busy since the last question. */
async function stall(): Promise<number> {
  core.send('stall');
  for (;;) {
    const [message] = await once(core, 'message');
    if (message.stall !== undefined) return message.stall;
  }
}

/** The most memory that the core has had, in megabytes. */
const memory = () => Number(/VmHWM:\s+(\d+)/.exec(readFileSync(`/proc/${core.pid}/status`, 'utf8'))?.[1]) / 1024;

/** Presses a button and waits for the board to say that it is done, if it says so. Answers the time. */
const press = (button: string, done?: string) =>
  page.run(
    async (button, done) => {
      const toast = document.getElementById('toast')!;
      const start = performance.now();
      const said = new Promise<void>((resolve, reject) => {
        new MutationObserver(() => {
          if (toast.textContent === done) resolve();
          else if (toast.classList.contains('error')) reject(new Error(toast.textContent));
        }).observe(toast, { childList: true });
      });
      document.getElementById(button)!.click();
      if (done) await said;
      return performance.now() - start;
    },
    button,
    done ?? '',
  );

async function saveAll(): Promise<number> {
  const start = performance.now();
  await answerOf(core, 'save-all');
  return performance.now() - start;
}

type Step = { time: number; core: number; page: number };

/** How long some work takes, and how long the core and the page were busy at most meanwhile. */
async function timed(work: () => Promise<number>): Promise<Step> {
  // What the last step has left to the disk is not this one's.
  execFileSync('sync', ['-f', folder]);
  await page.run(() => {
    let last = performance.now();
    const watch = { busy: 0, timer: 0 };
    watch.timer = window.setInterval(() => {
      watch.busy = Math.max(watch.busy, performance.now() - last);
      last = performance.now();
    });
    Object.assign(globalThis, { watch });
  });
  await stall();
  const time = await work();
  const busy = await page.run(() => {
    const { watch } = globalThis as unknown as { watch: { busy: number; timer: number } };
    clearInterval(watch.timer);
    return watch.busy;
  });
  return { time, core: await stall(), page: busy };
}

/** It takes the place of the last one, as the saved board does: to free a gigabyte takes time, too. */
async function copyFilm(): Promise<number> {
  const start = performance.now();
  await run('cp', [film, join(folder, 'copy')]);
  await run('sync', [join(folder, 'copy')]);
  return performance.now() - start;
}

try {
  answerDialog(film);
  await press('import', '1 reference added');
  const before = memory();
  const target = join(folder, 'board.pelliton');
  const rounds: Record<'copy' | 'save' | 'autosave' | 'open' | 'next', Step>[] = [];
  for (let round = 0; round < 5; round++) {
    await fillMemory(folder);
    const copy = await timed(copyFilm);
    answerDialog(target);
    const save = await timed(() => press('save-as', 'Local copy saved.'));
    await press('duplicate');
    // The copy that the first edit makes beside the file.
    const autosave = await timed(() => saveAll());
    // Else the file would get it when the next board opens.
    await press('save', 'Board saved.');
    await fillMemory(folder);
    answerDialog(target);
    const opened = await timed(() => press('open', 'Scene opened.'));
    // Nobody has changed it: there is nothing to write.
    const next = await timed(() => saveAll());
    rounds.push({ copy, save, autosave, open: opened, next });
  }
  for (const measure of ['time', 'core', 'page'] as const) {
    console.log(`${{ time: 'Time', core: 'Core busy at most', page: 'Page busy at most' }[measure]}, in milliseconds`);
    const steps = rounds.map((round) => Object.entries(round).map(([step, measures]) => [step, measures[measure]]));
    console.table(steps.map((row) => Object.fromEntries(row)));
  }

  const ratio = (step: keyof (typeof rounds)[0]) => middle(rounds.map((round) => round[step].time / round.copy.time));
  report('Saving a board with 1 GB of video / copying the video', ratio('save'), 1.5);
  report('Its autosave after an edit, to the recovery copy / copying the video', ratio('autosave'), 1.5);
  report('Opening it / copying the video', ratio('open'), 1.5);
  report('Leaving it again unchanged / copying the video', ratio('next'), 0.1);
  for (const part of ['core', 'page'] as const) {
    const busy = rounds.map(({ save, autosave }) => Math.max(save[part], autosave[part]));
    report(`Longest time that the ${part} was busy while it was saved`, middle(busy), 20, ' ms');
  }
  report('Growth of the memory in use meanwhile', memory() - before, 100, ' MB');

  const seeks = await page.run(async () => {
    const { src } = document.querySelector<HTMLVideoElement>('.reference video')!;
    const times: number[] = [];
    for (let seek = 0; seek < 301; seek++) {
      const start = performance.now();
      const { body } = await fetch(src, { headers: { Range: `bytes=${Math.floor(Math.random() * 2 ** 30)}-` } });
      const reader = body!.getReader();
      await reader.read();
      times.push(performance.now() - start);
      await reader.cancel();
    }
    return times;
  });
  report('First bytes after a seek in a video of 1 GB', middle(seeks), 5, ' ms');
} finally {
  core.kill();
  await ended;
  rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
}
