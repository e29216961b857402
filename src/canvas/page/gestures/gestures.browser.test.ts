// Items under the pointer: one gesture, one undo step, and a board that can always be saved.

import { expect, test } from 'vitest';
import { openBoard } from '../../../../tests/board.ts';
import { drawing, item } from '../../../../tests/small-scene.ts';

/**
 * These names exist in the page, not in the test runner. The callbacks given to evaluate run
 * there, so the names may be used inside such a callback and nowhere else here; the declarations
 * give them their types.
 */
declare const boardHistory: typeof import('../board/history.ts');
declare const boardCamera: typeof import('../board/camera.ts');
declare const boardTool: typeof import('../board/tool.ts');
declare const selection: typeof import('../board/selection.ts');

/**
 * One board serves all the tests below. Each of them therefore begins with show, and what a test
 * changes beyond the scene, such as the tool, it has to put back itself.
 */
const board = await openBoard({
  boardTool: '../src/canvas/page/board/tool.ts',
  selection: '../src/canvas/page/board/selection.ts',
});

/**
 * Gives back a function instead of dragging, so that the table of cases can name a drag before its
 * board is shown.
 */
const drag =
  (id: string, dx: number, dy = 0) =>
  () =>
    board.drag(id, dx, dy);
/**
 * A board is written as ids with their places, the lowest item first, and "!" marks a locked one.
 * So "b500,300 a340,300" says that a has moved by 40 and now lies above b.
 */
const cases: readonly [name: string, before: string, after: string, act: () => Promise<void>][] = [
  ['a drag moves an item and raises it', 'a300,300 b500,300', 'b500,300 a340,300', drag('a', 40)],
  ['a click raises an item', 'a300,300 b500,300', 'b500,300 a300,300', () => board.click('a')],
  ['a locked item stays', '!a300,300 b500,300', '!a300,300 b500,300', drag('a', 40)],
];
for (const [name, before, after, act] of cases)
  test(name, async () => {
    await board.show(before);
    await act();
    expect(await board.text()).toBe(after);
    // One undo must lead all the way back: if the move and the raise were two steps, half of the
    // gesture would still be there. The locked item recorded nothing, so there the undo must find
    // nothing to take back.
    await board.page.evaluate(() => boardHistory.undo());
    expect(await board.text()).toBe(before);
    expect(board.faults).toEqual([]);
  });

// At 500, b lies clear of a, so raising a changes nothing that can be seen; at 370 the two
// overlap. Clear of each other, the raise is taken back along with the drag before it, so one undo
// gives b500 again. Overlapping, the same undo leaves b at 380 and takes back the raise alone.
test('an undo takes a raise back alone only if that can be seen', async () => {
  const undone: string[] = [];
  for (const beside of [500, 370]) {
    await board.show(`a300,300 b${beside},300`);
    await board.click('a');
    // The first click raises a in both rounds, but it offers an undo in the round where the items
    // overlap.
    expect(await board.page.locator('#undo').isDisabled()).toBe(beside === 500);
    await board.click('b');
    await board.drag('b', 10, 0);
    await board.click('a');
    for (const way of ['undo', 'redo'] as const) {
      // The callback runs in the page and can't see the loop's variable, so the variable is handed
      // over as an argument.
      await board.page.evaluate((way) => boardHistory[way](), way);
      undone.push(await board.text());
    }
  }
  expect(undone).toEqual(['a300,300 b500,300', 'b510,300 a300,300', 'a300,300 b380,300', 'b380,300 a300,300']);
});

// The click raises a after the undo, and that must not throw away what can be redone. The redo
// moves b to 540 and leaves a on top, and two undos then lead back to the first board.
test('whoever has pressed on a picture to look at it can still redo', async () => {
  await board.show('a300,300 b500,300');
  await board.drag('b', 40, 0);
  await board.page.evaluate(() => boardHistory.undo());
  await board.click('a');
  await board.page.evaluate(() => boardHistory.redo());
  expect(await board.text()).toBe('b540,300 a300,300');
  for (const _ of [1, 2]) await board.page.evaluate(() => boardHistory.undo());
  expect(await board.text()).toBe('a300,300 b500,300');
});

