/*
 * Checks two ways a frame follows the pointer: resizeGroupFrame writes a hand-set frame into the
 * scene, measured from a snapshot, while groupDragEdge only works out a stretched box from plain
 * rectangles.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import { board, group, item } from '../../tests/small-scene.ts';
import { groupDragEdge } from './group-drag-edge.ts';
import { groupFrameSnapshot, resizeGroupFrame } from './group-frame.ts';

test('a frame set by hand keeps the far corner, 80 by 80 and all that is in it', () => {
  // The empty frame starts as 220 by 168 at 0, 0. Pulled in from nw it stops at 80 by 80 against
  // the far corner, so x is 220 - 80 = 140.
  const cases = [
    ['empty', false, [500, 500, 'nw'], [140, 88, 80, 80]],
    ['empty', false, [30, -20, 'ne'], [0, -20, 250, 188]],
    ['holding an item', true, [500, 500, 'nw'], [-20, -48, 140, 168]],
    ['holding an item', true, [-500, 10, undefined], [-20, -48, 140, 178]],
  ] as const;
  for (const [name, full, [dx, dy, corner], [x, y, w, h]] of cases) {
    const scene = board({ groups: [group('a')], items: full ? [item('1', { groupId: 'a' })] : [] });
    const start = groupFrameSnapshot(scene, 'a')!;
    // Every move starts from the press: the one before leaves no trace.
    resizeGroupFrame(scene, start, 999, 999, corner);
    resizeGroupFrame(scene, start, dx, dy, corner);
    assert.deepEqual(scene.groups[0], { ...group('a'), x, y, w, h, manualFrame: true }, `${name} ${corner}`);
  }
  assert.equal(groupFrameSnapshot(board(), 'gone'), null);
});

test('a frame gives way to what is dragged across its edge, until that has left', () => {
  const box = { x: 0, y: 0, w: 400, h: 400 };
  const at = (x: number) => ({ x: x - 10, y: 100, w: 20, h: 20 });
  // With its centre at -39 the item begins at -49 and, with 20 of padding, reaches 69 past the
  // frame, which gives way by 0.45 of that. More than 40 out counts as gone.
  const cases = [
    ['inside', at(100), 1, 0, false],
    ['just within reach', at(-39), 1, 0.45 * 69, false],
    ['gone', at(-41), 1, 0, true],
    ['at half the size the same pixels are twice as far', at(-79), 0.5, 0.45 * 109, false],
    ['no further than 60 pixels', { ...at(0), x: -200, w: 400 }, 1, 60, false],
  ] as const;
  for (const [name, item, zoom, left, outside] of cases) {
    const result = groupDragEdge(box, [item], zoom);
    // Written `0 - left` because `-left` would be -0 when nothing stretches, which a strict
    // deepEqual tells from 0.
    assert.deepEqual(result, { box: { ...box, x: 0 - left, w: 400 + left }, outside }, name);
  }
});
