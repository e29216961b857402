import { expect, test } from 'vitest';
import { openPage } from '../../../../tests/page.ts';
import type { Item } from '../../../model/scene.ts';

declare const edits: typeof import('../board/edits.ts');
declare const frames: typeof import('../../../page/frames.ts');
declare const gestures: typeof import('./gesture.ts');
declare const history: typeof import('../board/history.ts');
declare const items: typeof import('../view/items.ts');
declare const board: typeof import('../board/scene.ts');
declare const selection: typeof import('../board/selection.ts');
declare const small: typeof import('../../../model/small-scene.ts');
declare const frame: typeof import('../view/selection-frame.ts');
declare const transforming: typeof import('./transform-selection.ts');
declare const world: typeof import('../view/world.ts');
declare const camera: typeof import('../board/camera.ts');

const page = await openPage(
  import.meta.url,
  {
    board: '../board/scene.ts',
    camera: '../board/camera.ts',
    edits: '../board/edits.ts',
    frame: '../view/selection-frame.ts',
    frames: '../../../page/frames.ts',
    gestures: './gesture.ts',
    history: '../board/history.ts',
    items: '../view/items.ts',
    selection: '../board/selection.ts',
    small: '../../../model/small-scene.ts',
    transforming: './transform-selection.ts',
    world: '../view/world.ts',
  },
  { markup: '<main id="viewport"><div id="world"><div id="items"></div></div></main>', style: '../view/frame-test.css' },
);

await page.evaluate(() => {
  world.installWorld();
  items.installItems();
  frame.installSelectionTransform();
  gestures.installGestures(world.viewportElement(), transforming.transformSelection);
});

/** Two pictures of 100 × 100, side by side from 200, 200, at twice their size. */
const open = (second: Partial<Item> = {}): Promise<void> =>
  page.evaluate((fields) => {
    const { board: scene, item } = small;
    const all = [item('1', { x: 100, y: 100 }), item('2', { x: 200, y: 100, ...fields })];
    board.replaceScene(scene({ items: all, camera: { x: 0, y: 0, z: 2 } }), 'Test');
    camera.applyCamera();
    selection.setSelection(['1', '2']);
    selection.updateSelection();
    frames.drawNow();
  }, second);

const boxes = (): Promise<number[][]> =>
  page.evaluate(() => board.scene.items.map(({ x, y, w, h, rotation = 0 }) => [x, y, w, h, rotation].map(Math.round)));

async function drag(handle: string, dx: number, dy: number): Promise<void> {
  const { x, y, width, height } = (await page.locator(`[data-handle="${handle}"]`).boundingBox())!;
  await page.mouse.move(x + width / 2, y + height / 2);
  await page.mouse.down();
  await page.mouse.move(x + width / 2 + dx / 3, y + height / 2 + dy);
  await page.mouse.move(x + width / 2 + dx, y + height / 2 + dy);
  await page.mouse.up();
}

test('the frame lies round what is selected, its handles as large as ever', async () => {
  await open();
  const frameBox = await page.locator('#selection-transform').boundingBox();
  expect(frameBox).toEqual({ x: 200, y: 200, width: 400, height: 200 });
  const handle = await page.getByRole('button', { name: 'Resize selection nw' }).boundingBox();
  expect(handle!.width).toBeCloseTo(7, 3);
});