// On pictures this small the handles could cover everything. The middle must still move the
// picture, while the place for turning lies outside the corner.
for (const size of [6, 24])
  test(`a selected picture of ${size} pixels on the screen moves by its middle, and turns from beside its corner`, async () => {
    await board.show({ items: [item('a', { x: 300, y: 300, w: size, h: size })] });
    await board.click('a');
    await board.drag('a', 40, 0);
    expect(await board.text()).toBe('a340,300');
    // The picture now begins at 340, so for a size of 6 the press is at 355,291: 9 pixels to the
    // right of its top right corner and 9 above it. Pulling down from there turns it clockwise.
    await board.drag({ x: 340 + size + 9, y: 300 - 9 }, 0, 60);
    expect((await board.scene()).items[0]!.rotation).toBeGreaterThan(30);
  });

// a is selected throughout. The first press lands in the middle of b, which is not selected, so
// Escape also has to give the selection back; the second lands on the lower right corner of a, and
// the pen begins its stroke over b.
for (const [name, tool, at] of [
  ['drag', 'select', { x: 550, y: 350 }],
  ['drag of a corner', 'select', { x: 400, y: 400 }],
  ['stroke', 'pen', { x: 550, y: 350 }],
] as const)
  test(`Escape takes back a ${name}, and the selection and the tool stay`, async () => {
    await board.show('b500,300 a300,300');
    await board.click('a');
    await board.page.evaluate((name) => boardTool.setTool(name), tool);
    const { mouse, keyboard } = board.page;
    const before = await board.scene();
    await mouse.move(at.x, at.y);
    await mouse.down();
    await mouse.move(at.x + 60, at.y + 60, { steps: 3 });
    await board.frame();
    await keyboard.press('Escape');
    // The button is still down after Escape. Moving on and letting go must neither take the
    // gesture up again nor finish it.
    await mouse.move(at.x + 90, at.y);
    await mouse.up();
    expect(await board.scene()).toEqual(before);
    expect(await board.page.evaluate(() => [boardTool.tool, selection.selected.size])).toEqual([tool, 1]);
    // The board is shared, so the pen must not be left in hand for the next test.
    await board.page.evaluate(() => boardTool.setTool('select'));
    expect(board.faults).toEqual([]);
  });

// The points of a stroke on a picture are fractions of that picture. This one runs from 320 to 480
// at a height of 400, right through the middle where the picture is taken. Its fractions must be
// the same afterwards, since it moves with its parent.
test('a picture is dragged by a locked stroke that is on it', async () => {
  const points = [
    { x: 0.1, y: 0.5 },
    { x: 0.9, y: 0.5 },
  ];
  const stroke = drawing('s', { parent: 'a', baseWidth: 200, width: 10, locked: true, points });
  await board.show({ items: [item('a', { x: 300, y: 300, w: 200, h: 200 })], annotations: [stroke] });
  await board.drag('a', 40, 0);
  expect(await board.text()).toBe('a340,300 !~s0.1,0.5');
});

