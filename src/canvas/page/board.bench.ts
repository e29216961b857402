// Full boards in the running application's window, beside a page that shows the same pictures and strokes as plain
// elements: faster than that, the browser can't be.

import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import sharp from 'sharp';
import { startCore } from '../../../tests/app.ts';
import { type AttachedPage, attach } from '../../../tests/attach.ts';
import { boardL } from '../../../tests/board-l.ts';
import { startDesktop } from '../../../tests/desktop.ts';
import { openFloor, type Plain } from '../../../tests/floor-page.ts';
import { drag, type Frames, framesDuring, panAround, zoomThere } from '../../../tests/frames.ts';
import { middle, report } from '../../../tests/measure.ts';
import { saveArchive } from '../../boards/core/save-archive.ts';
import { strokePath } from '../../model/outlines.ts';
import type { Item, Scene } from '../../model/scene.ts';
import { isHidden } from '../visibility.ts';

/**
 * One board to measure. `make` gets the paths of the picture files and answers the scene together
 * with its camera. With `view` set, the loading, heap and dragging rows are left out.
 */
type Measured = {
  name: string;
  make(pictures: readonly string[]): Scene;
  /** Only how the view moves. */
  view?: true;
};
const boards: readonly Measured[] = [
  { name: 'board L at zoom 0.1', make: (pictures) => boardOf(pictures, 1, 0.1) },
  // Drawn together until all of it fits into the window.
  { name: 'board L, everything in view', make: (pictures) => boardOf(pictures, 0.27, 0.05) },
  { name: '500 pictures, 2000 drawings', make: (pictures) => pictureBoard(pictures, 500, 2000, 0.1), view: true },
  { name: 'the same from close by', make: (pictures) => pictureBoard(pictures, 500, 2000, 1), view: true },
  { name: '5000 pictures', make: (pictures) => pictureBoard(pictures, 5000, 0, 0.1), view: true },
];

/**
 * Pictures, the saved board and the profiles of all application starts go in here, so that one
 * removal at the end clears them.
 */
const folder = mkdtempSync(join(tmpdir(), 'quillfen-'));

/** Photographs of a few kinds; many items show the same one. */
async function makePictures(): Promise<string[]> {
  // Noise that is then blurred leaves each picture with uneven detail instead of one flat colour.
  // The tint tells them apart: picture 7 gets red 259 % 256 = 3 and blue 637 % 256 = 125.
  const noise = { type: 'gaussian', mean: 128, sigma: 40 } as const;
  const paths = Array.from({ length: 48 }, (_, at) => join(folder, `${at}.jpg`));
  for (const [at, path] of paths.entries())
    await sharp({ create: { width: 1000, height: 562, channels: 3, background: '#888', noise } })
      .tint({ r: (at * 37) % 256, g: 120, b: (at * 91) % 256 })
      .blur(3)
      .jpeg()
      .toFile(path);
  return paths;
}

/**
 * Scales board L towards the origin by `part` and changes the scene in place: at 0.27 an item at x
 * 1000 with width 500 comes to x 270 with width 135. Only items that had a picture get one of
 * ours, and all are unlocked so that any of them can be dragged.
 */
function boardOf(pictures: readonly string[], part: number, zoom: number): Scene {
  const scene = boardL();
  for (const [at, item] of scene.items.entries()) {
    if (item.assetId) Object.assign(item, { type: 'image', assetId: pictures[at % pictures.length] });
    const { x, y, w, h } = item;
    Object.assign(item, { x: x * part, y: y * part, w: w * part, h: h * part, locked: false });
  }
  for (const group of scene.groups) Object.assign(group, { x: group.x * part, y: group.y * part });
  for (const drawing of scene.annotations)
    drawing.points = drawing.points.map(({ x, y }) => ({ x: x * part, y: y * part }));
  return { ...scene, camera: { x: 100, y: 100, z: zoom } };
}

