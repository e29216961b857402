/*
 * Walks through what can be reached from three places on the board, and checks that typing in a
 * dialog doesn't act on the board behind it. Each case gives walk a way to start afresh and a text
 * to watch, and expects no faults.
 */
import { expect, test } from 'vitest';
import { openBoard } from '../../../../tests/board.ts';
import { walk } from '../../../../tests/walk.ts';

const board = await openBoard();
const { page } = board;

const pictures = 'a300,300 b500,300';
/**
 * Left out by their labels. "Record" and "Change" stay in if "New board" follows.
 */
const others = /^(Close window|Switch to|Warm|Cool|(Record|Change) (?!.*New board))/;

test.each([
  ['the title bar', '#titlebar, #topbar', undefined],
  ['the menu of the board', '#canvas-menu', { x: 900, y: 600 }],
  ['the menu of the selection', '#inspector', { x: 320, y: 320 }],
])('what is typed in a dialog that opens from %s stays there', { timeout: 600_000 }, async (_, menu, place) => {
  const faults = await walk({
    ...{ page, within: `${menu}, .vq-menu-surface, dialog`, leaveOut: others, isAtOnce: true },
    // Dialogs are closed before the board is shown anew, and the menu is opened last.
    async reset() {
      await page.evaluate(() => {
        for (const dialog of document.querySelectorAll('dialog')) dialog.close('cancel');
      });
      await page.keyboard.press('Escape');
      await board.show(pictures);
      // The title bar comes when the pointer is near.
      const { x, y } = place ? await board.at(place.x, place.y) : { x: 600, y: 1 };
      await (place ? page.mouse.click(x, y, { button: 'right' }) : page.mouse.move(x, y));
    },
    // Elsewhere keys are the board's shortcuts.
    async watched() {
      // Without an open dialog the answer is constant, so changes to the board don't count. With
      // one, a text ending in " #g" is cut before it.
      const isOpen = (await page.locator('dialog[open]').count()) > 0;
      // "Group" makes one, and asks for its name.
      return isOpen ? (await board.text()).split(' #')[0]! : pictures;
    },
  });
  expect(faults).toEqual([]);
});
