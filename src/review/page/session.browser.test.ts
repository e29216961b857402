// Going into a review and out of it, with real keys and presses.

import { expect, test } from 'vitest';
import { openBoard } from '../../../tests/board.ts';
import { drawing, group, item } from '../../../tests/small-scene.ts';
import type { Scene } from '../../model/scene.ts';

/**
 * These are types alone. The modules exist in the page, so the names can be used just within
 * functions given to `evaluate`.
 */
declare const boardScene: typeof import('../../canvas/page/board/scene.ts');
declare const boardEdits: typeof import('../../canvas/page/board/edits.ts');
declare const boardCamera: typeof import('../../canvas/page/board/camera.ts');
declare const selection: typeof import('../../canvas/page/board/selection.ts');
declare const tools: typeof import('../../canvas/page/board/tool.ts');
declare const review: typeof import('./review.ts');

/**
 * The paths start from the folder of the `openBoard` helper, not from this one.
 */
const path = (file: string) => `../src/canvas/page/board/${file}.ts`;
/**
 * One page serves all tests here, so each has to show its own records, and to undo what `show`
 * doesn't reset, such as the window's size.
 */
const board = await openBoard({
  review: '../src/review/page/review.ts',
  selection: path('selection'),
  tools: path('tool'),
});

const box = { w: 400, h: 300 };
/**
 * On the board the first reaches from x 300 to 700 and the second from 800 to 1200, so there is a
 * gap of 100 between them.
 */
const two = { items: [item('a', { x: 300, y: 200, ...box }), item('b', { x: 800, y: 200, ...box })] };

/**
 * Selection, tool and camera are all set to something that a review changes. Otherwise a review
 * that forgot to restore one of them would go unnoticed.
 */
async function open(records: Partial<Scene> = two): Promise<void> {
  await board.show(records);
  await board.page.evaluate(() => {
    selection.setSelection(['b']);
    tools.setTool('pen');
    boardCamera.moveCamera({ x: 10, y: 20, z: 0.7 });
    review.openReview(boardScene.scene.items[0]!);
  });
  await board.frame();
}

/**
 * The keys follow each other without a wait; a frame is awaited once, after the last.
 */
const press = async (...keys: string[]) => {
  for (const key of keys) await board.page.keyboard.press(key);
  await board.frame();
};
/**
 * The selection is spread into an array and the camera copied, because what `evaluate` returns has
 * to be plain data.
 */
const state = () =>
  board.page.evaluate(() => ({
    camera: { ...boardCamera.camera() },
    selected: [...selection.selected],
    tool: tools.tool,
    isOpen: document.body.classList.contains('review-mode'),
  }));
/**
 * Has to agree with what `open` sets before it opens the review.
 */
const before = { camera: { x: 10, y: 20, z: 0.7 }, selected: ['b'], tool: 'pen', isOpen: false };

test('the board is as it was once the review is over', async () => {
  await open();
  // The camera is left out, as it depends on the size of the stage.
  expect(await state()).toMatchObject({ selected: ['a'], tool: 'select', isOpen: true });
  expect(await board.page.locator('[data-id=b]').isVisible()).toBe(false);
  // Nothing was zoomed or moved, so the camera still equals `opening` and a single Escape is
  // enough.
  await press('Escape');
  expect(await state()).toEqual(before);
  expect(await board.page.locator('[data-id=b]').isVisible()).toBe(true);
  expect(board.faults.filter((fault) => !fault.includes('404'))).toEqual([]);
});

test('a picture that was zoomed and moved goes back to its place, and only then to the board', async () => {
  await open();
  // Taken after the fit, so this is the camera that the first Escape has to bring back.
  const { camera } = await state();
  await board.page.mouse.move(500, 400);
  // Upwards by 300 enlarges by e^0.45, about 1.57.
  await board.page.mouse.wheel(0, -300);
  // The right button pans a picture, so zoom and position both differ from the opening.
  await board.page.mouse.down({ button: 'right' });
  await board.page.mouse.move(600, 420);
  await board.page.mouse.up({ button: 'right' });
  await board.frame();
  const moved = await state();
  expect(moved.camera.z).toBeGreaterThan(camera.z);
  await press('Escape');
  expect(await state()).toMatchObject({ camera, isOpen: true });
  await press('Escape');
  expect(await state()).toEqual(before);
});

