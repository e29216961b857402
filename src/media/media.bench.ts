// A tour over a board of 500 photographs, 100 animated GIFs and 50 videos in the running application's window, beside a
// page that shows the same previews as plain elements: faster than that, the browser can't be.

import { execFileSync } from 'node:child_process';
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import sharp from 'sharp';
import { startCore } from '../../tests/app.ts';
import { attach } from '../../tests/attach.ts';
import { startDesktop } from '../../tests/desktop.ts';
import { type FloorItem, openFloor } from '../../tests/floor-page.ts';
import { type Frames, framesDuring, panAround } from '../../tests/frames.ts';
import { median, middle, report } from '../../tests/measure.ts';
import type { Asset, Item, Scene } from '../model/scene.ts';
import { stillStore } from './core/stills.ts';
import { ResourceManager } from './page/resource-manager.ts';

const counts = { jpg: 500, gif: 100, mp4: 50 };
const zooms = [0.12, 0.4, 1];

const folder = mkdtempSync(join(tmpdir(), 'quillfen-'));
const inFolder = (name: string): string => join(folder, name);

async function photograph(at: number): Promise<Buffer> {
  const noise = { type: 'gaussian', mean: 128, sigma: 40 } as const;
  const create = { width: 600, height: 400, channels: 3, background: 'white', noise } as const;
  const small = await sharp({ create })
    .tint({ r: (at * 37) % 256, g: 120, b: (at * 91) % 256 })
    .png()
    .toBuffer();
  return sharp(small).resize(6000, 4000).jpeg().toBuffer();
}

function film(name: string, ...how: string[]): Buffer {
  const source = ['-f', 'lavfi', '-i', 'testsrc2=size=1280x720:rate=25'];
  execFileSync('ffmpeg', ['-loglevel', 'error', ...source, ...how, inFolder(name)]);
  return readFileSync(inFolder(name));
}

/** Copies of a few files, each with an end of its own, so that no two are the same to the application. */
async function makeFiles(): Promise<string[]> {
  const originals = {
    jpg: await Promise.all([1, 2, 3, 4, 5, 6].map(photograph)),
    gif: [film('moving.gif', '-t', '2', '-vf', 'fps=10,scale=480:-1')],
    mp4: [film('film.mp4', '-t', '8', '-pix_fmt', 'yuv420p')],
  };
  return Object.entries(originals).flatMap(([kind, files]) =>
    Array.from({ length: counts[kind as keyof typeof counts] }, (_, at) => {
      const path = inFolder(`${at}.${kind}`);
      const end = Buffer.from(String(at).padStart(7));
      // A film ends in a part that players skip.
      const part = kind === 'mp4' ? [Buffer.from([0, 0, 0, 15]), Buffer.from('free')] : [];
      writeFileSync(path, Buffer.concat([files[at % files.length]!, ...part, end]));
      return path;
    }),
  );
}

/** Strewn over the board, the same way each time. */
function boardOf(assets: readonly Asset[]): Scene {
  const items = assets.map((_, at): Item => {
    const { id, type, name } = assets[(at * 401) % assets.length]!;
    const place = { x: (at % 26) * 560, y: Math.floor(at / 26) * 400, w: 500, h: 333 };
    return { id, type, name, assetId: id, locked: false, ...place };
  });
  const camera = { x: 0, y: 0, z: zooms[0]! };
  return { colorLibraryId: '', version: 1, items, annotations: [], groups: [], layers: [], camera };
}

/** One pass over the media of the largest board, all in view, while the camera moves. */
function planning(): number {
  Object.assign(globalThis, { window: globalThis, devicePixelRatio: 1 });
  const assets = Array.from({ length: 5000 }, (_, at): Asset => ({ id: `${at}`, type: 'image', name: '', url: '' }));
  const scene = boardOf(assets);
  const view = { scene, width: 1360, height: 900, selected: new Set<string>(), focus: undefined, hidden: () => false };
  const camera = { x: 0, y: 0, z: 0.01 };
  const budget = new ResourceManager(
    () => ({ ...view, camera }),
    { refresh() {}, setActive() {} },
    () => {},
  );
  for (const item of scene.items) budget.join({ item, holds: 'none', show() {} });
  return median(
    () => budget.refresh(),
    () => camera.x--,
  );
}
report('Planning 5000 media', planning(), 4, ' ms');

