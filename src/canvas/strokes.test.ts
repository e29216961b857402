/*
 * Checks where drawings lie, from the geometry in their layer to the upright box, hit tests and
 * area search on the board. Most expected numbers come from small scenes with quarter turns, so
 * they can be worked out by hand. The geometry is remembered per drawing object, which is why the
 * first test changes its records in place and compares object identity, while the others build
 * their own drawings.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import { drawing, item } from '../../tests/small-scene.ts';
import type { Annotation } from '../model/scene.ts';
import {
  annotationOpacity,
  drawingGeometry,
  drawingsIn,
  fitBounds,
  isOnText,
  placement,
  seenBounds,
} from './strokes.ts';

const line = (...points: [x: number, y: number][]) => ({ points: points.map(([x, y]) => ({ x, y })) });
/**
 * Whole numbers, so that tiny rounding errors from turning don't count.
 */
const rounded = ({ x, y, w, h }: ReturnType<typeof seenBounds>) => [x, y, w, h].map(Math.round);

test('an attached drawing is worked out in its item, and again only when one of the two changes size or shape', () => {
  const parent = item('1', { x: 500, w: 200, h: 50 });
  const stroke = drawing('a', { parent: '1', baseWidth: 100, ...line([0, 0], [0.5, 1]) });
  const geometry = drawingGeometry(stroke, parent);
  const { points, scale, width, box } = geometry;
  assert.deepEqual([points.at(1), scale, width, box], [{ x: 100, y: 50 }, 2, 6, { x: 0, y: 0, w: 100, h: 50 }]);

  // Neither change touches what the geometry is kept by: the points array, the widths and the
  // item's size. Both rows are therefore held against the very first object.
  const same: [string, () => void][] = [
    ['moved', () => (parent.x = 0)],
    ['coloured', () => (stroke.color = '#ffffff')],
  ];
  for (const [name, change] of same) {
    change();
    assert.equal(drawingGeometry(stroke, parent), geometry, name);
  }
  // The last row copies the array with equal points in it: the kept geometry goes by the identity
  // of the array, so points edited in place would go unnoticed.
  const other: [string, () => void][] = [
    ['resized', () => (parent.w = 300)],
    ['thicker', () => (stroke.width = 4)],
    ['redrawn', () => (stroke.points = [...stroke.points])],
  ];
  for (const [name, change] of other) {
    // Taken anew for each row, since the row before has already replaced the kept geometry.
    const before = drawingGeometry(stroke, parent);
    change();
    assert.notEqual(drawingGeometry(stroke, parent), before, name);
  }
});

test('a drawing takes the room in which it is seen', () => {
  const turnedItem = item('1', { w: 200, rotation: 90 });
  const half = { parent: '1', ...line([0, 0], [0.5, 1]) };
  const text: Partial<Annotation> = {
    type: 'text',
    ...line([0, 20]),
    fontSize: 20,
    textWidth: 80,
    textHeight: 40,
  };
  // The line adds half its width on each side: 5 for the pen, but 25 for the highlighter, which
  // draws five times as wide. On the turned item the square's middle goes from 50, 50 to 100, 0
  // about the item's middle, so its box begins at 50, -50.
  const cases: [string, Partial<Annotation>, number[]][] = [
    ['a pen', { width: 10 }, [-5, -5, 110, 110]],
    ['a highlighter', { type: 'highlighter', width: 10 }, [-25, -25, 150, 150]],
    ['turned', { ...line([0, 0], [100, 0]), width: 10, rotation: 90 }, [45, -55, 10, 110]],
    ['a text', text, [0, 0, 80, 40]],
    ['on a turned item', { ...half, width: 0 }, [50, -50, 100, 100]],
    ['turned back on it', { ...half, width: 0, rotation: -90 }, [50, -50, 100, 100]],
  ];
  for (const [name, fields, box] of cases)
    assert.deepEqual(rounded(seenBounds(drawing('a', fields), fields.parent ? turnedItem : undefined)), box, name);
});

