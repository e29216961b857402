/*
 * Drives the frame round several selected objects in a real browser: its size, its scaling and
 * turning handles, undo, and when it appears at all. A test shows a scene, selects with a drag
 * across the board, pulls a handle with the mouse and reads the outcome from the scene's items or
 * the frame's box. One board, opened once, serves all the tests, so each shows its own scene
 * before it selects.
 */
import { expect, test } from 'vitest';
import { openBoard } from '../../../../tests/board.ts';
import { drawing, group, item } from '../../../../tests/small-scene.ts';

/**
 * Declared for its type alone: the callback given to `evaluate` runs in the page, where this is a
 * global.
 */
declare const boardHistory: typeof import('../board/history.ts');

const board = await openBoard();

/** Two pictures of 100 × 100 side by side, from 400, 300 on the screen. */
const two = (zoom = 1) => ({
  items: [item('a', { x: 400, y: 300 }), item('b', { x: 500, y: 300 })],
  camera: { x: 400 - 400 * zoom, y: 300 - 300 * zoom, z: zoom },
});

/**
 * Draws a marquee from 350, 250 to 1000, 700. It has to start beside the pictures, since a press
 * on one would select and drag that one instead.
 */
async function selectAll(): Promise<void> {
  const { mouse } = board.page;
  await mouse.move(350, 250);
  await mouse.down();
  await mouse.move(700, 500);
  await mouse.move(1000, 700);
  await mouse.up();
  await board.frame();
}

async function dragHandle(name: string, dx: number, dy: number, key?: 'Shift'): Promise<void> {
  // Without `exact`, a label such as "Resize selection n" would match "Resize selection nw" too.
  const { x, y, width, height } = (await board.page.getByLabel(name, { exact: true }).boundingBox())!;
  const { mouse, keyboard } = board.page;
  if (key) await keyboard.down(key);
  await mouse.move(x + width / 2, y + height / 2);
  await mouse.down();
  // The way there bends: a third of `dx` but all of `dy`. The expected boxes thus hold only if the
  // result follows from where the pointer ends.
  await mouse.move(x + width / 2 + dx / 3, y + height / 2 + dy);
  await mouse.move(x + width / 2 + dx, y + height / 2 + dy);
  await mouse.up();
  if (key) await keyboard.up(key);
  await board.frame();
}

/**
 * One string for each item: x, y, width, height and rotation, rounded, with 0 for an item that has
 * no rotation.
 */
const boxes = async () =>
  (await board.scene()).items.map(({ x, y, w, h, rotation = 0 }) => [x, y, w, h, rotation].map(Math.round).join(' '));
const frame = () => board.page.locator('#selection-transform');

test('the frame lies round what is selected, with handles of the same size at every zoom', async () => {
  for (const zoom of [0.5, 1, 3]) {
    await board.show(two(zoom));
    await selectAll();
    // The camera of `two` holds the corner in place: at zoom 3 its x is -800, and 400 * 3 - 800 is
    // 400 again, while the width grows to 600.
    expect(await frame().boundingBox()).toEqual({ x: 400, y: 300, width: 200 * zoom, height: 100 * zoom });
    const handle = await board.page.getByLabel('Resize selection nw').boundingBox();
    expect([handle!.width, handle!.height].map(Math.round)).toEqual([7, 7]);
  }
});

test('a handle scales everything away from the opposite side, in one undo step', async () => {
  await board.show(two());
  await selectAll();
  await dragHandle('Resize selection se', 200, 0);
  // The frame goes from 200 to 400 wide, a factor of 2. A corner keeps the proportions, so the
  // height doubles too, although the pointer moved only sideways.
  expect(await boxes()).toEqual(['400 300 200 200 0', '600 300 200 200 0']);
  expect(await frame().boundingBox()).toEqual({ x: 400, y: 300, width: 400, height: 200 });
  await dragHandle('Resize selection w', 200, 0);
  // A side scales one direction only: the right edge stays at 800, the widths halve and the height
  // remains 200.
  expect(await boxes()).toEqual(['600 300 100 200 0', '700 300 100 200 0']);
  // One undo takes back the whole second drag, though it had two moves, and leaves the first.
  await board.page.evaluate(() => boardHistory.undo());
  expect(await boxes()).toEqual(['400 300 200 200 0', '600 300 200 200 0']);
  expect(board.faults).toEqual([]);
});

test('the upper handle turns everything, with Shift by eighths of a turn', async () => {
  await board.show(two());
  await selectAll();
  await dragHandle('Rotate selection', 100, 70, 'Shift');
  // Both turn about the frame's middle, 500, 350. The centre of a goes from 450, 350 to 500, 300,
  // which puts its unturned box at 450, 250.
  expect(await boxes()).toEqual(['450 250 100 100 90', '450 350 100 100 90']);
});

test('there is a frame for several objects that can be changed, but not for one group alone', async () => {
  const inGroup = (locked = false) => ({ groupId: 'g', locked });
  // Only the first of these can be changed. The last case takes it alone, beside a drawing.
  const apart = [item('a', { x: 400, y: 300 }), item('b', { x: 500, y: 300, locked: true })];
  const cases = [
    ['two items', two(), true],
    ['one item and one that is locked', { items: apart }, false],
    ['one group', { items: two().items.map((each) => ({ ...each, ...inGroup() })), groups: [group('g')] }, false],
    [
      'an item and a drawing',
      { items: apart.slice(0, 1), annotations: [drawing('d', { points: [{ x: 450, y: 500 }] })] },
      true,
    ],
  ] as const;
  for (const [name, scene, shown] of cases) {
    await board.show(structuredClone(scene) as Parameters<typeof board.show>[0]);
    await selectAll();
    expect(await frame().isVisible(), name).toBe(shown);
  }
});
