/*
 * Checks how a selection is measured, scaled and turned, and which transform a dragged handle asks
 * for. Most tests build a small board, take a snapshot and compare the records that
 * `transformSelection` then writes in place. Where they go through `transformed`, they also fail
 * if a step builds on the last result instead of the snapshot. The handle tests need no board,
 * only a box and two pointer positions.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import { board, drawing, group, item } from '../../tests/small-scene.ts';
import type { Annotation, Scene } from './scene.ts';
import { handleTransform, selectionSnapshot, type Transform, transformSelection } from './selection-transform.ts';

const ids = (records: readonly { id: string }[]) => records.map((record) => record.id);

/** Transforms everything on the board, after another step of the same drag that must leave no trace. */
function transformed(scene: Scene, transform: Transform): Scene {
  const selection = selectionSnapshot(scene, ids(scene.items), ids(scene.annotations), ids(scene.groups));
  transformSelection(scene, selection, { sx: 3, sy: 0.3, angle: 77 });
  // Fields that only the step before has added must go again: without an angle, `write` deletes
  // the rotation of a record that had none at the start.
  transformSelection(scene, selection, transform);
  return scene;
}

const box = (x: number, y: number, w: number, h: number) => ({ x, y, w, h });

test('the box of a selection holds turned corners and the width of lines', () => {
  const scene = board({
    items: [item('1', { ...box(0, 0, 200, 100), rotation: 90 })],
    annotations: [drawing('on', { parent: '1' }), drawing('free', { width: 10 })],
  });
  const of = (items: string[], drawings: string[]) => {
    const { x, y, w, h } = selectionSnapshot(scene, items, drawings, [], false).box;
    return [x, y, w, h].map(Math.round);
  };
  // Turned about its middle (100, 50), the 200 × 100 item is 100 wide and 200 high. The free line
  // spans 0 to 100 and gains half its width of 10 on each side.
  assert.deepEqual(of(['1'], []), [50, -50, 100, 200]);
  assert.deepEqual(of([], ['free']), [-5, -5, 110, 110]);
  // A drawing goes with its item when that is selected too.
  assert.equal(selectionSnapshot(scene, ['1'], ['on', 'free']).annotations.length, 1);
});

test('items keep their places in the selection as it is scaled', () => {
  const scene = board({ items: [item('1'), item('2', box(170, 70, 30, 30))] });
  // The selection is 200 × 100, so its middle (100, 50) goes to (50, 25). The first item's middle
  // lies 50 to the left of that, halved to 25, and lands on (25, 25).
  const [one, two] = transformed(scene, { sx: 0.5, sy: 0.5, center: { x: 50, y: 25 } }).items;
  assert.deepEqual(one, item('1', box(0, 0, 50, 50)));
  // 20 is the least, about the middle of where 15 would have been.
  assert.deepEqual(two, item('2', box(82.5, 32.5, 20, 20)));
});

test('a turn goes into the rotation of everything, and moves it about the middle of the selection', () => {
  const level = (...xs: number[]) => ({ points: xs.map((x) => ({ x, y: 50 })) });
  const all = { items: [item('1', { x: 100, rotation: 90 })], annotations: [drawing('a', level(0, 50))] };
  // With the width of the line the selection goes from -1.5 to 200.
  const { items, annotations } = transformed(board(structuredClone(all)), { angle: 180 });
  assert.deepEqual(items, [item('1', { x: -1.5, rotation: 270 })]);
  // The selection's middle is at 99.25, so the line's own goes from 25 to 173.5. Its points keep
  // their order, as `rotation` alone holds the turn.
  assert.deepEqual(annotations, [drawing('a', { ...level(148.5, 198.5), rotation: 180 })]);
  assert.deepEqual(transformed(board(structuredClone(all)), {}), board(all));
});

