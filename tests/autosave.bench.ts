// What it costs that a board saves itself after one small edit, in processor time of all the application's processes.

import { mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { saveArchive } from '../src/boards/core/save-archive.ts';
import { startCore } from './app.ts';
import { attach } from './attach.ts';
import { boardL } from './board-l.ts';
import { middle, report } from './measure.ts';

/**
 * Measures a real run of the application on a Linux /proc: it starts the core, opens a board of
 * one free note among all the strokes, and drags that note nine times. used() sums the processor
 * time of the core's process tree, and each round subtracts an idle wait from the stretch after
 * the drag.
 */
const folder = mkdtempSync(join(process.env['QUILLFEN_BENCH_FOLDER'] ?? tmpdir(), 'quillfen-'));
const full = boardL();
const [note] = full.items.filter(({ type }) => type === 'note');
/**
 * The first note is item 0, which boardL() locks and puts in a group, so both are undone here to
 * let it be dragged.
 */
const scene = { ...full, items: [{ ...note!, x: 600, y: 300, groupId: null, locked: false }], groups: [] };
scene.layers = full.layers.filter(({ id }) => id === note!.layerId);
const file = join(folder, 'board.pelliton');
await saveArchive(file, scene, () => undefined);

const { core, port, ended } = await startCore({ profile: join(folder, 'profile') });

/** How long the core and all that it has started have worked, in milliseconds. */
function used(): number {
  const of = new Map<number, { parent: number; work: number }>();
  for (const id of readdirSync('/proc').filter((name) => /^\d+$/.test(name)))
    try {
      // The greedy match cuts through the last ") ", since a process name may itself hold spaces
      // and brackets. Then index 1 is the parent, and 11 and 12 are user and system time in ticks
      // of 10 ms.
      const fields = readFileSync(`/proc/${id}/stat`, 'utf8')
        .replace(/^.*\) /s, '')
        .split(' ')
        .map(Number);
      of.set(Number(id), { parent: fields[1]!, work: (fields[11]! + fields[12]!) * 10 });
    } catch {
      // It has ended meanwhile.
    }
  // Climbs from parent to parent; a chain that leaves the map without meeting the core counts as
  // foreign.
  const isOurs = (id: number): boolean => id === core.pid || (of.has(id) && isOurs(of.get(id)!.parent));
  return [...of].reduce((sum, [id, process]) => sum + (isOurs(id) ? process.work : 0), 0);
}

try {
  const page = await attach(port);
  const saved = async (): Promise<void> => {
    while (!(await page.run(() => document.title)).startsWith('board')) await wait(50);
  };
  core.send({ rehearse: { dialog: [file] } });
  await page.run(() => document.getElementById('open')!.click());
  await saved();
  await wait(5000);
  const works: number[] = [];
  for (let round = 0; round < 9; round++) {
    const start = used();
    // As long as an edit and its save take.
    await wait(3000);
    const idle = used() - start;
    const by = round % 2 ? -20 : 20;
    await page.mouse('Moved', 700, 400);
    await page.mouse('Pressed', 700, 400, 'left');
    await page.mouse('Moved', 700 + by, 400 + by, 'left');
    await page.mouse('Released', 700 + by, 400 + by, 'left');
    const before = used();
    // The title may not show the edit yet, and saved() would then return at once.
    await wait(1000);
    await saved();
    await wait(2000);
    works.push(used() - before - idle);
  }
  report('Work of an autosave after one edit beside 2000 strokes', middle(works), 500, ' ms');
} finally {
  core.kill();
  // The folder goes after the processes that use it.
  await ended;
  rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
}
