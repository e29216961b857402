/*
 * Checks which drawing drawingToErase picks, by distance first and then by stacking. The first
 * test lays down one drawing per case, without a parent and with nothing spared, so that shape,
 * pointer and zoom alone decide. The second piles four drawings up at one spot and changes only
 * which are spared, to see the pick move down the pile.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import { drawing, item } from '../../tests/small-scene.ts';
import type { Annotation } from '../model/scene.ts';
import { drawingToErase } from './eraser.ts';

const line = (...points: [x: number, y: number][]) => ({ points: points.map(([x, y]) => ({ x, y })) });

test('the eraser takes what comes within 10 pixels of the pointer, more for thick lines', () => {
  const level = line([0, 0], [100, 0]);
  const box = { type: 'box', ...line([0, 0], [200, 100]) } as const;
  // The reach shrinks with the zoom, while the line's own half width does not: a line of width 2
  // is hit up to 10 / 1 + 1 = 11 away at zoom 1, but only up to 10 / 4 + 1 = 3.5 at zoom 4, where
  // 3.6 misses. The diamond and the ellipse are touched far from the sides of their box, since
  // those sides would count too.
  const cases: [name: string, drawing: Partial<Annotation>, x: number, y: number, zoom: number, taken: boolean][] = [
    ['a thin line', { ...level, width: 2 }, 50, 10.9, 1, true],
    ['a thin line', { ...level, width: 2 }, 50, 11.1, 1, false],
    ['beyond its end', { ...level, width: 2 }, 111.1, 0, 1, false],
    ['zoomed in', { ...level, width: 2 }, 50, 3.6, 4, false],
    ['a highlighter', { ...level, width: 2, type: 'highlighter' }, 50, 14.9, 1, true],
    ['a dot', line([5, 5]), 5, 14, 1, true],
    ['turned', { ...level, rotation: 90 }, 50, 45, 1, true],
    ['turned away', { ...level, rotation: 90 }, 90, 0, 1, false],
    ['the head of an arrow', { ...level, type: 'arrow', width: 20 }, 25, 35, 10, true],
    ['the inside of a box', { ...box, fill: '#ffffff' }, 100, 50, 1, false],
    ['a side of a box', box, 100, 92, 1, true],
    ['a diamond', { ...box, shape: 'diamond' }, 50, 25, 1, true],
    ['an ellipse', { ...box, shape: 'ellipse' }, 100 - Math.SQRT1_2 * 100, 50 - Math.SQRT1_2 * 50, 8, true],
    ['a text', { type: 'text', ...line([0, 20]), fontSize: 20, textWidth: 80, textHeight: 40 }, 85, 45, 1, true],
    [
      'beside a text',
      { type: 'text', ...line([0, 20]), fontSize: 20, textWidth: 80, textHeight: 40 },
      87,
      45,
      1,
      false,
    ],
    ['nothing', { points: [] }, 0, 0, 1, false],
  ];
  for (const [name, fields, x, y, zoom, taken] of cases) {
    const found = drawingToErase(
      [drawing('a', fields)],
      { x, y },
      zoom,
      () => undefined,
      () => false,
    );
    assert.equal(!!found, taken, `${name} at ${x}, ${y}`);
  }
});

test('the topmost drawing goes, unless it is spared or on another page', () => {
  const pdf = item('1', { type: 'pdf', x: 100, rotation: 180 });
  // The item stands on its head, so its corner is at 200, 100.
  const onPage = (id: string, page: number) => drawing(id, { parent: '1', page, ...line([0, 0]) });
  // The last one lies on top. 'other' is on page 2 and is passed over, so the first pick is
  // 'shown'.
  const drawings = [
    drawing('low', line([200, 100])),
    drawing('top', line([200, 100])),
    onPage('shown', 1),
    onPage('other', 2),
  ];
  const take = (...spared: string[]) =>
    drawingToErase(
      drawings,
      { x: 201, y: 99 },
      1,
      () => pdf,
      (each) => spared.includes(each.id),
    )?.id;
  assert.deepEqual([take(), take('shown'), take('shown', 'top')], ['shown', 'top', 'low']);
});
