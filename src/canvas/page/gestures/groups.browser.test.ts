// Groups under the pointer. Each case is a board before and after one gesture, and one undo step.

import { expect, test } from 'vitest';
import { openBoard } from '../../../../tests/board.ts';
import { holdWaits } from '../../../../tests/waits.ts';

declare const boardHistory: typeof import('../board/history.ts');

const board = await openBoard();
/**
 * 200 is how long group-drop.ts wants things to be held over a group. A hold lets 300 pass, which
 * is enough for it; a drag lets none pass before it lets go.
 */
const pass = await holdWaits(board.page, 200);

type At = readonly [x: number, y: number];

/** Drags from one board point by way of others. What is held over a group waits until that is ready. */
const move =
  (isHeld: boolean) =>
  (...path: readonly At[]) =>
  async () => {
    const { mouse } = board.page;
    // The pointer goes straight to the first point and presses there. It reaches each later point
    // in three steps, so that the gesture sees moves on the way and not just the end.
    for (const [i, [x, y]] of path.entries()) {
      const at = await board.at(x, y);
      await mouse.move(at.x, at.y, { steps: i ? 3 : 1 });
      if (!i) await mouse.down();
    }
    await board.frame();
    if (isHeld) await pass(300);
    await mouse.up();
    await board.frame();
  };
/**
 * The two differ in nothing but the wait before the button comes up. The same path from 650,350 to
 * 360,360 moves b by -290,10 to 310,310 either way, but it belongs to the group only after a hold.
 */
const drag = move(false);
const hold = move(true);
const press = (name: string) => async () => {
  await board.page.getByRole('button', { name, exact: true }).first().click();
  await board.frame();
};

// An item is 100 × 100, and the frame of its group reaches 20 further, 48 at the top.
const cases: readonly [name: string, before: string, after: string, act: () => Promise<void>][] = [
  [
    'an item that is held over a group goes into it',
    '#g a300,300@g b600,300',
    'a300,300@g b310,310@g #g',
    hold([650, 350], [360, 360]),
  ],
  [
    'one that is let go at once does not',
    '#g a300,300@g b600,300',
    'a300,300@g b310,310 #g',
    drag([650, 350], [360, 360]),
  ],
  [
    'the last item that is dragged out of a group leaves its frame where it was',
    '#g a300,300@g',
    'a600,300 #g280,252',
    drag([350, 350], [650, 350]),
  ],
  [
    'one that is dragged to the edge stays',
    '#g a300,300@g b300,450@g',
    'b300,450@g a360,300@g #g',
    drag([350, 350], [410, 350]),
  ],
  [
    'of a group, the innermost frame takes an item in',
    '#g #h@g a300,300@h b600,300',
    'a300,300@h b310,310@h #g #h@g',
    hold([650, 350], [360, 360]),
  ],
  [
    'a locked group takes nothing in',
    '!#g a300,300@g b600,300',
    'a300,300@g b310,310 !#g',
    hold([650, 350], [360, 360]),
  ],
  [
    'a frame is dragged with all that is in it',
    '#g200,200 a300,300@g ~s300@g b600,300',
    'a340,300@g b600,300 ~s340@g #g240,200',
    drag([410, 260], [450, 260]),
  ],
  [
    'a group that is dragged onto another lies in it at once',
    '#g100,100 a300,300@g #h100,100 b600,300@h',
    'a600,380@g b600,300@h #g400,180@h #h100,100',
    drag([286, 270], [586, 350]),
  ],
  [
    'and one that is dragged out of another lies on the board',
    '#h100,100 #g100,100@h a300,300@g b300,450@h',
    'a700,300@g b300,450@h #h100,100 #g500,100',
    drag([286, 270], [686, 270]),
  ],
  [
    'a group with something locked in it stays',
    '#g100,100 !a300,300@g b450,300@g',
    '!a300,300@g b450,300@g #g100,100',
    drag([290, 270], [390, 270]),
  ],
  ['a group folds where its frame began', '#g100,100 a300,300@g', 'a300,300@g #g280,252', press('Collapse g')],
];
for (const [name, before, after, act] of cases)
  test(name, async () => {
    await board.show(before);
    await act();
    // Items come first in this text, the lowest first, then drawings, then groups. A frame that is
    // left empty shows its own place: around an item at 300,300 it began at 300 - 20 = 280 and 300
    // - 48 = 252.
    expect(await board.text()).toBe(after);
    await board.page.evaluate(() => boardHistory.undo());
    const { scene, text } = await import('../../../../tests/notation.ts');
    // The cases name their groups first and the board names them last, so the board before is read
    // and written out again to compare like with like.
    expect(await board.text()).toBe(text(scene(before)));
    expect(board.faults).toEqual([]);
  });
