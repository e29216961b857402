/*
 * Checks what the layout functions read out of a scene: what lies in which group, what a folded
 * group hides, and which box a group or drawing takes up. A fixture of nested groups is built anew
 * for each test that uses it, so a test may change it. The box tests give exact numbers, from
 * which padding and least sizes can be traced.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import { board, drawing, group, item } from '../../tests/small-scene.ts';
import {
  ancestors,
  annotationBounds,
  descendantGroups,
  groupAnnotations,
  groupBounds,
  hiddenGroup,
  hiddenItem,
  members,
  selectedGroups,
  topGroups,
} from './layout.ts';
import type { Annotation, Group, Item } from './scene.ts';

const ids = (records: readonly { id: string }[]) => records.map((record) => record.id).join(' ');

// Group a holds b, and b holds c.
const nested = () =>
  board({
    groups: [group('c', { parentId: 'b' }), group('a'), group('b', { parentId: 'a' }), group('d')],
    items: [item('1', { groupId: 'c' }), item('2', { groupId: 'd' }), item('3', { groupId: 'a' }), item('4')],
    annotations: [
      drawing('x', { groupId: 'c' }),
      drawing('y', { groupId: 'a' }),
      drawing('z', { groupId: 'a', parent: '4' }),
    ],
  });

test('a group has what is in it and in the groups below it', () => {
  const scene = nested();
  assert.equal(ids(descendantGroups(scene, 'a')), 'c a b');
  assert.equal(ids(members(scene, 'a')), '1 3');
  assert.equal(ids(groupAnnotations(scene, 'a')), 'x y');
  assert.equal(ids(ancestors(scene, 'c')), 'c b a');
  assert.equal(ids(topGroups(scene, ['c', 'a', 'd', 'gone'])), 'a d');
  // Item 1 lies in c, but it is also the only item in b, so b counts as selected. Group a does
  // not, as it holds item 3 too.
  assert.equal(ids(selectedGroups(scene, ['1', '2'])), 'b d');
});

test('a folded group hides what is in it, but not itself', () => {
  const scene = nested();
  const [c, , b] = scene.groups as [Group, Group, Group];
  // Item 1 lies two groups down, in c within b, and is hidden all the same.
  b.collapsed = true;
  assert.deepEqual([hiddenGroup(scene, c), hiddenGroup(scene, b)], [true, false]);
  assert.deepEqual(
    scene.items.map((each) => hiddenItem(scene, each)),
    [true, false, false, false],
  );
});

test('every walk ends when groups contain each other', () => {
  const scene = board({
    groups: [group('a', { parentId: 'b' }), group('b', { parentId: 'a' })],
    items: [item('1', { groupId: 'a' })],
  });
  assert.equal(ids(ancestors(scene, 'a')), 'a b');
  assert.equal(ids(members(scene, 'b')), '1');
  assert.equal(ids(topGroups(scene, ['a'])), 'a');
  assert.ok(Number.isFinite(groupBounds(scene, scene.groups[0]!).w));
});

const box = (x: number, y: number, w: number, h: number) => ({ x, y, w, h });

test('a frame goes round its contents, unless it is folded, set by hand or empty', () => {
  // An item of 100 by 100 gets 20 at the sides and below and 48 above: 48 + 100 + 20 = 168. Turned
  // by 90 degrees, the one 300 wide spans x 100 to 200 and y -100 to 200 before padding. A height
  // set by hand is raised from 10 to 80.
  const cases: [string, Partial<Group>, Item[], ReturnType<typeof box>][] = [
    ['one item', {}, [item('1')], box(-20, -48, 140, 168)],
    ['a PDF and its page bar', {}, [item('1', { type: 'pdf' })], box(-20, -48, 140, 199)],
    ['a turned one', {}, [item('1', { w: 300, rotation: 90 })], box(80, -148, 140, 368)],
    ['folded', { collapsed: true }, [item('1')], box(5, 6, 280, 174)],
    ['by hand', { manualFrame: true, w: 300, h: 10 }, [item('1')], box(5, 6, 300, 80)],
    ['empty', {}, [], box(5, 6, 220, 168)],
    ['empty, with a size', { w: 10, h: 90 }, [], box(5, 6, 40, 90)],
  ];
  for (const [name, change, items, frame] of cases) {
    const scene = board({ groups: [group('g', { x: 5, y: 6, ...change })], items });
    for (const each of items) each.groupId = 'g';
    assert.deepEqual(groupBounds(scene, scene.groups[0]!), frame, name);
  }
});

test('a folded group counts as its card in the frame around it', () => {
  const scene = nested();
  Object.assign(scene.groups[2]!, { collapsed: true, x: 100, y: 0 });
  scene.annotations = [];
  // The card of b spans 280 by 174 from (100, 0). With item 3 that makes 380 by 174, and padding
  // adds 40 and 68.
  assert.deepEqual(groupBounds(scene, scene.groups[1]!), box(-20, -48, 420, 242));
});

test('a drawing takes at least the height of a line of text', () => {
  const points = [
    { x: 0, y: 50 },
    { x: 30, y: 50 },
  ];
  // The turn is about the middle of the points, (15, 50), not of the box made taller: y from 50 to
  // 74 becomes x from 15 down to -9. Text reaches up from its point: with font size 10 its top is
  // 50 - 10 = 40.
  const cases: [Partial<Annotation>, ReturnType<typeof box>][] = [
    [{ points }, box(0, 50, 30, 24)],
    [{ points, rotation: 90 }, box(-9, 35, 24, 30)],
    [{ type: 'text', points: points.slice(1) }, box(30, 26, 1, 24)],
    [{ type: 'text', points: points.slice(1), fontSize: 10, textWidth: 70, textHeight: 40 }, box(30, 40, 70, 40)],
  ];
  for (const [change, expected] of cases) assert.deepEqual(annotationBounds(drawing('a', change)), expected);
});
