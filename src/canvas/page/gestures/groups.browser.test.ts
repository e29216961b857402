// Groups under the pointer. Each case is a board before and after one gesture, and one undo step.

import { beforeAll, beforeEach, expect, test } from 'vitest';
import { type BoardPage, openBoard } from '../../../../tests/board.ts';

declare const boardHistory: typeof import('../board/history.ts');

let board: BoardPage;
beforeAll(async () => {
  board = await openBoard();
});
beforeEach(() => {
  board.faults.length = 0;
});

type At = readonly [x: number, y: number];

/** Drags from one board point by way of others, and rests for a while before letting go. */
const drag =
  (rest: number, ...path: readonly At[]) =>
  async () => {
    const { mouse } = board.page;
    for (const [i, [x, y]] of path.entries()) {
      const at = await board.at(x, y);
      await mouse.move(at.x, at.y, { steps: i ? 3 : 1 });
      if (!i) await mouse.down();
    }
    await board.page.waitForTimeout(rest);
    await mouse.up();
    await board.frame();
  };
const hold = 260;
const press = (name: string) => async () => {
  await board.page.getByRole('button', { name, exact: true }).click();
  await board.frame();
};

// An item is 100 × 100, and the frame of its group reaches 20 further, 48 above it.
const cases: readonly [name: string, before: string, after: string, act: () => Promise<void>][] = [
  [
    'an item held over a group goes into it',
    '#g a300,300@g b600,300',
    'a300,300@g b310,310@g #g',
    drag(hold, [650, 350], [360, 360]),
  ],
  ['one let go at once does not', '#g a300,300@g b600,300', 'a300,300@g b310,310 #g', drag(0, [650, 350], [360, 360])],
];
for (const [name, before, after, act] of cases)
  test(name, async () => {
    await board.show(before);
    await act();
    expect(await board.text()).toBe(after);
    await board.page.evaluate(() => boardHistory.undo());
    const { scene, text } = await import('../../../model/notation.ts');
    expect(await board.text()).toBe(text(scene(before)));
    expect(board.faults).toEqual([]);
  });
void press;
