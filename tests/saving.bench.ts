// Saving, opening and playing a board with a gigabyte of media in the running application.

import { execFileSync } from 'node:child_process';
import { mkdtempSync, rmSync } from 'node:fs';
import { open } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Item, Scene } from '../src/model/scene.ts';
import { startApp } from './app.ts';
import { middle, report } from './measure.ts';

const folder = mkdtempSync(join(tmpdir(), 'quillfen-'));
const film = join(folder, 'film.mp4');
const file = await open(film, 'w');
const block = Buffer.alloc(2 ** 24);
for (let at = 0; at < block.length; at += 65_536) crypto.getRandomValues(block.subarray(at, at + 65_536));
for (let part = 0; part < 64; part++) await file.write(block);
await file.sync();
await file.close();

const app = await startApp();
try {
  const { page } = app;
  const target = join(folder, 'board.pelliton');
  const scene = (assetId: string): Scene => ({
    colorLibraryId: '',
    version: 1,
    items: [{ id: 'a', type: 'video', name: 'Film', x: 0, y: 0, w: 9, h: 9, locked: false, assetId } satisfies Item],
    annotations: [],
    groups: [],
    layers: [],
    camera: { x: 0, y: 0, z: 1 },
  });
  const imported = await page.evaluate((path) => board.importFiles([path]), film);
  if (!imported.ok || !imported.value) throw new Error('Nothing was imported.');
  const [asset] = imported.value.assets;

  /** Does the work in the page; answers how long it took, and how long the core and the page were busy at most. */
  const timed = (work: 'save' | 'autosave' | 'open') =>
    page.evaluate(
      async ([work, scene]) => {
        let isDone = false;
        let core = 0;
        let frame = 0;
        const ping = async (): Promise<void> => {
          const start = performance.now();
          await board.recentBoards();
          core = Math.max(core, performance.now() - start);
          if (!isDone) return ping();
        };
        let last = performance.now();
        const tick = setInterval(() => {
          frame = Math.max(frame, performance.now() - last);
          last = performance.now();
        });
        const pinging = ping();
        const start = performance.now();
        const answer = await (work === 'save'
          ? board.save(scene, true)
          : work === 'open'
            ? board.open()
            : board.autosave(scene));
        const time = performance.now() - start;
        isDone = true;
        clearInterval(tick);
        await pinging;
        if (!answer.ok) throw new Error(answer.error);
        board.dirty(false);
        return { time, core, frame };
      },
      [work, scene(asset!.id)] as const,
    );

  const rounds: Record<'copy' | 'save' | 'open' | 'autosave' | 'core' | 'frame', number>[] = [];
  for (let round = 0; round < 5; round++) {
    const start = performance.now();
    execFileSync('cp', [film, join(folder, 'copy')]);
    execFileSync('sync', [join(folder, 'copy')]);
    const copy = performance.now() - start;
    rmSync(join(folder, 'copy'));
    app.answerDialog([target]);
    const save = await timed('save');
    const autosave = await timed('autosave');
    app.answerDialog([target]);
    const opened = await timed('open');
    const core = Math.max(save.core, autosave.core, opened.core);
    const frame = Math.max(save.frame, autosave.frame, opened.frame);
    rounds.push({ copy, save: save.time, autosave: autosave.time, open: opened.time, core, frame });
  }
  console.table(rounds);
  const median = (of: (round: (typeof rounds)[number]) => number) => middle(rounds.map(of));
  report(
    'Saving a board with 1 GB / copying the media',
    median(({ save, copy }) => save / copy),
    1.5,
  );
  report(
    'Autosave of it, to two files / copying the media',
    median(({ autosave, copy }) => autosave / copy),
    1.5,
  );
  report(
    'Opening it / copying the media',
    median(({ open, copy }) => open / copy),
    1.5,
  );
  report(
    'Longest time that the core was held up meanwhile',
    median(({ core }) => core),
    20,
    ' ms',
  );
  report(
    'Longest time that the page was held up meanwhile',
    median(({ frame }) => frame),
    20,
    ' ms',
  );

  const seeks = await page.evaluate(async (id) => {
    const secret = (window as unknown as { __quillfenSecret: string }).__quillfenSecret;
    const times: number[] = [];
    for (let seek = 0; seek < 101; seek++) {
      const start = performance.now();
      const headers = { Range: `bytes=${Math.floor(Math.random() * 2 ** 30)}-` };
      const answer = await fetch(`http://pelmedia.localhost/${secret}/asset/${id}`, { headers });
      const reader = answer.body!.getReader();
      await reader.read();
      times.push(performance.now() - start);
      await reader.cancel();
    }
    return times.sort((a, b) => a - b)[50]!;
  }, asset!.id);
  report('First bytes after a seek in a video of 1 GB', seeks, 5, ' ms');
} finally {
  await app.stop();
  rmSync(folder, { recursive: true, force: true });
}