/** Pictures side by side, with drawings all over them; the middle of the board is in the middle of the window. */
function pictureBoard(pictures: readonly string[], count: number, strokes: number, zoom: number): Scene {
  const scene = boardL();
  // 500 pictures give √625 = 25 columns in 20 rows, a board of 15500 by 9600. Each cell is 620 by
  // 480 around a picture of 500 by 281.25, so there is free space between neighbours.
  const columns = Math.ceil(Math.sqrt(count * 1.25));
  const [w, h] = [columns * 620, (count / columns) * 480];
  // Only ids and layers come from board L, so it must have at least `count` items, or the board
  // gets fewer.
  const items = scene.items.slice(0, count).map(({ id, layerId }, at): Item => {
    const [x, y] = [(at % columns) * 620, Math.floor(at / columns) * 480];
    const assetId = pictures[at % pictures.length]!;
    return { id, type: 'image', name: `${at}.jpg`, assetId, x, y, w: 500, h: 281.25, locked: false, layerId };
  });
  const annotations = scene.annotations.slice(0, strokes).map((drawing, at) => {
    const [start] = drawing.points;
    // Scatters the drawings without chance, so that every run and both pages get the same places.
    // Drawing 1 starts at 919 / 1000 of the width and 928 / 997 of the height. The two remainders
    // repeat after different counts, 1000 and 997, so no two of 2000 drawings start at the same
    // spot.
    const [x, y] = [(((at * 7919) % 1000) / 1000) * w - start!.x, (((at * 7907) % 997) / 997) * h - start!.y];
    return { ...drawing, points: drawing.points.map((point) => ({ x: point.x + x, y: point.y + y })) };
  });
  // 680, 450 is the middle of the window. For a board 15500 wide at zoom 0.1 the camera's x is 680
  // - 775 = -95.
  const camera = { x: 680 - (w / 2) * zoom, y: 450 - (h / 2) * zoom, z: zoom };
  return { ...scene, items, annotations, groups: [], layers: scene.layers.slice(0, count), camera };
}

/**
 * Reduces a scene to rectangles and paths for the plain page. Hidden items are left out, as the
 * application does not paint them either.
 */
const plain = (scene: Scene): Plain => ({
  known: scene,
  items: scene.items
    .filter((item) => !isHidden(scene, item, {}))
    .map(({ x, y, w, h, assetId, noteColor, text }) => ({ x, y, w, h, picture: assetId, color: noteColor, text })),
  strokes: scene.annotations.map(({ points }) => strokePath([...points], 0.75)),
  camera: scene.camera,
});

/** Does something in the page and answers how long it was until all pictures that it loads were painted. */
const painted = (page: AttachedPage, open?: string): Promise<number> =>
  page.run((open) => {
    // With `open` the time counts from the click on that element; without it from 0, which is when
    // the page itself began to load.
    const start = open ? performance.now() : 0;
    if (open) document.getElementById(open)!.click();
    return new Promise<number>((done) => {
      const look = (): void => {
        // Images without a width, or that begin right of or below the window, are not waited for.
        const loading = [...document.querySelectorAll<HTMLImageElement>('#world img[src]')].filter((image) => {
          const { left, top, width } = image.getBoundingClientRect();
          return width && left < innerWidth && top < innerHeight;
        });
        // `every` is true for an empty list, so without the check of the length this would finish
        // before the first image exists. The time taken is that of the frame after the one that
        // found all of them complete.
        if (loading.length && loading.every((image) => image.complete))
          requestAnimationFrame((now) => done(now - start));
        else requestAnimationFrame(look);
      };
      look();
    });
  }, open);

async function heap(page: AttachedPage): Promise<number> {
  // Collects garbage first, or the number would depend on when the browser last did so.
  await page.send('HeapProfiler.collectGarbage');
  return ((await page.send('Runtime.getHeapUsage'))['usedSize'] as number) / 2 ** 20;
}

type Spot = { x: number; y: number };

