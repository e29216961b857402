// Drawing with a real pointer: each gesture is one undo step, and the board can be saved after it.

import { expect, test } from 'vitest';
import { openBoard } from '../../../../tests/board.ts';
import { drawing, item } from '../../../../tests/small-scene.ts';
import type { Annotation, Point } from '../../../model/scene.ts';

declare const boardHistory: typeof import('../board/history.ts');
declare const boardAccess: typeof import('../board/access.ts');

const board = await openBoard({ boardAccess: '../src/canvas/page/board/access.ts' });

/**
 * The click is dispatched on the button itself, so the mouse stays where it is and the button
 * needn't be in view.
 */
const tool = (name: string) => board.page.locator(`#toolbox [data-tool=${name}]`).dispatchEvent('click');
const drawings = async () => (await board.scene()).annotations;
const undo = () => board.page.evaluate(() => boardHistory.undo());
/** Where the drawing is seen. */
const box = async (selector = '.stroke') => {
  const { x, y, width, height } = (await board.page.locator(selector).boundingBox())!;
  return [x, y, width, height].map(Math.round);
};
const line = (...[x1, y1, x2, y2]: [number, number, number, number]): { points: Point[] } => ({
  points: [
    { x: x1, y: y1 },
    { x: x2, y: y2 },
  ],
});

test('every tool draws as thick as on the screen, as one step', async () => {
  // The board is shown at zoom 0.5, where a width of 6 on the board is 3 pixels on the screen. The
  // highlighter's record holds 6 as well, since its factor of five is applied only when
  // `brushWidth` is asked. The points show that `drag` takes board coordinates.
  const cases: [tool: string, drawn: Partial<Annotation>][] = [
    ['pen', { type: 'pen', width: 6, opacity: 1 }],
    ['highlighter', { type: 'highlighter', width: 6, opacity: 0.35 }],
    ['arrow', { type: 'arrow', ...line(600, 600, 1000, 700) }],
    ['box', { type: 'box', shape: 'box', ...line(600, 600, 1000, 700) }],
  ];
  for (const [name, drawn] of cases) {
    await board.show({ camera: { x: 0, y: 0, z: 0.5 } });
    await tool(name);
    await board.drag({ x: 600, y: 600 }, 400, 100);
    expect(await drawings()).toMatchObject([drawn]);
    await undo();
    // A single undo has to empty the board, which proves that the press, the moves and the release
    // are one step.
    expect(await drawings()).toEqual([]);
  }
  expect(board.faults).toEqual([]);
});

test('the shapes to choose from make way for what is drawn', async () => {
  await board.show('');
  await tool('box');
  expect(await board.page.isVisible('#shape-picker')).toBe(true);
  await board.drag({ x: 600, y: 600 }, 100, 100);
  expect(await board.page.isVisible('#shape-picker')).toBe(false);
});

test('a click leaves a dot of ink, but no arrow and no shape', async () => {
  await board.show('');
  // An arrow or a shape needs a second point, which comes only with a drag, and is dropped at the
  // release without one. The pen keeps the point of the press, so one drawing is left of three
  // clicks.
  for (const name of ['arrow', 'box', 'pen']) {
    await tool(name);
    await board.page.mouse.click(600, 600);
  }
  expect(await drawings()).toMatchObject([{ type: 'pen', points: [{ x: 600, y: 600 }] }]);
});

test('nothing is drawn where the board is view only, or when the pointer was taken away', async () => {
  await board.show('');
  await tool('pen');
  await board.page.evaluate(() => boardAccess.setAccess('viewer'));
  await board.drag({ x: 600, y: 600 }, 100, 0);
  // Access is given back before the second half, so that there only the cancelled pointer can be
  // why nothing is drawn.
  await board.page.evaluate(() => boardAccess.setAccess(undefined));
  const { mouse } = board.page;
  await mouse.move(600, 600);
  await mouse.down();
  await mouse.move(700, 600);
  // The id has to be that of the captured pointer, or the gesture ignores the event. A cancel
  // brings no end point, so the stroke is put down without joining the scene, and the release
  // after it finds no gesture.
  await board.page.evaluate(() => dispatchEvent(new PointerEvent('pointercancel', { pointerId: 1 })));
  await mouse.up();
  await board.frame();
  expect(await drawings()).toEqual([]);
  expect(await board.page.locator('.stroke').count()).toBe(0);
});

test('a key in the middle of a stroke takes nothing of it away', async () => {
  await board.show('');
  await tool('pen');
  const { mouse, keyboard } = board.page;
  await mouse.move(600, 600);
  await mouse.down();
  await mouse.move(700, 600);
  // The point at 800 comes after this key, so the key must leave the stroke under way. The second
  // key may end it, but then what was drawn so far has to be kept.
  await keyboard.press(']');
  await mouse.move(800, 600);
  await keyboard.press('e');
  await mouse.up();
  expect(await drawings()).toMatchObject([{ points: [{ x: 600 }, { x: 700 }, { x: 800 }] }]);
});