test('a stroke lies under the hand that drags it with a picture, and goes back with Escape', async () => {
  const points = [300, 350, 400].map((x) => ({ x, y: 450 }));
  await board.show({ items: [item('a', { x: 300, y: 300 })], annotations: [drawing('s', { points })] });
  const before = await board.text();
  // Measures where the stroke is drawn, not what the scene says, because the two could part while
  // a drag is under way.
  const left = () => board.page.locator('.stroke').evaluate((stroke) => Math.round(stroke.getBoundingClientRect().x));
  const start = await left();
  await board.page.evaluate(() => {
    selection.setSelection(['a'], [], ['s']);
  });
  // The first round is given up with Escape and the second is kept. Both start from the same
  // place, so the second also shows that nothing of the first is left over.
  for (const isKept of [false, true]) {
    await board.page.mouse.move(350, 350);
    await board.page.mouse.down();
    await board.page.mouse.move(420, 350);
    await board.frame();
    expect(await left()).toBe(start + 70);
    if (!isKept) await board.page.keyboard.press('Escape');
    await board.page.mouse.up();
    await board.frame();
    expect(await left()).toBe(isKept ? start + 70 : start);
    if (!isKept) expect(await board.text()).toBe(before);
  }
  // The scene must agree with the screen in the end: 420 - 350 = 70 for each point, added once
  // although two drags were begun.
  expect((await board.scene()).annotations[0]!.points).toEqual(points.map(({ x, y }) => ({ x: x + 70, y })));
});

// The double-click brings a close and so moves the camera. Pressing beside it leads back to the
// board, where the rectangle from 170 to 290 meets b, which lies between 180 and 280, and stops
// short of a at 300. Measured with the camera of the press, it would cover some other part of the
// board.
test('a rectangle drawn beside a picture that fills the window selects what it meets on the board', async () => {
  await board.show('a300,300 b180,180');
  const { mouse } = board.page;
  await mouse.dblclick(350, 350);
  await board.page.locator('#asset-focus').waitFor();
  await mouse.move(170, 170);
  await mouse.down();
  await mouse.move(290, 290);
  await mouse.up();
  await board.frame();
  expect(await board.page.evaluate(() => [...selection.selected])).toEqual(['b']);
});

test('a double-click brings a turned picture close as it is seen', async () => {
  await board.show({ items: [item('a', { x: 300, y: 300, w: 400, rotation: 90 })] });
  const { mouse, keyboard } = board.page;
  const focus = board.page.locator('#asset-focus');
  // Turned by 90 degrees about its middle, the picture stands upright around x = 500. This point
  // lies in the box that it would fill unturned, so nothing may open; 500,170 lies above that box
  // but within the turned picture.
  await mouse.dblclick(320, 350);
  await board.frame();
  expect(await focus.isVisible()).toBe(false);
  await mouse.dblclick(500, 170);
  await focus.waitFor();
  // Wholly inside the window from top to bottom, yet taller than half of it: a picture brought
  // close by its unturned height would fail one of these.
  const fits = () =>
    board.page.locator('.reference').evaluate((element) => {
      const { top, bottom, height } = element.getBoundingClientRect();
      return [top >= 0, bottom <= innerHeight, height > innerHeight / 2];
    });
  await expect.poll(fits).toEqual([true, true, true]);
  await keyboard.press('Escape');
  await focus.waitFor({ state: 'hidden' });
});

test('a second finger lets go of what the first one drags', async () => {
  await board.show('a300,300 b500,300');
  const touches = await board.page.context().newCDPSession(board.page);
  // Each call lists all the fingers that are down. The place in the list is the id, so the first
  // finger has to stay first when the second joins it, and an empty list lifts both.
  const touch = async (type: 'touchStart' | 'touchMove' | 'touchEnd', ...fingers: [x: number, y: number][]) => {
    const touchPoints = fingers.map(([x, y], id) => ({ id, x, y }));
    await touches.send('Input.dispatchTouchEvent', { type, touchPoints });
  };
  await touch('touchStart', [350, 350]);
  await touch('touchMove', [350, 450]);
  await touch('touchStart', [350, 450], [550, 350]);
  // The first finger goes 250 further down, but a stays at 400, where it was let go. The second
  // has taken b and moves it by 100. These are two undo steps: the undo takes back b and leaves a.
  await touch('touchMove', [350, 700], [550, 450]);
  await touch('touchEnd');
  expect(await board.text()).toBe('a300,400 b500,400');
  await board.page.evaluate(() => boardHistory.undo());
  expect(await board.text()).toBe('b500,300 a300,400');
  expect(board.faults).toEqual([]);
});

