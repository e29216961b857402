// Items under the pointer: one gesture, one undo step, and a board that can always be saved.

import { beforeAll, beforeEach, expect, test } from 'vitest';
import { type BoardPage, openBoard } from '../../../../tests/board.ts';

let board: BoardPage;
beforeAll(async () => {
  board = await openBoard();
});
beforeEach(() => {
  board.faults.length = 0;
});

const drag =
  (id: string, dx: number, dy = 0) =>
  () =>
    board.drag(id, dx, dy);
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
    await board.page.evaluate(() => boardHistory.undo());
    expect(await board.text()).toBe(before);
    expect(board.faults).toEqual([]);
  });

declare const boardHistory: typeof import('../board/history.ts');
