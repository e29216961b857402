/*
 * Has organizeGroup lay out small groups and reads the new places back from the scene, which it
 * changes in place. The grid begins 20 in from the frame's left and 48 down from its top.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import { board, drawing, group, item } from '../../tests/small-scene.ts';
import { organizeGroup } from './group-organize.ts';

const inA = { groupId: 'a' };

test('a group lays out its items, groups and drawings, and takes its own frame again', () => {
  const scene = board({
    groups: [group('a', { manualFrame: true, w: 1000, h: 1000 }), group('b', { parentId: 'a' })],
    items: [item('1', { ...inA, w: 50 }), item('2', inA), item('3', { groupId: 'b' })],
    annotations: [drawing('x', inA)],
  });
  assert.ok(organizeGroup(scene, 'a', 10));
  // Columns begin at 20 and, past the 140 of group b's frame, at 170; rows are as tall as that frame, 168.
  assert.deepEqual(
    scene.items.map(({ x, y }) => [x, y]),
    [
      [20, 48],
      [170, 48],
      [40, 274],
    ],
  );
  // The drawing is the fourth piece, after the items and group b, so it stands in the second row:
  // 48 + 168 + 10 = 226.
  assert.deepEqual(scene.annotations[0]!.points.at(0), { x: 170, y: 226 });
  assert.deepEqual(scene.groups[0], group('a'));
});

test('by type, things of a kind stand together', () => {
  const scene = board({
    groups: [group('a', { manualFrame: true, w: 500, h: 500 })],
    items: [item('1', { ...inA, type: 'video' }), item('2', inA), item('3', { ...inA, type: 'video' }), item('4', inA)],
  });
  organizeGroup(scene, 'a', 0, true);
  // Listed in scene order, while the grid was filled in the order 2, 4, 1, 3: things of one type
  // keep their order.
  assert.equal(scene.items.map(({ x, y }) => `${x},${y}`).join(' '), '20,148 20,48 120,148 120,48');
});

test('what is locked stays, and the others keep clear of it', () => {
  const scene = board({
    groups: [group('a', { manualFrame: true, w: 500, h: 500 })],
    items: [item('1', inA), item('2', { ...inA, x: 15, y: 40, layerId: 'locked' }), item('3', inA)],
    layers: [{ id: 'locked', name: '', locked: true }],
  });
  assert.ok(organizeGroup(scene, 'a', 24));
  // The first slot, 20,48, overlaps item 2, so item 1 takes the next one at 144, clear of 15 + 100
  // + 24 = 139. Item 3 goes on from the slot after that.
  assert.equal(scene.items.map(({ x, y }) => `${x},${y}`).join(' '), '144,48 15,40 20,172');
});

test('there is nothing to lay out in a locked group, or with one thing alone', () => {
  const scene = board({ groups: [group('a')], items: [item('1', inA)] });
  assert.equal(organizeGroup(scene, 'a'), false);
  // With two pieces the count no longer refuses, so the lock has to.
  scene.items.push(item('2', inA));
  scene.groups[0]!.locked = true;
  assert.equal(organizeGroup(scene, 'a'), false);
  assert.equal(organizeGroup(scene, 'gone'), false);
});