test('a drawing belongs to the picture under it if the user wants that, and goes along with it', async () => {
  await board.show({ items: [item('a', { x: 500, y: 300, w: 300, h: 300, rotation: 30 })] });
  const toggle = () => board.page.locator('#drawing-attachment').dispatchEvent('click');
  await toggle();
  await tool('arrow');
  await board.drag({ x: 600, y: 450 }, 100, 0);
  // Both arrows begin on the picture, so only this setting tells them apart: the first gets 'a' as
  // its parent, the second none.
  await toggle();
  await board.drag({ x: 600, y: 500 }, 100, 0);
  expect((await drawings()).map(({ parent }) => parent)).toEqual(['a', null]);

  const drawn = await box('.item-annotations .stroke');
  // The box on the screen has room for the arrow's width.
  expect(Math.abs(drawn[0]! - 600)).toBeLessThan(4);
  await tool('select');
  // Pressed on the picture, well away from both arrows. Its own arrow has to move by the same 50
  // and 20 and keep its size.
  await board.drag({ x: 650, y: 350 }, 50, 20);
  expect(await box('.item-annotations .stroke')).toEqual([drawn[0]! + 50, drawn[1]! + 20, ...drawn.slice(2)]);
});

test('what is drawn while one asset is in view shows there, and nothing else on the board', async () => {
  // The double-click further down brings the picture close only with the select tool, which the
  // test before this one chose at its end.
  await board.show('a300,300 ~s350,350');
  const { x, y } = await board.at(320, 320);
  await board.page.mouse.dblclick(x, y);
  await expect.poll(() => board.page.locator('.stroke').count()).toBe(0);
  await tool('pen');
  await board.drag({ x: 320, y: 350 }, 30, 10);
  await board.frame();
  // The one stroke is the new one: `s` was gone from view before the pen was taken up. Back on the
  // board both show, so `s` was only hidden.
  expect(await board.page.locator('.stroke').count()).toBe(1);
  await board.page.click('#asset-focus-back');
  await expect.poll(() => board.page.locator('.stroke').count()).toBe(2);
  await tool('select');
});

test('the eraser takes whatever it crosses in one step, and spares what is locked', async () => {
  const column = (x: number) => line(x, 500, x, 700);
  await board.show({
    annotations: [
      drawing('a', column(600)),
      drawing('b', { ...column(700), locked: true }),
      drawing('c', { type: 'box', shape: 'ellipse', ...line(740, 500, 800, 700) }),
      drawing('d', { type: 'text', text: 'Clay', fontSize: 20, points: [{ x: 860, y: 600 }], textWidth: 60 }),
      drawing('e', column(1000)),
    ],
  });
  await tool('eraser');
  // At zoom 1 a single move of 380 would be tried at 48 points, 8 pixels or less apart, so no thin
  // line is jumped over. The way ends at x 940, which leaves `e` 60 away and beyond the reach of
  // 12.
  await board.drag({ x: 560, y: 600 }, 380, 0);
  expect((await drawings()).map(({ id }) => id)).toEqual(['b', 'e']);
  await undo();
  // One undo brings all three back, and in their old order, which is also the order in which they
  // are stacked.
  expect((await drawings()).map(({ id }) => id)).toEqual(['a', 'b', 'c', 'd', 'e']);
  expect(board.faults).toEqual([]);
});

test('a drawing is moved, scaled away from the opposite corner, and turned', async () => {
  await board.show({ annotations: [drawing('a', { type: 'box', ...line(600, 500, 700, 550) })] });
  await tool('select');
  const grip = async (selector: string, dx: number, dy: number) => {
    const [x, y, w, h] = await box(selector);
    await board.drag({ x: x! + w! / 2, y: y! + h! / 2 }, dx, dy);
  };
  await board.drag({ x: 650, y: 500 }, 10, 10);
  expect(await drawings()).toMatchObject([line(610, 510, 710, 560)]);
  // The corner moves by the box's own size, 100 by 50, so the box doubles to 200 by 100 while the
  // opposite corner stays at 710, 560.
  await grip('.annotation-resize[data-corner=nw]', -100, -50);
  expect(await drawings()).toMatchObject([line(510, 460, 710, 560)]);
  await grip('.annotation-rotate[data-corner=ne]', 0, 200);
  // Reckoned from the corner itself the turn is about 83 degrees. The handle's exact place shifts
  // that a little, so only a lower bound is asked for.
  expect((await drawings())[0]!.rotation).toBeGreaterThan(30);
  for (let step = 0; step < 3; step++) await undo();
  expect(await drawings()).toMatchObject([line(600, 500, 700, 550)]);
  expect(board.faults).toEqual([]);
});