test('a text is met in its box, however it is turned', () => {
  const text = drawing('a', {
    type: 'text',
    ...line([0, 20]),
    fontSize: 20,
    textWidth: 100,
    textHeight: 20,
    rotation: 90,
  });
  const on = (x: number, y: number) => isOnText(text, { x, y }, 5);
  // The box of 100 by 20 turns about 50, 10 and then covers 40 to 60 across and -40 to 60 down.
  // With a room of 5 both far edges lie at 65, and 90, 10 misses although the unturned box would
  // hold it.
  assert.deepEqual([on(50, 64), on(50, 66), on(64, 10), on(66, 10), on(90, 10)], [true, false, true, false, false]);
  assert.equal(isOnText(drawing('a'), { x: 0, y: 0 }, 5), false);
});

test('fitting the board shows a dot with some room, and a turned stroke as it is seen', () => {
  assert.deepEqual(fitBounds(drawing('a', { ...line([0, 0], [100, 0]), rotation: 90 })), {
    x: 50,
    y: -50,
    w: 50,
    h: 100,
  });
  // The added room lies to the right and below, as the corner stays on the dot.
  assert.deepEqual(fitBounds(drawing('a', line([7, 8]))), { x: 7, y: 8, w: 50, h: 35 });
});

test('an area touches the drawings that are shown in it', () => {
  const pdf = item('1', { type: 'pdf', page: 2 });
  const on = (id: string, page: number | null) => drawing(id, { parent: '1', page, ...line([0.5, 0.5]) });
  // The last drawing names an item that can't be found, so it is left out whatever the area.
  const drawings = [drawing('a'), on('page 1', 1), on('page 2', 2), drawing('lost', { parent: 'gone' })];
  const found = (x: number, w: number) =>
    drawingsIn(drawings, { x, y: 0, w, h: 100 }, ({ parent }) => (parent === '1' ? pdf : undefined))
      .map(({ id }) => id)
      .join(', ');
  assert.equal(found(0, 40), 'a');
  assert.equal(found(0, 48.5), 'a, page 2');
  assert.equal(found(102, 9), '');

  // It runs from the top to the bottom then, and the upright box around it has empty corners.
  const turned = drawing('a', { ...line([0, 50], [100, 50]), rotation: 45 });
  const meets = (x: number, y: number) => drawingsIn([turned], { x, y, w: 10, h: 10 }, () => undefined).length;
  assert.deepEqual([meets(70, 20), meets(25, 25)], [0, 1]);
});

test('a drawing that was only moved or scaled is known by its shape', () => {
  const shape = [
    [10, 10],
    [40, 90],
    [70, 30],
  ] as const;
  const drawn = (change: (x: number, y: number) => [number, number]) =>
    drawingGeometry(drawing('a', line(...shape.map(([x, y]) => change(x, y)))));
  const was = drawn((x, y) => [x, y]);
  // Bending the middle point to 80 also shrinks the box, to a height ratio of 0.875; that fits the
  // first two points but puts the third at 27.5 instead of 30. In the last row the box stays the
  // same, and only the comparison point by point finds the difference.
  const cases: [string, (x: number, y: number) => [number, number], ReturnType<typeof placement>][] = [
    ['moved', (x, y) => [x + 0.1, y - 3], { sx: 1, sy: 1, x: 0.1, y: -3 }],
    ['scaled', (x, y) => [2 * x, 3 * y], { sx: 2, sy: 3, x: 0, y: 0 }],
    ['bent', (x, y) => [x, x === 40 ? 80 : y], undefined],
    ['bent within its box', (x, y) => [x === 40 ? 41 : x, y], undefined],
  ];
  for (const [name, change, placed] of cases) {
    const found = placement(was, drawn(change));
    const rounded = found && Object.fromEntries(Object.entries(found).map(([key, value]) => [key, +value.toFixed(6)]));
    assert.deepEqual(rounded, placed, name);
  }
});

test('a drawing is as opaque as it says, a highlighter see-through by default', () => {
  assert.equal(annotationOpacity({ type: 'highlighter' }), 0.35);
  assert.equal(annotationOpacity({ type: 'highlighter', opacity: 1.5 }), 1);
  assert.equal(annotationOpacity({ type: 'pen' }), 1);
  // A value that is no number is still a given value: it counts as 0 and doesn't fall back to the
  // default.
  assert.equal(annotationOpacity({ type: 'pen', opacity: Number.NaN }), 0);
});
