// Drawings as elements: which are there, in which order, and what a change writes.

import { beforeAll, beforeEach, expect, test } from 'vitest';
import { type BoardPage, openBoard } from '../../../../tests/board.ts';
import type { Annotation } from '../../../model/scene.ts';
import { drawing, group, item } from '../../../model/small-scene.ts';

let board: BoardPage;
beforeAll(async () => {
  board = await openBoard();
});
beforeEach(() => {
  board.faults.length = 0;
});

const at = (x: number, y: number, fields: Partial<Annotation> = {}): Partial<Annotation> => ({
  points: Array.from({ length: 20 }, (_, i) => ({ x: x + i * 10, y: y + 40 * Math.sin(i / 2) })),
  ...fields,
});
const ends = (x: number, y: number, w: number, h: number) => ({
  points: [
    { x, y },
    { x: x + w, y: y + h },
  ],
});

test('try', async () => {
  await board.show({
    items: [item('a', { x: 700, y: 200, w: 300, h: 200, rotation: 20 })],
    annotations: [
      drawing('pen', at(200, 200, { color: '#e4572e' })),
      drawing('high', at(200, 300, { type: 'highlighter', color: '#e4572e', width: 5 })),
      drawing('arrow', { type: 'arrow', ...ends(200, 400, 150, 50), color: '#333333', opacity: 0.5, width: 6 }),
      drawing('box', {
        type: 'box',
        ...ends(400, 400, 100, 60),
        color: '#333333',
        fill: '#ffcc00',
        opacity: 0.5,
        width: 8,
      }),
      drawing('el', { type: 'box', shape: 'ellipse', ...ends(520, 400, 100, 60) }),
      drawing('tri', { type: 'box', shape: 'triangle', ...ends(400, 500, 100, 60) }),
      drawing('dia', { type: 'box', shape: 'diamond', ...ends(520, 500, 100, 60), rotation: 30 }),
      drawing('text', {
        type: 'text',
        text: 'Ink from the cup,\nclay from the bottle',
        points: [{ x: 200, y: 600 }],
        textWidth: 260,
        textHeight: 80,
        fontSize: 24,
        bold: true,
        color: '#e4572e',
      }),
      drawing('att', {
        parent: 'a',
        baseWidth: 150,
        points: [
          { x: 0.1, y: 0.1 },
          { x: 0.5, y: 0.9 },
          { x: 1.2, y: 0.5 },
        ],
      }),
      drawing('att2', {
        type: 'text',
        text: 'On it',
        parent: 'a',
        baseWidth: 150,
        fontSize: 18,
        points: [{ x: 0.3, y: 0.5 }],
        textWidth: 80,
        textHeight: 30,
      }),
    ],
  });
  await board.page.screenshot({ path: '/tmp/h9/a.png' });
  expect(board.faults).toEqual([]);
});