const desktop = process.platform === 'linux' ? await startDesktop() : undefined;
const profile = inFolder('profile');
const { core, ended, port } = await startCore({ profile, ...(desktop && { display: desktop.display }) });
const ours = await attach(port);
// The other page's window takes the focus, and media would rest without it.
await ours.send('Emulation.setFocusEmulationEnabled', { enabled: true });
await ours.run(() => dispatchEvent(new Event('focus')));

const files = await makeFiles();
const assets = await ours.run(async (paths) => {
  const answer = await board.importFiles(paths);
  return answer.ok ? answer.value!.assets : [];
}, files);
const scene = boardOf(assets);
const dialog = [inFolder('board.pelliton')];
core.send({ rehearse: { dialog } });
await ours.run(async (text) => {
  await board.save(JSON.parse(text), true);
  // It went past the page, whose own board is empty: opening would first save that over it.
  board.dirty(false);
}, JSON.stringify(scene));
core.send({ rehearse: { dialog } });
await ours.run(() => document.getElementById('open')!.click());

/** Waits until what the view asks for is there, and nothing more comes. */
async function settled(): Promise<void> {
  const count = (): Promise<number> =>
    ours.run(() => {
      const loading = [...document.querySelectorAll<HTMLImageElement>('.reference img[src]')];
      return loading.every((image) => image.complete) ? loading.length : 0;
    });
  for (let [before, now] = [0, 0]; !now || now !== before; ) {
    await wait(1000);
    [before, now] = [now, await count()];
  }
}

const memory = (): Promise<number> => ours.run(async () => (await board.memory()).bytes / 2 ** 20);

const stills = stillStore(join(profile, 'media-cache', 'stills'));
const poster = inFolder('poster.jpg');
execFileSync('ffmpeg', ['-loglevel', 'error', '-ss', '2', '-i', inFolder('film.mp4'), '-frames:v', '1', poster]);

/** What the board shows now, as files of the same sizes. */
async function previews(): Promise<FloorItem[]> {
  const shown = await ours.run(() =>
    [...document.querySelectorAll<HTMLElement>('.reference')].flatMap((element) => {
      const media = element.querySelector<HTMLElement>(':scope > .media');
      const source = media instanceof HTMLVideoElement ? media.poster : media?.getAttribute('src');
      const isStill = media instanceof HTMLImageElement && /^data:|fit=/.test(source ?? '');
      const still = isStill && Math.max(media.naturalWidth, media.naturalHeight);
      return source || still ? [{ id: element.dataset['id'], still }] : [];
    }),
  );
  return Promise.all(
    shown.map(async ({ id, still }) => {
      const { x, y, w, h, type, name } = scene.items.find((item) => item.id === id)!;
      const file = type === 'video' ? poster : inFolder(name);
      return { x, y, w, h, picture: (still && (await stills.of(file, still))) || file };
    }),
  );
}

await settled();
const first = await memory();

let before = zooms[0]!;
for (const zoom of zooms) {
  await ours.wheel(680, 450, Math.log(before / zoom) / 0.0015);
  before = zoom;
  await settled();
  const { e: x, f: y } = await ours.run(() => {
    const { e, f } = new DOMMatrix(getComputedStyle(document.getElementById('world')!).transform);
    return { e, f };
  });
  const items = await previews();
  const floor = await openFloor({ items, camera: { x, y, z: zoom } }, desktop?.display);
  await wait(2000);
  const rounds: Frames[][] = [];
  for (let round = 0; round < 3; round++) {
    const both: Frames[] = [];
    for (const page of [ours, floor.page]) both.push(await framesDuring(page, () => panAround(page)));
    rounds.push(both);
  }
  await floor.stop();
  for (const [what, field] of [
    ['frame on average', 'mean'],
    ['one frame of twenty', 'late'],
  ] as const) {
    const [a, b] = [0, 1].map((page) => middle(rounds.map((both) => both[page]![field])));
    console.log(`Zoom ${zoom}, ${items.length} previews, ${what}: ${a!.toFixed(1)} / ${b!.toFixed(1)} ms`);
    report(`Tour at zoom ${zoom}, ${what}: ours / plain`, a! / b!, 1.3);
  }
}
// At rest, the page lets go of what the tour has left.
await wait(5000);
const last = await memory();
console.log(`Memory after the first screen ${first.toFixed()} MB, at the end ${last.toFixed()} MB`);
report('Memory at the end of the tour / after the first screen', last / first, 1.2);

core.kill();
await ended;
rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
process.exit();
