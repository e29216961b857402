// What drawings cost on the page: each figure in milliseconds, and frames beside those of a page that shows the same
// strokes as plain elements under one transform, without any of our code.

import { openUncheckedBoard } from '../../../tests/board.ts';
import { report } from '../../../tests/measure.ts';

declare const boardScene: typeof import('./board/scene.ts');
declare const boardCamera: typeof import('./board/camera.ts');
declare const boardEdits: typeof import('./board/edits.ts');
declare const boardSelection: typeof import('./board/selection.ts');
declare const boardTouched: typeof import('./board/touched.ts');
declare const boardTool: typeof import('./board/tool.ts');
declare const boards: typeof import('../../model/board-l.ts');
declare const small: typeof import('../../model/small-scene.ts');
declare const outlines: typeof import('../../model/outlines.ts');

const { page } = await openUncheckedBoard({
  boardSelection: '../src/canvas/page/board/selection.ts',
  boardTouched: '../src/canvas/page/board/touched.ts',
  boardTool: '../src/canvas/page/board/tool.ts',
  boards: '../src/model/board-l.ts',
  small: '../src/model/small-scene.ts',
  outlines: '../src/model/outlines.ts',
});
page.on('pageerror', (error) => console.error(error));

type Frames = { median: number; late: number; longest: number };

await page.evaluate(() => {
  const frame = (): Promise<number> => new Promise((done) => requestAnimationFrame(done));
  /** The times between frames while `move` changes something in each. */
  const frames = async (count: number, move: (at: number) => void): Promise<Frames> => {
    const times: number[] = [];
    let last = await frame();
    for (let at = 0; at < count; at++) {
      move(at);
      const now = await frame();
      times.push(now - last);
      last = now;
    }
    times.sort((a, b) => a - b);
    return { median: times[count >> 1]!, late: times[Math.floor(count * 0.95)]!, longest: times.at(-1)! };
  };
  Object.assign(globalThis, { frame, frames });
});
declare const frame: () => Promise<number>;
declare const frames: (count: number, move: (at: number) => void) => Promise<Frames>;

const show = ({ median, late, longest }: Frames) => [median, late, longest].map((time) => time.toFixed(1)).join(' / ');

const ways = {
  'panning at zoom 0.1': (at: number) => ({ x: -at * 20, y: -at * 9, z: 0.1 }),
  'panning at zoom 0.04': (at: number) => ({ x: -at * 10, y: -at * 4, z: 0.04 }),
  'zooming from 1 to 0.04': (at: number) => ({ x: -500, y: -500, z: Math.max(0.04, 0.965 ** at) }),
};
for (const [name, way] of Object.entries(ways)) {
  const ours = await page.evaluate(async (way) => {
    const camera = new Function(`return ${way}`)() as (at: number) => { x: number; y: number; z: number };
    boardScene.replaceScene({ ...boards.boardL(), items: [], groups: [], layers: [], camera: camera(0) }, 'L');
    await frame();
    await frame();
    return frames(120, (at) => boardCamera.moveCamera(camera(at)));
  }, String(way));
  const floor = await page.evaluate(async (way) => {
    const camera = new Function(`return ${way}`)() as (at: number) => { x: number; y: number; z: number };
    boardScene.replaceScene(small.board(), 'Empty');
    const svg = document.createElementNS('http://www.w3.org/2000/svg', 'svg');
    svg.setAttribute('style', 'position:absolute;overflow:visible;transform-origin:0 0;will-change:transform');
    for (const { points } of boards.boardL().annotations) {
      const path = document.createElementNS('http://www.w3.org/2000/svg', 'path');
      path.setAttribute('d', outlines.strokePath(points));
      path.setAttribute('style', 'fill:none;stroke:#b7ee85;stroke-width:3;stroke-linecap:round');
      svg.append(path);
    }
    document.getElementById('viewport')!.append(svg);
    const place = (at: number): void => {
      const { x, y, z } = camera(at);
      svg.style.transform = `translate(${x}px, ${y}px) scale(${z})`;
    };
    place(0);
    await frame();
    await frame();
    const times = await frames(120, place);
    svg.remove();
    return times;
  }, String(way));
  console.log(`${name}: ${show(ours)}, plain page ${show(floor)} (median / 95th of 100 / longest frame)`);
}
await page.context().browser()!.close();
process.exit();
