// What the window's bars and menus cost while board L is open: how soon a menu shows, whether the page keeps its frames
// while one types and picks colours, and that nothing runs while nobody does anything.

import { setTimeout as wait } from 'node:timers/promises';
import { openUncheckedBoard } from '../../tests/board.ts';
import { framesDuring } from '../../tests/frames.ts';
import { middle, report } from '../../tests/measure.ts';

declare const boardScene: typeof import('../canvas/page/board/scene.ts');
declare const boards: typeof import('../../tests/board-l.ts');

const { page } = await openUncheckedBoard({ boards: './board-l.ts' });
page.on('pageerror', (error) => console.error(error));
await page.evaluate(() => {
  document.body.className = 'controls-pinned';
  // At the left bare board, beside it a note.
  boardScene.replaceScene({ ...boards.boardL(), camera: { x: 300, y: 100, z: 1 } }, 'L');
});
await wait(3000);

/** Frames from the press that opens a menu to the first that shows it. */
async function framesToOpen(menu: string, event: 'click' | 'contextmenu', press: () => Promise<void>): Promise<number> {
  const counted = await page.evaluateHandle(
    ({ menu, event }) => {
      const shown = new Promise<number>((done) => {
        const count = (frames: number): number =>
          requestAnimationFrame(() => {
            if (document.querySelector(menu)?.checkVisibility()) done(frames);
            else count(frames + 1);
          });
        addEventListener(event, () => count(1), { capture: true, once: true });
      });
      // In a record, or the page would be asked only when the promise has settled.
      return { shown };
    },
    { menu, event },
  );
  await press();
  const frames = await counted.evaluate(({ shown }) => shown);
  await page.keyboard.press('Escape');
  return frames;
}

/** The average time between frames while something happens, in milliseconds. */
const frameDuring = async (act: () => Promise<unknown>): Promise<number> =>
  (await framesDuring({ run: (work) => page.evaluate(work) }, act)).mean;

const menus: [name: string, menu: string, event: 'click' | 'contextmenu', press: () => Promise<void>][] = [
  ['File menu', '#file-menu', 'click', () => page.click('#file-menu-toggle')],
  ['More menu', '#header-controls', 'click', () => page.click('#header-more')],
  ['Colour modes', '#color-mode-menu', 'click', () => page.click('#color-mode-choices')],
  ['Menu of the board', '#canvas-menu', 'contextmenu', () => page.mouse.click(150, 850, { button: 'right' })],
  ['Menu of an item', '#inspector', 'contextmenu', () => page.mouse.click(400, 300, { button: 'right' })],
];
for (const [name, menu, event, press] of menus) {
  const frames: number[] = [];
  for (let round = 0; round < 9; round++) frames.push(await framesToOpen(menu, event, press));
  report(`${name}: frames from the press until it shows`, middle(frames), 1);
}

const still = await frameDuring(() => wait(1000));
async function keepsUp(what: string, act: () => Promise<unknown>): Promise<void> {
  report(`${what}: frames, as long as those of a page at rest`, (await frameDuring(act)) / still, 1.2);
}

await page.mouse.dblclick(400, 300);
await keepsUp('Typing in a note', () => page.keyboard.type('What we said about this one. '.repeat(2), { delay: 20 }));
await page.keyboard.press('Escape');

await page.click('#color');
const field = (await page.locator('.color-field').first().boundingBox())!;
await page.mouse.move(field.x + 10, field.y + 10);
await page.mouse.down();
await keepsUp('Picking a colour', async () => {
  for (let step = 0; step < 120; step++) {
    await page.mouse.move(field.x + 10 + step, field.y + 10 + step / 2);
    await wait(8);
  }
});
await page.mouse.up();
await page.keyboard.press('Escape');

const devtools = await page.context().newCDPSession(page);
await devtools.send('Performance.enable');
/** How long the page has been busy since it opened, in milliseconds. */
async function worked(): Promise<number> {
  const { metrics } = await devtools.send('Performance.getMetrics');
  return metrics.find(({ name }) => name === 'TaskDuration')!.value * 1000;
}
await wait(2500);
const before = await worked();
await wait(2000);
report('Busy within two seconds in which nothing happens', (await worked()) - before, 20, ' ms');

await page.context().browser()!.close();
process.exit();
