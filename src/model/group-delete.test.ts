/*
 * Runs deletionSelection over one small scene, once for each row of a table. A row names the
 * record that counts as locked and the ids selected, and the plan's three sets are flattened into
 * one text to compare.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import { board, drawing, group, item } from '../../tests/small-scene.ts';
import { deletionSelection } from './group-delete.ts';

test('a group is deleted whole or not at all', () => {
  // a holds 1, drawing x and b; b holds 2. 3 is free.
  const scene = board({
    groups: [group('a'), group('b', { parentId: 'a' })],
    items: [item('1', { groupId: 'a' }), item('2', { groupId: 'b' }), item('3')],
    annotations: [drawing('x', { groupId: 'a' }), drawing('y')],
  });
  const cases = [
    // name, locked, selected (items, drawings, groups), deleted
    ['with all in it', '', ['1', '', 'a'], '1 2 | x | a b'],
    ['not if an item is locked', '2', ['1 3', '', 'a'], '3 |  | '],
    ['not if the group in it is locked, which then stays too', 'b', ['3', 'x y', 'b a'], '3 | y | '],
    ['items alone, but for locked ones', '1', ['1 3', 'x', ''], '3 | x | '],
    ['what isn’t there is no matter', '', ['', '', 'gone'], ' |  | '],
  ] as const;
  for (const [name, locked, selected, deleted] of cases) {
    // Splitting '' gives [''], so without the filter an empty column would select an id of ''.
    const [items, drawings, groups] = selected.map((ids) => ids.split(' ').filter(Boolean));
    const plan = deletionSelection(scene, items!, drawings!, groups, (record) => record?.id === locked);
    // Sorted, because a set keeps the order in which ids were added.
    const text = [plan.items, plan.annotations, plan.groups].map((ids) => [...ids].sort().join(' ')).join(' | ');
    assert.equal(text, deleted, name);
  }
});
