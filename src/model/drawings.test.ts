/*
 * Checks how drawings are made from an assistant's request and how they pass between the board and
 * an item. Points become fractions of the item's unturned box on attaching and board points again
 * on detaching, while sizes are scaled by the item's width over `baseWidth`. `attach` and `detach`
 * change the drawing they are given, so the tests that share `text` work on copies.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import { item as anyItem } from '../../tests/small-scene.ts';
import { attach, attachmentPoint, detach, drawingRecord } from './drawings.ts';
import type { Annotation, Item } from './scene.ts';

const points = [
  { x: 0, y: 0 },
  { x: 40, y: 30 },
];
const item = (change: Partial<Item> = {}): Item => anyItem('item', { x: 100, y: 100, w: 200, ...change });

test('an assistant’s drawing becomes the record that its tool would make', () => {
  // Spread in after the colour, because the comparison below depends on the order of fields.
  const common = { width: 3, opacity: 1, parent: null, points };
  const cases = [
    [
      { shape: 'ellipse', points },
      { id: 'a', type: 'box', shape: 'ellipse', color: '#123456', ...common },
    ],
    [
      { shape: 'line', points, color: '#ffffff' },
      { id: 'a', type: 'pen', color: '#ffffff', ...common },
    ],
    [
      { shape: 'text', points, text: 'Hi' },
      { id: 'a', type: 'text', color: '#123456', ...common, text: 'Hi', fontSize: 24, textWidth: 240, textHeight: 80 },
    ],
  ] as const;
  // As text, since others compare records by the order of their fields too.
  for (const [action, record] of cases)
    assert.equal(JSON.stringify(drawingRecord(action, { id: 'a', color: '#123456' })), JSON.stringify(record));
});

test('a board point has the same place in an item however the item is turned', () => {
  assert.deepEqual(attachmentPoint(item(), { x: 100, y: 100 }), { x: 0, y: 0 });
  assert.deepEqual(attachmentPoint(item({ rotation: 77 }), { x: 200, y: 150 }), { x: 0.5, y: 0.5 });
  // The item's centre is 200, 150. Turned back by 90 degrees about it, 250, 50 lands on 100, 100,
  // the top left corner; rounding hides what sine and cosine leave over.
  const corner = attachmentPoint(item({ rotation: 90 }), { x: 250, y: 50 });
  assert.deepEqual({ x: corner.x.toFixed(9), y: corner.y.toFixed(9) }, { x: '0.000000000', y: '0.000000000' });
});

const text: Annotation = {
  id: 'text',
  type: 'text',
  text: 'Hello',
  fontSize: 18,
  width: 3,
  textWidth: 100,
  textHeight: 40,
  points: [{ x: 0.5, y: 0.5 }],
  parent: 'item',
  baseWidth: 100,
};

test('a detached drawing stays where it is and as large as it was seen', () => {
  const drawing = { ...text, page: 2 };
  // The item is 200 wide and `baseWidth` is 100, so every size doubles. Strict `deepEqual` also
  // requires `parent`, `baseWidth` and `page` to be gone, not just undefined.
  detach(drawing, item());
  assert.deepEqual(drawing, {
    id: 'text',
    type: 'text',
    text: 'Hello',
    fontSize: 36,
    width: 6,
    textWidth: 200,
    textHeight: 80,
    points: [{ x: 200, y: 150 }],
  });
});

test('what detaching scales stays within what a board can be saved with', () => {
  // The scale is 200 / 1e6 = 0.0002, which would make the font 0.0036 high; each size stops at its
  // lower limit instead.
  const small = { ...text, baseWidth: 1e6 };
  detach(small, item());
  assert.deepEqual([small.fontSize, small.textWidth, small.textHeight, small.width], [8, 1, 1, 0.001]);
  const large = { ...text, baseWidth: 0.001 };
  detach(large, item());
  assert.deepEqual([large.fontSize, large.textWidth, large.textHeight, large.width], [300, 100_000, 100_000, 1000]);
});

test('attached to a turned item and detached again, a drawing is as before', () => {
  const drawing: Annotation = { id: 'box', type: 'box', width: 3, points, rotation: 10, groupId: 'group' };
  const parent = item({ type: 'pdf', rotation: 30, page: 4 });
  attach(drawing, parent);
  // The drawing's 10 degrees less the item's 30 leave -20, and detaching adds the 30 again. The
  // group is not restored.
  assert.deepEqual([drawing.parent, drawing.baseWidth, drawing.page, drawing.rotation], ['item', 200, 4, -20]);
  assert.equal(drawing.groupId, undefined);
  detach(drawing, parent);
  // Adding 0 turns -0 into 0, which strict `deepEqual` tells apart.
  const rounded = drawing.points.map(({ x, y }) => ({
    x: Math.round(x * 1e6) / 1e6 + 0,
    y: Math.round(y * 1e6) / 1e6 + 0,
  }));
  assert.deepEqual({ ...drawing, points: rounded }, { id: 'box', type: 'box', width: 3, points, rotation: 10 });
});
