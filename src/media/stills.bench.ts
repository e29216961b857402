// How long it takes until a board of 2000 photographs shows all of them: the first time, when a still of each has to be
// made, and later, beside a plain page that shows the same stills.

import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import sharp from 'sharp';
import { startCore } from '../../tests/app.ts';
import { type AttachedPage, attach } from '../../tests/attach.ts';
import { startDesktop } from '../../tests/desktop.ts';
import { openFloor } from '../../tests/floor-page.ts';
import { middle, report } from '../../tests/measure.ts';
import { saveArchive } from '../boards/core/save-archive.ts';
import type { Item, Scene } from '../model/scene.ts';
import { stillStore } from './core/stills.ts';

const count = 2000;
const columns = 50;
/**
 * The 50 columns of 520 take 1300 pixels at this zoom and the 40 rows of 360 take 720, so the
 * whole board can be in view at once, with each picture 25 pixels wide.
 */
const zoom = 0.05;

/**
 * Holds the photographs, the board and the profile, and is removed at the end.
 */
const folder = mkdtempSync(join(process.env['QUILLFEN_BENCH_FOLDER'] ?? tmpdir(), 'quillfen-'));

/** Of 24 megapixels each, and no two the same to the application. */
async function makePhotographs(): Promise<string[]> {
  const noise = { type: 'gaussian', mean: 128, sigma: 40 } as const;
  const originals: Buffer[] = [];
  // Twelve encodings serve for all 2000 files. The factors in the tint give each its own colour:
  // the ninth has a red of 296 % 256 = 40.
  for (let at = 0; at < 12; at++) {
    const small = await sharp({ create: { width: 300, height: 200, channels: 3, background: 'white', noise } })
      .tint({ r: (at * 37) % 256, g: 120, b: (at * 91) % 256 })
      .png()
      .toBuffer();
    originals.push(await sharp(small).resize(6000, 4000).jpeg({ quality: 40 }).toBuffer());
  }
  return Array.from({ length: count }, (_, at) => {
    const path = join(folder, `${at}.jpg`);
    // Decoders stop at the end of the JPEG, so the nine bytes after it change the content of the
    // file but not the picture.
    writeFileSync(path, Buffer.concat([originals[at % originals.length]!, Buffer.from(String(at).padStart(9))]));
    return path;
  });
}

function boardOf(files: readonly string[]): Scene {
  const items = files.map((path, at): Item => {
    const place = { x: (at % columns) * 520, y: Math.floor(at / columns) * 360, w: 500, h: 333 };
    // The path of the file serves as the id of its asset, which is how the archive finds the file
    // when it is saved.
    return { id: `${at}`, type: 'image', name: `${at}.jpg`, assetId: path, locked: false, ...place };
  });
  const camera = { x: 30, y: 80, z: zoom };
  return { colorLibraryId: '', version: 1, items, annotations: [], groups: [], layers: [], camera };
}

/** Has the page find out how long its pictures take, from when they have their places until each of them shows. */
const watch = (page: AttachedPage): Promise<void> =>
  page.run((count) => {
    let start = 0;
    const shown = new Promise<number>((done) => {
      const look = (now: number): void => {
        const images = [...document.querySelectorAll<HTMLImageElement>('#world img[src]')];
        const isDone = images.length === count && images.every((image) => image.complete);
        // The clock starts when places are there but not all pictures. Without the second
        // condition it would start too early in the plain page, where all are complete until their
        // addresses change.
        if (!start && !isDone && document.querySelector('.reference, #world > img')) start = now;
        // A complete picture isn't painted yet, so the time runs until the next frame.
        if (start && isDone) requestAnimationFrame((end) => done(end - start));
        else requestAnimationFrame(look);
      };
      requestAnimationFrame(look);
    });
    // Left in the page for `shown` to fetch, so that what starts the loading can be done in
    // between.
    Object.assign(globalThis, { shown });
  }, count);

/** In milliseconds. */
const shown = (page: AttachedPage): Promise<number> =>
  page.run(() => (globalThis as unknown as { shown: Promise<number> }).shown);

const desktop = process.platform === 'linux' ? await startDesktop() : undefined;
const files = await makePhotographs();
const file = join(folder, 'board.pelliton');
await saveArchive(file, boardOf(files), (path) => ({ path }));
/**
 * Shared by all starts: the later ones find the stills that the first has made.
 */
const profile = join(folder, 'profile');

/** Each time in an application that has just been started. */
async function opened(): Promise<number> {
  const { core, ended, port } = await startCore({ profile, ...(desktop && { display: desktop.display }) });
  const page = await attach(port);
  // The answer to the file dialog has to be there before the click that opens it, and so does the
  // watch.
  core.send({ rehearse: { dialog: [file] } });
  await watch(page);
  await page.run(() => document.getElementById('open')!.click());
  const time = await shown(page);
  core.kill();
  // The next start uses the same profile, so this one must be gone.
  await ended;
  return time;
}

// Has to be the first start of all, while the profile holds no stills.
report(`${count} new photographs until all show`, (await opened()) / 1000, 60, ' s');

/**
 * The same folder that the application keeps its stills in. At 25 pixels a picture, the smallest
 * size of 100 is enough.
 */
const stills = stillStore(join(profile, 'media-cache', 'stills'));
const pictures = await Promise.all(files.map((path) => stills.of(path, 100)));
const items = boardOf(files).items.map(({ x, y, w, h }, at) => ({ x, y, w, h, picture: pictures[at]! }));
const floor = await openFloor({ items, camera: { x: 30, y: 80, z: zoom } }, desktop?.display);
// Gives the first loading time to end: while pictures are still coming, the clock would start
// before the reload.
await wait(3000);
async function reloaded(): Promise<number> {
  await watch(floor.page);
  await floor.page.run(() => {
    // A new query makes each address new to the browser, so that it can't show the picture it
    // already has. The old query is cut off first.
    for (const image of document.images) image.src = `${image.src.replace(/\?.*/, '')}?${performance.now()}`;
  });
  return shown(floor.page);
}
const times: number[][] = [];
// Both pages take turns, so that a slow spell of the machine doesn't fall on one alone.
for (let round = 0; round < 3; round++) times.push([await opened(), await reloaded()]);
await floor.stop();
const [ours, plain] = [0, 1].map((page) => middle(times.map((both) => both[page]!)));
console.log(`Later: ${ours!.toFixed()} / ${plain!.toFixed()} ms`);
report('The same photographs later: ours / plain', ours! / plain!, 1.3);

// Files of a process that has just ended can be held for a moment, hence the retries.
rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
process.exit();
