// What it costs the disk that a board with 300 MB of media saves itself into a file of its own, where nothing shares
// any bytes with it: for a look around, for an edit, and for a minute of both.

import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { saveArchive } from '../src/boards/core/save-archive.ts';
import type { Item } from '../src/model/scene.ts';
import { startCore } from './app.ts';
import { attach } from './attach.ts';
import { writeFilm } from './film.ts';
import { report } from './measure.ts';
import { board, item } from './small-scene.ts';

/**
 * The variable allows the measurement to be made on another disk than the one with the temporary
 * folder.
 */
const folder = mkdtempSync(join(process.env['QUILLFEN_BENCH_FOLDER'] ?? tmpdir(), 'quillfen-'));
const film = join(folder, 'film.mp4');
const megabytes = 300;
await writeFilm(film, megabytes * 1e6);
/**
 * The note's middle is at 700, 400, where the drags of `edit` begin; the film ends at 400 across
 * and stays clear of them.
 */
const note: Partial<Item> = { type: 'note', text: 'Oak', x: 600, y: 300, w: 200, h: 200 };
const clip: Partial<Item> = { type: 'video', assetId: 'film', x: 0, y: 300, w: 400, h: 300 };
const file = join(folder, 'board.pelliton');
await saveArchive(file, board({ items: [item('clip', clip), item('note', note)] }), () => ({ path: film }));

const { core, port, ended } = await startCore({ profile: join(folder, 'profile') });

/** What the core has written to disks so far, in megabytes. */
const written = (): number =>
  Number(/^write_bytes: (\d+)/m.exec(readFileSync(`/proc/${core.pid}/io`, 'utf8'))![1]) / 1e6;

try {
  const page = await attach(port);
  // Relies on the title beginning with the file's name only when nothing is left to save.
  const saved = async (): Promise<void> => {
    while (!(await page.run(() => document.title)).startsWith('board')) await wait(50);
  };
  /** As long as an edit and its save take. */
  const costOf = async (work: () => Promise<unknown>): Promise<number> => {
    // The counter only grows from the core's start, so the cost is the difference. It is read from
    // `/proc`, which ties this benchmark to Linux.
    const before = written();
    await work();
    // Asked at once, `saved` might answer before the save has even begun.
    await wait(2500);
    await saved();
    await wait(500);
    return written() - before;
  };
  const drag = async (from: number, to: number, button: 'left' | 'middle'): Promise<void> => {
    await page.mouse('Moved', from, 400);
    await page.mouse('Pressed', from, 400, button);
    await page.mouse('Moved', to, 400, button);
    await page.mouse('Released', to, 400, button);
  };
  // Goes 20 to the right and back, so the view ends where it began and the note stays under the
  // next drag.
  const look = async (): Promise<void> => {
    await drag(700, 720, 'middle');
    await drag(720, 700, 'middle');
  };
  // After a move by 20 the note spans 620 to 820, so a drag from 700 still takes hold of it.
  const edit = (by: number) => () => drag(700, 700 + by, 'left');
  // The answer for the file dialog has to be in place before the click that opens it.
  core.send({ rehearse: { dialog: [file] } });
  const opening = await costOf(async () => {
    await page.run(() => document.getElementById('open')!.click());
    await saved();
    await wait(3000);
  });
  // The limit is 315 MB: the media written once, and 5 percent for the rest.
  report(`Written to open a board with ${megabytes} MB of media`, opening, megabytes * 1.05, ' MB');
  report('Written after a look around', await costOf(look), 5, ' MB');
  const first = await costOf(edit(20));
  report('Written after the first edit, which makes the recovery copy', first, megabytes * 1.05, ' MB');
  report('Written after the second edit', await costOf(edit(-20)), 5, ' MB');
  report('Written after another look around', await costOf(look), 5, ' MB');
  let minute = 0;
  // Each round waits at least 3 seconds, so twenty make the minute. The edits alternate between 20
  // and -20, which keeps the note from wandering off; the limit is 630 MB for them together.
  for (let round = 0; round < 20; round++) minute += await costOf(edit(round % 2 ? -20 : 20));
  report('Written in a minute of steady work', minute, megabytes * 2.1, ' MB');
} finally {
  core.kill();
  await ended;
  rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
}
