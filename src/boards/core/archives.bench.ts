// What boards with a gigabyte of media cost on disk, against the system's own copy of the same bytes. Both sides
// wait until the disk has everything.

import { execFileSync } from 'node:child_process';
import { mkdir, mkdtemp, open, readdir, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fillMemory } from '../../../tests/film.ts';
import { middle, report } from '../../../tests/measure.ts';
import type { Item, Scene } from '../../model/scene.ts';
import type { EarlierSaves } from './archive-versions.ts';
import { openArchive } from './open-archive.ts';
import { saveArchives } from './save-archive.ts';

/**
 * Everything written here lies under this folder, so one removal at the end clears it. The
 * variable can choose another disk, but must name a folder that exists: mkdtemp creates only the
 * last part.
 */
const folder = await mkdtemp(join(process.env['QUILLFEN_BENCH_FOLDER'] ?? tmpdir(), 'quillfen-'));
const profile = join(folder, 'profile');
const rounds = 5;

/** Random bytes, which no disk can shrink. */
async function media(name: string, count: number, size: number): Promise<string[]> {
  await mkdir(join(folder, name));
  const block = new Uint8Array(size);
  // getRandomValues refuses more than 65,536 bytes a call, so the block is filled in slices: 256
  // of them for 2 ** 24 bytes.
  for (let at = 0; at < size; at += 65_536) crypto.getRandomValues(block.subarray(at, at + 65_536));
  return Promise.all(
    Array.from({ length: count }, async (_, i) => {
      const path = join(folder, name, `${i}.mp4`);
      const file = await open(path, 'w');
      // The one video gets the same block 2 ** 30 / 2 ** 24 / 1 = 64 times.
      for (let part = 0; part < 2 ** 30 / size / count; part++) await file.write(block);
      // Otherwise the disk could still be busy with these files while the first work is timed.
      await file.sync();
      await file.close();
      return path;
    }),
  );
}

/**
 * The path itself serves as the asset's id, so the saves below find a file with `(path) => ({ path
 * })` and need no registered assets.
 */
const scene = (files: string[]): Scene => ({
  colorLibraryId: '',
  version: 1,
  items: files.map(
    (assetId, i): Item => ({ id: `${i}`, type: 'video', name: 'Film', x: i, y: 0, w: 9, h: 9, locked: false, assetId }),
  ),
  annotations: [],
  groups: [],
  layers: [],
  camera: { x: 0, y: 0, z: 1 },
});

/** Medians in milliseconds, the works taking turns. */
async function compare(works: Record<string, () => Promise<unknown>>): Promise<Record<string, number>> {
  const times = Object.keys(works).map((): number[] => []);
  // Rounds are the outer loop, so a disk that slows down meanwhile slows all the works and not
  // just the last.
  for (let round = 0; round < rounds; round++)
    for (const [i, work] of Object.values(works).entries()) {
      await fillMemory(folder);
      const start = performance.now();
      await work();
      times[i]!.push(performance.now() - start);
    }
  return Object.fromEntries(Object.keys(works).map((name, i) => [name, middle(times[i]!)]));
}

try {
  await mkdir(profile);
  for (const [name, count, size] of [
    ['one video', 1, 2 ** 24],
    ['1000 pictures', 1000, 2 ** 20],
  ] as const) {
    const files = await media(name, count, size);
    const board = scene(files);
    // `save` writes this before `open` first reads it, so the order of the works below matters.
    const file = join(folder, 'board.pelliton');
    const copy = join(folder, 'copy');
    const register = async (path: string) => ({ id: path, name: '', type: 'video' as const, url: '' });
    const recovery = join(profile, 'recovery.pelliton');
    const earlier: EarlierSaves = { ours: [recovery], archives: [] };
    // Untimed, so that the recovery archive is there before the first `autosave`.
    await saveArchives([recovery], board, (path) => ({ path }), earlier);
    const times = await compare({
      copy: async () => {
        execFileSync('cp', ['-r', join(folder, name), copy]);
        execFileSync(
          'sync',
          (await readdir(copy)).map((file) => join(copy, file)),
        );
        // The next round needs the name free: `cp -r` into a folder that exists would put the
        // files one level deeper.
        await rm(copy, { recursive: true });
      },
      save: () => saveArchives([file], board, (path) => ({ path }), { archives: [] }),
      open: async () => {
        await openArchive(file, copy, register);
        await rm(copy, { recursive: true });
      },
      autosave: () => saveArchives([recovery], board, (path) => ({ path }), earlier),
      both: () => saveArchives([recovery, file], board, (path) => ({ path }), earlier),
    });
    console.log(name, times);
    // If `copy` takes 1000 ms and `save` 1200, this reports 1.2 beside the 1.5. A ratio depends
    // less on the disk than the times do.
    report(`Saving 1 GB, ${name} / copying the files`, times['save']! / times['copy']!, 1.5);
    report(`Opening it / copying the files`, times['open']! / times['copy']!, 1.5);
    report(`Autosave of an untitled board, media unchanged / copying`, times['autosave']! / times['copy']!, 0.1);
    report(`Autosave of a board with a file elsewhere / copying`, times['both']! / times['copy']!, 1.1);
  }
} finally {
  await rm(folder, { recursive: true });
}