test('a picture is shown in its own size, and as a whole again', async () => {
  await open();
  const { camera } = await state();
  expect(await board.page.getByRole('complementary', { name: 'Image review' }).isVisible()).toBe(true);
  // The buttons over the stage show while the pointer moves there.
  await board.page.mouse.move(500, 400);
  await board.page.click('#review-expand');
  await board.frame();
  expect((await state()).camera.z).toBe(1);
  // The zoom is exactly 1 now, so the same button fits the whole picture, which must give the very
  // camera of the opening.
  await board.page.click('#review-expand');
  await board.frame();
  expect(await state()).toMatchObject({ camera, isOpen: true });
});

test('one key leads back to the board after the window has another size', async () => {
  await open();
  const size = board.page.viewportSize()!;
  // The stage changes its size with the window and the picture is fitted again, which renews
  // `opening`. With the old one, Escape would first move the camera and leave the review open.
  await board.page.setViewportSize({ width: 900, height: 700 });
  await board.frame();
  await press('Escape');
  expect(await state()).toMatchObject({ isOpen: false });
  // The next tests use the same page and expect its usual size.
  await board.page.setViewportSize(size);
});

test('the tools draw on the picture, and what else the board can do rests', async () => {
  await open();
  await press('r');
  // With the box tool this drag draws on the picture instead of moving it.
  await board.drag('a', 60, 40);
  // After the change to the select tool, the other keys would act on the board if the review let
  // them through.
  await press('v', 'n', 'Delete', 'l', 'f', 'Control+d');
  // The same drag with the select tool: the review takes the press and ignores its movement, so
  // the item stays at 300, 200.
  await board.drag('a', 60, 40);
  const { items, annotations } = await board.scene();
  expect(items.map(({ id, x, y, locked }) => [id, x, y, locked])).toEqual([
    ['a', 300, 200, false],
    ['b', 800, 200, false],
  ]);
  expect(annotations).toMatchObject([{ type: 'box', parent: 'a' }]);
  // Undo is among the commands that pass through to the board, and takes back the box without
  // ending the review.
  await press('Control+z');
  expect((await board.scene()).annotations).toEqual([]);
  expect(await state()).toMatchObject({ isOpen: true });
});

test('the settings of a tool show beside it, and give way to the picture', async () => {
  await open();
  // The click leaves the pointer on the toolbox, where the settings may show.
  await board.page.click('#toolbox [data-tool=box]');
  const settings = board.page.locator('.drawing-settings, #shape-picker');
  const areShown = async () => [await settings.first().isVisible(), await settings.last().isVisible()];
  expect(await areShown()).toEqual([true, true]);
  const { x, y } = await board.at(500, 350);
  // Over the picture the pointer is past the left edge of the stage and off the tools, so the
  // settings give way.
  await board.page.mouse.move(x, y);
  expect(await areShown()).toEqual([false, false]);
  await board.page.hover('#toolbox [data-tool=box]');
  expect(await areShown()).toEqual([true, true]);
});

test('a double-click on a text opens it', async () => {
  const written = { text: 'Warm', points: [{ x: 0.2, y: 0.4 }], parent: 'a', baseWidth: box.w, fontSize: 24 };
  await open({ ...two, annotations: [drawing('t', { type: 'text', ...written })] });
  // The review leaves presses on a drawing to the board, which opens the text. `force` skips
  // Playwright's check that nothing else would receive the click.
  await board.page.locator('.canvas-text-display').dblclick({ position: { x: 20, y: 15 }, force: true });
  // While the text is being edited the review leaves these keys to the field, so "x" replaces all
  // of it.
  await press('Control+a', 'x', 'Control+Enter');
  expect((await board.scene()).annotations).toMatchObject([{ text: 'x' }]);
  expect(await state()).toMatchObject({ isOpen: true });
});

test('a press beside a picture leads back to the board', async () => {
  await open();
  // The upper left corner of the picture. The click goes 20 pixels above its edge, where the
  // select tool ends the review.
  const { x, y } = await board.at(300, 200);
  await board.page.mouse.click(x + 50, y - 20);
  await board.frame();
  expect(await state()).toEqual(before);
});