test('the wheel scrolls a long list, and zooms the board beside it', async () => {
  const items = Array.from({ length: 30 }, (_, at) => ({ id: `${at}`, text: `Step ${at}`, checked: false }));
  await board.show({
    items: [item('a', { type: 'note', checklist: { version: 1, items }, x: 300, y: 300, w: 200, h: 200 })],
  });
  const list = board.page.locator('.checklist-note.scrolls');
  await list.waitFor();
  const zoom = () => board.page.evaluate(() => boardCamera.camera().z);
  // Between the fields, which scroll by themselves.
  await board.page.mouse.move(303, 400);
  await board.page.mouse.wheel(0, 60);
  await expect.poll(() => list.evaluate((element) => element.scrollTop)).toBe(60);
  // Asked after the scrolling has arrived. Before that, a zoom of 1 would prove nothing, as the
  // wheel might not have been handled yet.
  expect(await zoom()).toBe(1);
  await board.page.mouse.move(600, 400);
  await board.page.mouse.wheel(0, 60);
  await expect.poll(zoom).toBeLessThan(1);
});

test('over the rows of a list that has nothing to scroll, the wheel zooms as elsewhere', async () => {
  const items = [{ id: '0', text: 'Step', checked: false }];
  await board.show({
    items: [item('a', { type: 'note', checklist: { version: 1, items }, x: 300, y: 300, w: 200, h: 200 })],
  });
  // The pointer is over a field this time, and a single short row leaves neither the field nor the
  // list anything to scroll.
  await board.page.hover('.checklist-row textarea');
  await board.page.mouse.wheel(0, 60);
  await expect.poll(() => board.page.evaluate(() => boardCamera.camera().z)).toBeLessThan(1);
});

test('the board can be zoomed while it is dragged', async () => {
  await board.show('a300,300');
  const { mouse } = board.page;
  await mouse.move(600, 400);
  await mouse.down({ button: 'middle' });
  await mouse.move(650, 400);
  await mouse.wheel(0, 300);
  const zoom = () => board.page.evaluate(() => boardCamera.camera().z);
  await expect.poll(zoom).toBeLessThan(1);
  const zoomed = await zoom();
  // What lay under the pointer at the press is still there.
  await mouse.move(700, 450);
  await mouse.up({ button: 'middle' });
  expect(await zoom()).toBe(zoomed);
  // The board point 600,400 was under the pointer at the press. The pointer ends at 700,450, so
  // that point must be there too, although the zoom changed on the way.
  const { x, y } = await board.at(600, 400);
  expect([Math.round(x), Math.round(y)]).toEqual([700, 450]);
});

test('a text that is too long for its note scrolls by the edge of the note', async () => {
  const text = 'What we said about this one. '.repeat(40);
  await board.show({ items: [item('a', { type: 'note', text, x: 300, y: 300, w: 200, h: 200, rotation: 90 })] });
  const note = board.page.locator('.note.scrolls');
  await note.waitFor();
  // As far as the text can scroll: its full height less what the note shows.
  const longest = await note.evaluate((element) => element.scrollHeight - element.clientHeight);
  // Turned by a quarter, its right edge lies below and its top on the right.
  await board.drag({ x: 495, y: 495 }, -195, 0);
  expect(await note.evaluate((element) => element.scrollTop)).toBeCloseTo(longest, 0);
  expect((await board.scene()).items).toMatchObject([{ x: 300, y: 300 }]);
});

test('the Review button of the selected picture is there again once the board has been moved', async () => {
  await board.show('a300,300');
  await board.click('a');
  const { mouse } = board.page;
  const review = board.page.locator('#floating-review');
  await mouse.move(100, 700);
  await mouse.down({ button: 'middle' });
  await mouse.move(140, 730);
  // Waited for while the button is still down. Without this, the last wait would also pass if the
  // button on the picture had never gone away.
  await review.waitFor({ state: 'hidden' });
  await mouse.up({ button: 'middle' });
  await review.waitFor();
});