test('texts grow with the selection, within what a board can be saved with', () => {
  const runs = [{ start: 0, end: 1, key: 'fontSize', value: 100 }] as const;
  const text: Partial<Annotation> = { type: 'text', points: [{ x: 0, y: 0 }], textWidth: 100, textHeight: 50 };
  const scene = board({
    items: [item('note', { type: 'note', textRuns: runs }), item('image')],
    annotations: [drawing('text', { ...text, fontSize: 20 }), drawing('large', { ...text, width: 900 })],
  });
  transformed(scene, { sx: 4, sy: 4 });
  const [note, image] = scene.items;
  // A note without a size counts as 18, hence 72, and the run's 400 is cut to 300. An image gets
  // no size.
  assert.deepEqual([note!.fontSize, note!.textRuns, image!.fontSize], [72, [{ ...runs[0], value: 300 }], undefined]);
  const [small, large] = scene.annotations;
  assert.deepEqual([small!.fontSize, small!.textWidth, small!.textHeight, small!.width], [80, 400, 200, 12]);
  // A canvas text without a size counts as 24, hence 96. The width would be 3600.
  assert.deepEqual([large!.fontSize, large!.width], [96, 1000]);
});

test('a drawing on an item that isn’t selected stays attached, however that item is turned', () => {
  const points = [0.25, 0.75].map((x) => ({ x, y: 0.5 }));
  const scene = board({
    items: [item('1', { ...box(0, 0, 200, 100), rotation: 90 })],
    annotations: [drawing('a', { parent: '1', baseWidth: 200, points })],
  });
  const selection = selectionSnapshot(scene, [], ['a']);
  const { x, y, w, h } = selection.box;
  assert.ok(x < 100 && x + w > 100 && y < 0 && y + h > 100, 'the line stands upright in the middle of the item');
  // Down the board is along the item.
  transformSelection(scene, selection, { center: { x: x + w / 2, y: y + h / 2 + 20 } });
  // The item is turned by 90°, so 20 down the board is 20 along its width of 200: 0.1 more in the
  // first fraction.
  assert.deepEqual(
    [...scene.annotations[0]!.points].flatMap((point) => [point.x, point.y]).map((n) => n.toFixed(6)),
    ['0.350000', '0.500000', '0.850000', '0.500000'],
  );
});

test('a border set by hand scales with the group, and stays large enough', () => {
  const scene = board({ items: [item('1')], groups: [group('a', { manualFrame: true, w: 100, h: 300 }), group('b')] });
  // Groups add nothing to the selection's box, so the item alone sets its middle. The frame's
  // width of 50 is lifted to 80, the least allowed.
  transformed(scene, { sx: 0.5, sy: 0.5, center: { x: 50, y: 50 } });
  assert.deepEqual(scene.groups, [
    group('a', { x: 25, y: 25, manualFrame: true, w: 80, h: 150 }),
    group('b', { x: 25, y: 25 }),
  ]);
});

test('dragging a handle leaves the opposite sides in place', () => {
  const start = { x: 0, y: 0 };
  // When both scales must agree, the one further from 1 wins: for `nw`, 0.5 over 0.9. The last
  // case works out at −4 and is held at 0.05, so the box can't flip over.
  const cases = [
    // handle, drag, even, sx, sy, the box after
    ['e', [50, 999], false, 1.5, 1, [0, 0, 150, 200]],
    ['w', [50, 999], false, 0.5, 1, [50, 0, 50, 200]],
    ['s', [999, 100], false, 1, 1.5, [0, 0, 100, 300]],
    ['n', [999, 100], true, 0.5, 0.5, [0, 100, 50, 100]],
    ['se', [100, 0], false, 2, 2, [0, 0, 200, 400]],
    ['nw', [50, 20], false, 0.5, 0.5, [50, 100, 50, 100]],
    ['e', [-500, 0], false, 0.05, 1, [0, 0, 5, 200]],
  ] as const;
  for (const [handle, [x, y], even, sx, sy, [left, top, w, h]] of cases) {
    const transform = handleTransform(handle, box(0, 0, 100, 200), start, { x, y }, even);
    assert.deepEqual(transform, { sx, sy, angle: 0, center: { x: left + w / 2, y: top + h / 2 } }, handle);
  }
});

test('the rotation handle turns by as much as the pointer, with Shift by eighths', () => {
  const at = (degrees: number) => ({
    x: 50 + 90 * Math.cos((degrees / 180) * Math.PI),
    y: 50 + 90 * Math.sin((degrees / 180) * Math.PI),
  });
  const angle = (even: boolean) => handleTransform('rotate', box(0, 0, 100, 100), at(-90), at(10), even).angle;
  // From −90° to 10° is 100°, or 2.2 eighths of a turn, which rounds to 2 and so to 90°.
  assert.deepEqual([Math.round(angle(false)), angle(true)], [100, 90]);
});