/** A picture that lies free in the middle of the view; each time another one. */
const picture = (page: AttachedPage, round: number): Promise<Spot> =>
  page.run((round) => {
    // elementFromPoint answers what lies on top, so a picture whose middle is covered by a drawing
    // or a panel is not chosen. The two selectors serve the two pages.
    const isFree = ({ x, y }: Spot): boolean => !!document.elementFromPoint(x, y)?.matches('#items img, #world > img');
    const spots = [...document.querySelectorAll('#world img')].flatMap((image) => {
      const { x, y, width, height } = image.getBoundingClientRect();
      const middle = { x: x + width / 2, y: y + height / 2 };
      // Keeps the start far enough inside that a drag by 160, 90 ends no further than 1160, 740.
      const isInside = width && middle.x > 300 && middle.x < 1000 && middle.y > 250 && middle.y < 650;
      return isInside && isFree(middle) ? [middle] : [];
    });
    return spots[(round * 7) % spots.length]!;
  }, round);

/** The page looks at the picture under `at`, or at the same as last time, to see when it shows at another place. */
const watch = (page: AttachedPage, at?: Spot): Promise<void> =>
  page.run((at) => {
    // Each `run` is a call of its own, so the item and the promise are kept on the page's global
    // object for `moved` and the next `watch` to find.
    const held = globalThis as unknown as { item: HTMLElement; moved: Promise<number> };
    const image = at && document.elementFromPoint(at.x, at.y);
    if (image) held.item = image.closest('.reference') ?? (image as HTMLElement);
    const { item } = held;
    const place = item.style.translate;
    let start = 0;
    // Listens in the capture phase, to get the time of the event before the page handles it. Of
    // the two listeners the one that was not needed stays, but it can only set the `start` of its
    // own watch.
    for (const event of ['pointerdown', 'keydown'])
      addEventListener(event, ({ timeStamp }) => (start = timeStamp), { capture: true, once: true });
    held.moved = new Promise((done) => {
      let frame = 0;
      const hasMoved = (): boolean => item.style.translate !== place;
      // Looks once per frame until the place differs from the one at the beginning. `done` may be
      // called more than once; only the first call counts, since a promise settles once.
      const look = (now: number): void => {
        frame = now;
        if (!hasMoved()) requestAnimationFrame(look);
        // What a frame's own work has written already shows in that frame.
        setTimeout(() => hasMoved() && done(frame - start));
      };
      requestAnimationFrame(look);
    });
  }, at);

/** Milliseconds from the press of the mouse or a key until then. */
const moved = (page: AttachedPage): Promise<number> =>
  page.run(() => (globalThis as unknown as { moved: Promise<number> }).moved);

type Round = { pan: Frames; zoom: Frames };
type Dragged = { press: number; frames: Frames; undo: number };

/**
 * Drags one picture and takes the drag back. `watch` has to come before each input, or the press
 * would go unnoticed and the old place would already be lost. The second one gets no spot and so
 * follows the same element back. The undo also leaves the board as it was for the next round.
 */
async function dragged(page: AttachedPage, round: number): Promise<Dragged> {
  const at = await picture(page, round);
  await watch(page, at);
  const frames = await framesDuring(page, () => drag(page, 'left', at, { x: 160, y: 90 }));
  const press = await moved(page);
  await wait(400);
  await watch(page);
  await page.chord('z');
  const undo = await moved(page);
  await wait(400);
  return { press, frames, undo };
}

/**
 * Only Linux gets a desktop of its own; elsewhere this is undefined and no display is passed on.
 */
const desktop = process.platform === 'linux' ? await startDesktop() : undefined;
const files = await makePictures();

/** A new application that opens the board first of all. */
async function openOurs(file: string): Promise<{ page: AttachedPage; loading: number; stop(): Promise<unknown> }> {
  // A fresh profile for every start, so that nothing kept by an earlier one shortens the loading.
  const profile = mkdtempSync(join(folder, 'profile-'));
  const { core, ended, port } = await startCore({ profile, ...(desktop && { display: desktop.display }) });
  const page = await attach(port);
  // The path has to be sent before `painted`, which clicks on 'open' and starts the clock.
  core.send({ rehearse: { dialog: [file] } });
  const loading = await painted(page, 'open');
  const stop = () => {
    core.kill();
    return ended;
  };
  return { page, loading, stop };
}

