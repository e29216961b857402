/*
 * Takes dragged things through the steps of a drag: measured as rectangles, let out of their
 * group, matched to the group under the pointer and put into it. Releasing and dropping change the
 * scene in place, so a second call on the same scene builds on the first.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import { board, drawing, group, item } from '../../tests/small-scene.ts';
import { dragGroupObjects, dropIntoGroup, groupDropTarget, releaseGroupExit } from './group-drop.ts';
import type { Group } from './scene.ts';

// Group a holds item 1 with drawing x on it, and group b; item 2 and drawing y are free.
const scene = (change: { [id: string]: Partial<Group> } = {}) =>
  board({
    groups: [group('a', change['a']), group('b', { parentId: 'a', ...change['b'] }), group('c', change['c'])],
    items: [item('1', { groupId: 'a', w: 200 }), item('2'), item('3', { groupId: 'b' }), item('4', { groupId: 'c' })],
    annotations: [drawing('x', { parent: '1', baseWidth: 100, points: [{ x: 0.5, y: 0.5 }] }), drawing('y')],
  });

test('what is dragged out leaves its group, which stays as an empty frame', () => {
  const board = scene();
  releaseGroupExit(board, ['a', 'b'], ['3', '2'], ['x']);
  // Group a is marked through drawing x alone, whose group is that of item 1. The mark doesn't
  // wait for the group to be empty: item 1 is still in a.
  assert.deepEqual(
    board.groups.map(({ keepEmpty }) => keepEmpty),
    [true, true, undefined],
  );
  assert.ok(!('groupId' in board.items[2]!));
  // The drawing left its item as well, as large as it was seen there.
  assert.deepEqual(board.annotations[0], { id: 'x', type: 'pen', width: 6, points: [{ x: 100, y: 50 }] });
});

test('a drawing goes with its item when both are dragged', () => {
  const board = scene();
  // x is skipped here because its item is dragged too, and dropIntoGroup skips it for the same
  // reason.
  releaseGroupExit(board, ['a'], ['1'], ['x']);
  assert.ok(dropIntoGroup(board, 'c', ['1'], ['x']));
  assert.equal(board.annotations[0]!.parent, '1');
});

test('an attached drawing counts with its place on the board and its item’s group', () => {
  const [one, drawn] = dragGroupObjects(scene(), ['1'], ['x']);
  assert.equal(one!.groupId, 'a');
  assert.deepEqual(drawn, { x: 100, y: 50, w: 1, h: 24, id: 'x', groupId: 'a' });
});

test('dropping takes things into an unlocked group and clears away the one they emptied', () => {
  const moved = scene();
  assert.ok(dropIntoGroup(moved, 'a', ['4', '1'], ['y']));
  assert.deepEqual([moved.items[3]!.groupId, moved.annotations[1]!.groupId], ['a', 'a']);
  assert.deepEqual(
    moved.groups.map(({ id }) => id),
    ['a', 'b'],
  );
  assert.equal(dropIntoGroup(moved, 'a', ['4', '1'], ['y']), false);
  const locked = scene({ a: { locked: true } });
  // b is refused for the lock on a around it, and an id that isn't in the scene has no chain of
  // groups at all.
  for (const id of ['a', 'b', 'gone']) assert.equal(dropIntoGroup(locked, id, ['2'], []), false);
});

test('the innermost group under the pointer takes what is dropped, of two beside each other the smaller', () => {
  const regions = [
    { id: 'a', x: 0, y: 0, w: 100, h: 100 },
    { id: 'b', x: 50, y: 50, w: 500, h: 500 },
    { id: 'c', x: 0, y: 0, w: 50, h: 50 },
    { id: 'gone', x: 0, y: 0, w: 1, h: 1 },
  ];
  // At 60 the pointer is in a and b, and b is deeper. At 0 it is in a and c, both at the top, and
  // c's area of 2,500 beats a's 10,000. At 40 everything dragged is in a, directly or through b,
  // so a is passed over for c. At 90 item 1 isn't in b, so b may still take the two.
  const cases = [
    // name, changed groups, pointer, items, drawings, target
    ['inner', {}, 60, ['2'], [], 'b'],
    ['edges count', {}, 50, ['2'], [], 'b'],
    ['smaller', {}, 0, ['2'], [], 'c'],
    ['nowhere', {}, 551, ['2'], [], null],
    ['nothing dragged', {}, 60, [], [], null],
    ['a locked group around', { a: { locked: true } }, 60, ['2'], [], null],
    ['in a folded group', { a: { collapsed: true } }, 60, ['2'], [], 'a'],
    ['already in it', {}, 40, ['1', '3'], ['x'], 'c'],
    ['only some are in it', {}, 90, ['1', '3'], [], 'b'],
  ] as const;
  for (const [name, change, at, items, drawings, target] of cases)
    assert.equal(groupDropTarget(scene(change), regions, { x: at, y: at }, items, drawings), target, name);
});
