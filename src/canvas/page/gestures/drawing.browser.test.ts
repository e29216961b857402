// Drawing with a real pointer: one stroke is one undo step, and the board can be saved after it.

import { beforeAll, beforeEach, expect, test } from 'vitest';
import { type BoardPage, openBoard } from '../../../../tests/board.ts';
import type { Annotation } from '../../../model/scene.ts';
import { drawing, item } from '../../../model/small-scene.ts';

declare const boardHistory: typeof import('../board/history.ts');

let board: BoardPage;
beforeAll(async () => {
  board = await openBoard();
  await board.page.evaluate(() => document.body.classList.add('controls-pinned'));
});
beforeEach(() => {
  board.faults.length = 0;
});

const tool = (name: string) => board.page.click(`#toolbox [data-tool=${name}]`, { timeout: 3000 });
const drawings = async () => (await board.scene()).annotations;
const last = async () => (await drawings()).at(-1)!;

test('try', async () => {
  await board.show({ items: [item('a', { x: 700, y: 200, w: 300, h: 200 })] });
  await tool('pen');
  const { mouse } = board.page;
  await mouse.move(300, 300);
  await mouse.down();
  for (let i = 0; i < 60; i++) await mouse.move(300 + i * 5, 300 + 60 * Math.sin(i / 6));
  await board.page.screenshot({ path: '/tmp/h9/b1.png' });
  await mouse.up();
  await tool('highlighter');
  await board.drag({ x: 300, y: 450 }, 200, 30);
  await tool('arrow');
  await board.drag({ x: 300, y: 500 }, 200, 30);
  await tool('box');
  await board.page.screenshot({ path: '/tmp/h9/b2.png' });
  await board.page.click('[data-shape=ellipse]');
  await board.drag({ x: 300, y: 550 }, 200, 100);
  await tool('select');
  await board.page.mouse.click(300, 600);
  await board.frame();
  await board.page.screenshot({ path: '/tmp/h9/b3.png' });
  console.log(JSON.stringify((await drawings()).map((d) => ({ ...d, points: d.points.length }))));
  expect(board.faults).toEqual([]);
});