test('a review ends with what it is about', async () => {
  await open();
  // Takes away the item in review. No comment has been begun on it, so the session closes by
  // itself.
  await board.page.evaluate(() => boardEdits.edit(() => boardScene.scene.items.shift()));
  // What was meant for the review does nothing to the board.
  await press('Backspace', 't');
  // Item b is selected again by now, so a Backspace that got through would have deleted it, and
  // "t" would have changed the tool.
  expect(await state()).toEqual(before);
  expect((await board.scene()).items.map(({ id }) => id)).toEqual(['b']);
  // A press on the board gives it the keys back, and the same Backspace now deletes.
  await board.click('b');
  await press('v', 'Backspace');
  expect((await board.scene()).items).toEqual([]);
});

test('another board has nothing of the review, and its own comments', async () => {
  const comment = { id: 'x', author: 'Ana', text: 'Warmer', start: 0, created: 0, resolved: false, replies: [] };
  // Builds new records on each call, so that the two boards share none, though their items have
  // the same id.
  const commented = () => ({ items: [item('a', { ...two.items[0], type: 'video', videoComments: [comment] })] });
  await open(commented());
  // Fullscreen is one more state that has to end when the board is left.
  await board.page.click('#review-fullscreen');
  await board.page.waitForFunction(() => document.body.classList.contains('review-fullscreen'));
  await board.show(commented());
  // Looks for the word anywhere in the class names, so it covers the mode, the picture, fullscreen
  // and hover classes alike.
  expect(await board.page.evaluate(() => document.body.className)).not.toContain('review');
  expect(await board.page.isVisible('#review-dimmer')).toBe(false);
  await open(commented());
  await board.page.getByText('Resolve', { exact: true }).click();
  // The comment of the board shown last is the one that must be resolved, not a record kept from
  // the board before.
  expect((await board.scene()).items[0]!.videoComments).toMatchObject([{ resolved: true }]);
});

test('a group is gone through from its grid, until that is closed or another board opens', async () => {
  const inGroup = { groups: [group('g')], items: two.items.map((each) => ({ ...each, groupId: 'g' })) };
  await board.show(inGroup);
  const grid = board.page.getByRole('dialog', { name: 'g' });
  const isOpen = () => grid.isVisible();
  const start = () => board.page.evaluate(() => review.openGroupReview(boardScene.scene.groups[0]!));
  await start();
  // Either button has to lead from the item back to the grid, which is hidden during the review.
  for (const way of ['#review-files', '#review-exit']) {
    await grid.getByText('b', { exact: true }).click();
    expect(await isOpen()).toBe(false);
    expect(await board.page.textContent('#review-name')).toBe('b');
    await board.page.mouse.move(500, 400);
    await board.page.click(way);
    expect(await isOpen()).toBe(true);
  }
  // The grid is open and no review is, so Escape closes the grid itself.
  await press('Escape');
  expect(await isOpen()).toBe(false);
  await start();
  await grid.getByText('a', { exact: true }).click();
  // Another board comes while an item from the grid is in review. That closes the review too, but
  // must not bring the grid back.
  await board.show(inGroup);
  expect(await isOpen()).toBe(false);
  expect(await state()).toMatchObject({ isOpen: false });
});

test('what has been deleted while the grid was open is no longer reviewed', async () => {
  await board.show({ groups: [group('g')], items: two.items.map((each) => ({ ...each, groupId: 'g' })) });
  await board.page.evaluate(() => {
    review.openGroupReview(boardScene.scene.groups[0]!);
    // Removes item a after the grid has listed it.
    boardEdits.edit(() => boardScene.scene.items.shift());
  });
  const grid = board.page.getByRole('dialog', { name: 'g' });
  // The grid still offers the deleted item here. Choosing it must open no review, and afterwards
  // the list has item b alone.
  await grid.getByText('a', { exact: true }).click();
  expect(await state()).toMatchObject({ isOpen: false });
  expect(await grid.locator('.review-file-name').allTextContents()).toEqual(['b']);
  await press('Escape');
});
