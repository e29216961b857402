/*
 * Checks which items and groups a rectangle over a small board selects. The ids that come back are
 * joined or listed, so their order counts as well. Close cases meet or miss by a single unit.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import { board, group, item } from '../../tests/small-scene.ts';
import { marqueeGroups, marqueeSelection } from './marquee.ts';

// The frame of group a is -20, -48 to 120, 120.
const scene = () => board({ items: [item('1', { groupId: 'a' }), item('2', { x: 200 })], groups: [group('a')] });
const rect = (left: number, top: number, right: number, bottom: number) => ({
  x: left,
  y: top,
  w: right - left,
  h: bottom - top,
});

test('a marquee takes the items that it meets and the groups that it holds', () => {
  // The third rectangle equals the frame, and equal edges count as held. The last one starts a
  // unit inside it, at -19, so the group is out, yet it reaches 1 into item 2 at 200.
  const cases = [
    ['touches an edge', rect(100, 0, 200, 100), '', ''],
    ['meets an item', rect(99, 50, 100, 60), '1', ''],
    ['holds the frame', rect(-20, -48, 120, 120), '1', 'a'],
    ['all but the frame’s edge', rect(-19, -48, 201, 120), '1 2', ''],
  ] as const;
  for (const [name, area, items, groups] of cases) {
    assert.equal([...marqueeSelection(scene(), area)].join(' '), items, name);
    assert.equal(
      marqueeGroups(scene(), area)
        .map(({ id }) => id)
        .join(' '),
      groups,
      name,
    );
  }
  // The seed stays and comes first, since a set keeps the order of insertion.
  assert.deepEqual([...marqueeSelection(scene(), rect(99, 50, 100, 60), ['2'])], ['2', '1']);
});

test('a folded group is taken with all that is in it as soon as the marquee meets its card', () => {
  const folded = scene();
  // Only the card moves to 1000; item 1 stays at 0, where the first rectangle finds it hidden.
  Object.assign(folded.groups[0]!, { collapsed: true, x: 1000 });
  assert.equal(marqueeSelection(folded, rect(0, 0, 50, 50)).size, 0);
  assert.deepEqual([...marqueeSelection(folded, rect(990, 10, 1001, 11))], ['1']);
});

test('a turned item is met where it is seen', () => {
  // Turned about 150, 50 it is seen from 100, -100 to 200, 200.
  const tall = item('1', { w: 300, rotation: 90 });
  // Its corners are about 70.7 from the centre 1050, 50. The point 1010, 10 is 40 + 40 away and
  // outside; 1030, 30 is 20 + 20 away and inside.
  const diamond = item('2', { x: 1000, rotation: 45 });
  const cases = [
    ['where it lay before it was turned', rect(0, 0, 90, 100), ''],
    ['where it is', rect(110, -90, 120, -80), '1'],
    ['beside a corner', rect(980, -20, 1010, 10), ''],
    ['within that corner', rect(980, -20, 1030, 30), '2'],
  ] as const;
  for (const [name, area, items] of cases)
    assert.equal([...marqueeSelection(board({ items: [tall, diamond] }), area)].join(' '), items, name);
});
