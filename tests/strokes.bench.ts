// How long a board of 500 pictures takes until they show, without drawings and beside 2000 long strokes.

import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import sharp from 'sharp';
import { saveArchive } from '../src/boards/core/save-archive.ts';
import type { Item } from '../src/model/scene.ts';
import { startCore } from './app.ts';
import { attach } from './attach.ts';
import { boardL } from './board-l.ts';
import { middle, report } from './measure.ts';
import { item } from './small-scene.ts';

/**
 * Pictures, boards and the core's profile lie together in here, so that one removal at the end
 * takes them along.
 */
const folder = mkdtempSync(join(process.env['QUILLFEN_BENCH_FOLDER'] ?? tmpdir(), 'quillfen-'));
const count = 500;
const paths = await Promise.all(
  Array.from({ length: count }, async (_, at) => {
    const path = join(folder, `${at}.jpg`);
    // Red and green both repeat after 256 pictures: picture 300 gets red 44 and green 52, the same
    // as picture 44.
    const background = { r: at % 256, g: (at * 7) % 256, b: 90 };
    await sharp({ create: { width: 1200, height: 800, channels: 3, background } }).toFile(path);
    return path;
  }),
);
/**
 * Twenty-five to a row, in steps of 50 by 40: picture 499 lies in column 24 of row 19, at 1200 and
 * 760. At 45 by 30 none covers another.
 */
const items = paths.map(
  (_, at): Item =>
    item(`p${at}`, { type: 'image', assetId: `a${at}`, x: (at % 25) * 50, y: Math.floor(at / 25) * 40, w: 45, h: 30 }),
);
const assetOf = (id: string) => {
  const at = Number(id.slice(1));
  return { id, name: `${at}.jpg`, type: 'image' as const, path: paths[at]! };
};
const { annotations } = boardL();
/**
 * The place in this list is carried on: board 0 has no drawings, board 1 has them, and `times`
 * below keeps that order.
 */
const files = await Promise.all(
  [[], annotations].map(async (drawings, at) => {
    const file = join(folder, `board${at}.pelliton`);
    const scene = {
      version: 1 as const,
      items,
      annotations: drawings,
      groups: [],
      layers: [],
      camera: { x: 60, y: 60, z: 1 },
    };
    await saveArchive(file, { ...scene, colorLibraryId: `library${at}` }, assetOf);
    return file;
  }),
);

const { core, port, ended } = await startCore({ profile: join(folder, 'profile') });
try {
  const page = await attach(port);
  /** Resolves with the time until all pictures of the board have their stills. */
  const opened = async (file: string): Promise<number> => {
    // The last board's pictures must be gone before the next one opens, or they would be counted
    // as its own.
    await page.run(() => document.getElementById('new')!.click());
    while ((await page.run(() => document.querySelectorAll('.reference img').length)) > 0) await wait(50);
    await wait(1500);
    core.send({ rehearse: { dialog: [file] } });
    // The clock runs inside the page and starts right before the click, so the way from the test
    // to the page isn't measured.
    return page.run(
      (count: number) =>
        new Promise<number>((done) => {
          const start = performance.now();
          document.getElementById('open')!.click();
          const look = (): void => {
            // A picture that failed to load is `complete` too, hence the look at its natural
            // width. The number is compared because `every` is true of an empty list.
            const images = [...document.querySelectorAll<HTMLImageElement>('.reference img')];
            const isThere =
              images.length === count && images.every((image) => image.complete && image.naturalWidth > 0);
            if (isThere) done(performance.now() - start);
            else requestAnimationFrame(look);
          };
          look();
        }),
      count,
    );
  };
  // Both boards are opened once uncounted, so that what is slow only the first time stays out of
  // the result.
  for (const file of files) await opened(file);
  const times: [number[], number[]] = [[], []];
  for (let round = 0; round < 5; round++) for (const [at, file] of files.entries()) times[at]!.push(await opened(file));
  report('500 pictures show after', middle(times[0]), 700, ' ms');
  report('500 pictures beside 2000 strokes show after', middle(times[1]), 700, ' ms');
} finally {
  // The core has to have ended before its profile is removed with the folder.
  core.kill();
  await ended;
  rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
}