for (const { name, make, view } of boards) {
  console.log(`\n${name}: ours / plain page`);
  // Prints both values and reports their ratio along with the most it may be: 18 ms against 16 ms
  // is 1.125, within 1.2.
  const row = (what: string, [a, b]: readonly number[], most: number): void => {
    console.log(`${what.padEnd(40)} ${a!.toFixed(1).padStart(8)} / ${b!.toFixed(1)}`);
    report(`${what}, ${name}: ours / plain`, a! / b!, most);
  };
  const scene = make(files);
  const file = join(folder, 'board.pelliton');
  // The asset ids of these scenes are the paths of the picture files, so finding a file needs no
  // lookup.
  await saveArchive(file, scene, (path) => ({ path }));

  // The plain page opens only after the application has finished loading, so the two do not slow
  // each other down.
  let [app, floor] = [await openOurs(file), await openFloor(plain(scene), desktop?.display)];
  if (!view) {
    // One entry per start, ours first and the plain page second, the order that `row` and `of`
    // rely on.
    const loads = [[app.loading, await painted(floor.page)]];
    // Each time in a new window, since neither needs as long the next time.
    while (loads.length < 3) {
      await Promise.all([app.stop(), floor.stop()]);
      app = await openOurs(file);
      floor = await openFloor(plain(scene), desktop?.display);
      loads.push([app.loading, await painted(floor.page)]);
    }
    row(
      'Loading until painted',
      [0, 1].map((page) => middle(loads.map((load) => load[page]!))),
      1.2,
    );
  }
  const ours = app.page;
  const both = [ours, floor.page] as const;
  await wait(3000);
  if (!view) row('Heap after loading, MB', [await heap(ours), await heap(floor.page)], 1.2);

  const rounds: Round[][] = [];
  for (let round = 0; round < 3; round++) {
    const results = [];
    // The pages take turns within a round instead of running at once, so they don't compete for
    // the machine, and a slow spell is likely to touch both.
    for (const page of both)
      results.push({
        pan: await framesDuring(page, () => panAround(page)),
        zoom: await framesDuring(page, () => zoomThere(page)),
      });
    rounds.push(results);
  }
  // Picks one number from each round, for page 0 and then page 1, and takes the middle over the
  // rounds.
  const of = <R>(rounds: readonly R[][], value: (result: R) => number) =>
    [0, 1].map((page) => middle(rounds.map((results) => value(results[page]!))));
  const frames: Record<string, (round: Round) => number> = {
    'Panning: frame on average': ({ pan }) => pan.mean,
    'Panning: one frame of twenty': ({ pan }) => pan.late,
    'Panning: half the time in frames over': ({ pan }) => pan.half,
    'Zooming: frame on average': ({ zoom }) => zoom.mean,
    'Zooming: one frame of twenty': ({ zoom }) => zoom.late,
    'Zooming: half the time in frames over': ({ zoom }) => zoom.half,
  };
  for (const [what, value] of Object.entries(frames)) row(what, of(rounds, value), 1.2);

  // Stays empty for boards with `view`, and then the rows on dragging and undo are skipped.
  const drags: Dragged[][] = [];
  // How long a press takes depends on where in a frame it comes.
  for (let round = 0; !view && round < 21; round++)
    drags.push([await dragged(ours, round), await dragged(floor.page, round)]);
  if (drags.length)
    row(
      'Dragging: frame on average',
      of(drags, ({ frames }) => frames.mean),
      1.2,
    );
  // The screen shows a new picture every 16.7 ms, and these may come one later.
  const once: readonly [string, (dragged: Dragged) => number][] = [
    ['Press until the first move shows', ({ press }) => press],
    ['Undo until painted', ({ undo }) => undo],
  ];
  // These are compared by difference, not by ratio: 40 ms against 30 ms counts as 10, with 17 as
  // the most.
  for (const [what, value] of drags.length ? once : []) {
    const [a, b] = of(drags, value);
    report(`${what}, ${name}: after the plain page's ${b!.toFixed(0)} ms`, a! - b!, 17, ' ms');
  }
  await floor.stop();
  await app.stop();
}

// Comes after the last application has stopped, since it removes the profiles too; removal is
// tried again if a file is still busy.
rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
// Ends the process even if something still open would keep it running.
process.exit();
