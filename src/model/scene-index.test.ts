/*
 * Checks when lookups are shared and when they are made anew, and how `chain` climbs from a record
 * through its parents. A pass belongs to the scene object itself, so two boards have separate
 * passes.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import { board as anyBoard, group as anyGroup } from '../../tests/small-scene.ts';
import type { Group, Scene } from './scene.ts';
import { chain, sceneIndex, withSceneIndex } from './scene-index.ts';

const group = (id: string, parentId?: string): Group => anyGroup(id, { parentId });
const scene = (...groups: Group[]): Scene => anyBoard({ groups });

test('a pass shares one index, also with passes inside it, and ends even when it fails', () => {
  const board = scene(group('a'));
  const other = scene(group('b'));
  withSceneIndex(board, () => {
    const index = sceneIndex(board);
    withSceneIndex(other, () => assert.deepEqual([...sceneIndex(other).groupById.keys()], ['b']));
    withSceneIndex(board, () => assert.equal(sceneIndex(board), index));
    // The inner pass on the same board must leave the outer one open when it ends; otherwise this
    // call would answer a new index.
    assert.equal(sceneIndex(board), index);
  });
  // Reading the size builds the lookup before the failure. Were the pass still open afterwards,
  // 'c' would be missing below.
  assert.throws(() => withSceneIndex(board, () => assert.fail(String(sceneIndex(board).groupById.size))));
  board.groups.push(group('c', 'a'));
  assert.deepEqual([...sceneIndex(board).groupById.keys()], ['a', 'c']);
});

test('outside a pass an edit shows at once', () => {
  const board = scene(group('a'));
  // Asked before the edit, so that a remembered answer would lack 'b' below.
  assert.equal(sceneIndex(board).groupChildren.get('a'), undefined);
  board.groups.push(group('b', 'a'));
  assert.deepEqual(sceneIndex(board).groupChildren.get('a'), [board.groups[1]]);
});

test('a chain goes from the nearest to the top and ends at a missing parent or a cycle', () => {
  // In the cycle, a leads to b and b back to a, which is already found: the climb ends with 'ab'.
  const cases = [
    ['c', [group('a'), group('b', 'a'), group('c', 'b')], 'cba'],
    ['b', [group('b', 'gone')], 'b'],
    ['a', [group('a', 'b'), group('b', 'a')], 'ab'],
    ['gone', [group('a')], ''],
    [null, [group('a')], ''],
  ] as const;
  for (const [id, groups, expected] of cases) {
    const found = chain(sceneIndex(scene(...groups)).groupById, id);
    assert.equal(found.map((record) => record.id).join(''), expected);
  }
});
