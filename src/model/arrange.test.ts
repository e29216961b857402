/*
 * Runs the grid, media and unit functions on small hand-made boards and checks the results against
 * positions worked out by hand. The arranging functions move records in place, so a test calls one
 * and then reads the coordinates back from the same scene. The last test only asks which pieces a
 * selection falls into.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import { board, drawing, group, item } from '../../tests/small-scene.ts';
import { arrangeGrid, arrangeMedia, layoutUnits } from './arrange.ts';
import type { Item, Scene } from './scene.ts';

/**
 * The y of 7 shows that a grid starts at the corner of what it arranges, not at zero. `fields`
 * comes last and can override the position.
 */
const row = (count: number, fields: Partial<Item> = {}): Item[] =>
  Array.from({ length: count }, (_, i) => item(String(i + 1), { x: i * 1000, y: 7, ...fields }));
const ids = (scene: Scene) => scene.items.map((each) => each.id);
/** Where each item is, in steps of 100. */
const places = (scene: Scene) => scene.items.map(({ x, y }) => `${x / 100},${(y - 7) / 100}`).join(' ');

test('a grid has as many columns as asked for, or is about square', () => {
  // Five units give ceil(sqrt(5)) = 3 columns. Items are 100 wide and the gap is 100, so columns
  // start 200 apart.
  const square = '0,0 2,0 4,0 0,2 2,2';
  const cases: [string, number | undefined, string][] = [
    ['no number', undefined, square],
    ['none', 0, square],
    ['not a number', Number.NaN, square],
    ['two', 2, '0,0 2,0 0,2 2,2 0,4'],
    ['more than there are', 9, '0,0 2,0 4,0 6,0 8,0'],
  ];
  for (const [name, columns, expected] of cases) {
    const scene = board({ items: row(5) });
    // `moved` counts the free units, so the first item counts although it stays at its place.
    assert.deepEqual(arrangeGrid(scene, ids(scene), columns, 100), { moved: 5, skipped: 0 });
    assert.equal(places(scene), expected, name);
  }
});

test('locked items stay, and one that is left alone has nothing to line up with', () => {
  const scene = board({ items: row(3) });
  // Only one free unit is left, and below two `arrangeGrid` returns before placing.
  for (const locked of scene.items.slice(1)) locked.locked = true;
  assert.deepEqual(arrangeGrid(scene, ids(scene)), { moved: 0, skipped: 2 });
  assert.equal(places(scene), '0,0 10,0 20,0');
});

test('media are laid out in a section for each kind, two gaps apart', () => {
  const scene = board({ items: row(5) });
  const kinds: Partial<Item>[] = [{ type: 'note' }, { name: 'a.GIF' }, { type: 'audio' }, {}, { type: 'file' }];
  for (const [i, kind] of kinds.entries()) Object.assign(scene.items[i]!, kind);
  // Without a column count each section has two. A section of one row takes 100 + 50, and another
  // 50 follows, so sections start 200 apart.
  assert.deepEqual(arrangeMedia(scene, ids(scene), undefined, 50), { moved: 5, skipped: 0 });
  // Image, GIF, note, then audio and file in one row: 100 high each, with 100 between.
  assert.equal(places(scene), '0,4 0,2 0,6 0,0 1.5,6');
});

test('a group moves as one piece with its drawings and the groups in it', () => {
  const scene = board({
    items: [item('1', { groupId: 'b' }), item('2', { x: -1000 })],
    groups: [group('a', { x: 3 }), group('b', { parentId: 'a' })],
    annotations: [drawing('x', { groupId: 'b' })],
  });
  // The frames are 20 wider on each side: that of a begins at -40.
  arrangeGrid(scene, ['1', '2'], 1, 40, ['a']);
  const [first, second] = scene.items.map(({ x }) => x);
  // Group a goes from -40 to -1000, so all in it shifts by -960.
  assert.deepEqual([first, second], [-960, -1000]);
  assert.deepEqual([...scene.groups.map(({ x }) => x), scene.annotations[0]!.points.at(1)!.x], [-957, -960, -860]);
});

test('a group chosen alone is arranged inside', () => {
  const scene = board({
    items: [item('1', { groupId: 'a' }), item('2', { groupId: 'b' }), item('3')],
    groups: [group('a'), group('b', { parentId: 'a' })],
  });
  const units = (chosen: string[], groups?: string[]) =>
    layoutUnits(scene, chosen, groups).map((unit) => unit.groupId ?? unit.ids[0]);
  // Items 1 and 2 are all that a holds, so its contents become the units.
  assert.deepEqual(units(['1', '2']), ['b', '1']);
  assert.deepEqual(units(['1', '2'], ['a']), ['b', '1']);
  // Item 3 lies outside a, so three chosen items do not match its two members and a stays whole.
  assert.deepEqual(units(['1', '2', '3']), ['a', '3']);
});
