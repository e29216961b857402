/*
 * Drives the chat in a real page, with the pointer moved to the right edge and away again, and
 * checks whether the panel is visible once the waits have passed. The tests that move the pointer
 * share one page, so each begins with what the one before left: a hidden panel and the pointer far
 * from the edge. The last cases only calculate, from a box and the size of the window.
 */
import { expect, test } from 'vitest';
import { openChatPage } from '../../../../tests/chat-page.ts';
import { prepare } from '../../../../tests/page.ts';
import { holdWaits } from '../../../../tests/waits.ts';

declare const hover: typeof import('./hover.ts');
declare const width: typeof import('./width.ts');

const page = await openChatPage(
  { hover: '../src/chat/page/panel/hover.ts', width: '../src/chat/page/panel/width.ts' },
  { width: 1200, height: 700 },
);
const pass = await holdWaits(page, 150);
await prepare(page, () => {
  panel.panelParts.add(width.measureWidth);
  // A class on the body stands for something else having the edge, so a test can switch it while
  // the page runs.
  hover.installHover({ isTaken: () => document.body.classList.contains('taken'), isBusy: () => false });
  panel.setChatBoard(core.boardPlace);
});
/** Once it has had time to come, or to go. */
const isShown = async () => {
  // 1200 ms in all, more than the 180 until the chat comes and the 700 until it goes.
  for (const milliseconds of [400, 400, 400]) await pass(milliseconds);
  return page.locator('#board-chat').isVisible();
};
/**
 * The second step makes sure of a movement even if the pointer already stood at the first place.
 * From 84 it reaches 85, still above the zone, which begins below 86; 90 and 91 are inside.
 */
const move = async (x: number, y: number) => {
  await page.mouse.move(x, y);
  await page.mouse.move(x, y + 1);
};

test('the chat comes when the pointer reaches the edge, and goes when it has been left', async () => {
  await move(1180, 84);
  expect(await isShown()).toBe(false);
  await page.evaluate(() => document.body.classList.add('taken'));
  await move(1180, 90);
  expect(await isShown()).toBe(false);
  await page.evaluate(() => document.body.classList.remove('taken'));
  await move(1180, 90);
  expect(await isShown()).toBe(true);
  await move(300, 300);
  expect(await isShown()).toBe(false);
});

test('what is being written keeps it open', async () => {
  await move(1180, 300);
  expect(await isShown()).toBe(true);
  await page.locator('.bc-rich-input').click();
  await move(300, 300);
  expect(await isShown()).toBe(true);
  // The timer that found the field in use has ended without starting another. The click takes the
  // focus away, and moving the pointer starts the wait again.
  await page.mouse.click(300, 305);
  await move(300, 310);
  expect(await isShown()).toBe(false);
});

// The gap beside the panel counts: 1200 − 848 is 352, not 340. With a left of −20 it would be
// 1220, and the window's 1200 is the limit.
test.each([
  [{ width: 340, left: 848, top: 64, bottom: 688 }, 352],
  [{ width: 340, left: -20, top: 64, bottom: 688 }, 1200],
  [{ width: 340, left: 848, top: 64, bottom: 500 }, 0],
  [{ width: 0, left: 0, top: 0, bottom: 0 }, 0],
])('%j takes %d px of the window', async (box, expected) => {
  expect(await page.evaluate((box) => width.visibleChatWidth(box, 1200, 700), box)).toBe(expected);
});
