/*
 * Checks which box or points come out when a corner is dragged a given way, first for board items,
 * then for drawings and texts. The tables pass their rows to a strict comparison, so a field too
 * many or too few fails just like a wrong number. Between them, a turned item is compared by where
 * its fixed corner appears on the board, since its stored x and y do change.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import { drawing, item } from '../../tests/small-scene.ts';
import { centerOf, turned } from '../model/rotation.ts';
import type { Annotation, Item } from '../model/scene.ts';
import { resizedDrawing, resizedItem } from './sizing.ts';

const line = (...points: [x: number, y: number][]) => ({ points: points.map(([x, y]) => ({ x, y })) });
const free = { snap: false, spacing: 24 };
const grid = { snap: true, spacing: 24 };

// In the first row the width asks for half as much again and the height for nothing; their mean
// gives a ratio of 1.25, hence 250 by 125. With snapping, 205 goes to 216 and the height follows
// as 108, which is itself off the grid.
test('an item’s size follows the dragged corner, and the opposite one stays', () => {
  const wide = { x: 10, y: 20, w: 200, h: 100 };
  const widget = { type: 'note', widget: { version: 1, html: '', css: '', js: '' } } as const;
  const cases: [
    string,
    Partial<Item>,
    Parameters<typeof resizedItem>[1],
    [number, number],
    typeof grid,
    boolean,
    number[],
  ][] = [
    // name, item, corner, drag, grid, Shift, the box after
    ['a picture keeps its proportion', {}, 'se', [100, 0], free, false, [10, 20, 250, 125]],
    ['from the upper left', {}, 'nw', [100, 50], free, false, [110, 70, 100, 50]],
    ['down to 40', {}, 'ne', [-500, 500], free, false, [10, 80, 80, 40]],
    ['with Shift each way alone', {}, 'sw', [-10, 30], free, true, [0, 20, 210, 130]],
    ['notes always', { type: 'note' }, 'se', [-500, 5], free, false, [10, 20, 40, 105]],
    ['widgets need room', widget, 'se', [-500, -500], free, false, [10, 20, 80, 60]],
    ['the width snaps and the proportion stays', {}, 'se', [10, 0], grid, false, [10, 20, 216, 108]],
    ['both snap when free', {}, 'se', [-500, 0], grid, true, [10, 20, 48, 96]],
  ];
  for (const [name, fields, corner, [x, y], on, shift, [left, top, w, h]] of cases)
    assert.deepEqual(
      resizedItem(item('1', { ...wide, ...fields }), corner, { x, y }, on, shift),
      { x: left, y: top, w, h },
      name,
    );
});

test('a turned item grows towards the pointer, and its far corner stays in place', () => {
  const start = item('1', { w: 200, rotation: 90 });
  // Turned by a quarter, its right side is below.
  const after = resizedItem(start, 'se', { x: 0, y: 50 }, free, true);
  assert.deepEqual([after.w, after.h], [250, 100]);
  // Turned about the middle of its own box, the upper left corner lands at 150, -50 both times,
  // although the stored box moves from 0, 0 to -25, 25.
  const corner = (box: typeof after) => turned(box, centerOf(box), 90);
  assert.deepEqual(corner(after), corner(start));
});

test('a drawing stretches, but a text gets another box', () => {
  const text: Partial<Annotation> = {
    type: 'text',
    ...line([0, 20]),
    fontSize: 20,
    textWidth: 100,
    textHeight: 50,
  };
  // The item is 100 wide, so the text is drawn at scale 2: a drag of 40 adds 20 to its stored
  // width, and its new left edge at 10 is kept as 0.1 of the item.
  const onItem = { parent: '1', baseWidth: 50 };
  const cases: [string, Partial<Annotation>, Parameters<typeof resizedDrawing>[1], [number, number], object][] = [
    ['a stroke', {}, 'nw', [50, -100], { ...line([50, -100], [100, 100]) }],
    ['never inside out', {}, 'se', [-500, 0], { ...line([0, 0], [5, 100]) }],
    ['a text', text, 'se', [30, -500], { ...line([0, 20]), textWidth: 130, textHeight: 24 }],
    ['from the upper left', text, 'nw', [-30, 10], { ...line([-30, 30]), textWidth: 130, textHeight: 40 }],
    [
      'on an item twice as wide as then',
      { ...text, ...onItem, ...line([0.5, 0.4]) },
      'sw',
      [-40, 0],
      { ...line([0.1, 0.4]), textWidth: 120, textHeight: 50 },
    ],
  ];
  for (const [name, fields, corner, [x, y], expected] of cases)
    assert.deepEqual(
      resizedDrawing(drawing('a', fields), corner, { x, y }, fields.parent ? item('1') : undefined),
      expected,
      name,
    );
});
