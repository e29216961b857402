/*
 * Tests grouping on boards written as short text: scene() reads the text into a board, the
 * function under test changes that board in place, and text() writes it back to compare. The
 * notation holds only ids and nesting, so a drawing's parent and keepEmpty are set on the board by
 * hand.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import { board, drawing, group, item } from '../../tests/small-scene.ts';
import { createGroup, pruneGroups, ungroup } from './grouping.ts';
import type { Scene } from './scene.ts';

// 'a(1 b(2)) 3' is a board: group a with item 1 and group b, which holds item 2, then item 3. Drawings are d1, d2…
function scene(text: string): Scene {
  const made = board();
  const open: string[] = [];
  for (const word of text.match(/\w+\(?|\)/g) ?? []) {
    // Read before the bracket is handled, so a group that opens here gets the group around it as
    // its parent, not itself.
    const groupId = open.at(-1) ?? null;
    if (word === ')') open.pop();
    else if (word.endsWith('(')) {
      open.push(word.slice(0, -1));
      made.groups.push(group(word.slice(0, -1), { parentId: groupId }));
    } else if (word.startsWith('d')) made.annotations.push(drawing(word, { groupId }));
    else made.items.push(item(word, { groupId }));
  }
  return made;
}

/**
 * Writes items, then drawings, then groups, so the order may differ from the text that was read:
 * 'a(b(1) 2)' comes back as 'a(2 b(1))'.
 */
function text({ groups, items, annotations }: Scene, id: string | null = null): string {
  const inside = [...items, ...annotations].filter((record) => (record.groupId ?? null) === id);
  const below = groups.filter((each) => (each.parentId ?? null) === id);
  return [
    ...inside.map((record) => record.id),
    ...below.map((each) => `${each.id}(${text({ groups, items, annotations } as Scene, each.id)})`),
  ].join(' ');
}

test('a new group stands in the deepest group around all that goes into it', () => {
  // A group that loses its last thing is gone afterwards, as a is in the second row. When a itself
  // is selected, item 1 stays in it.
  const cases = [
    // name, before, items, groups, drawings, after
    ['items of one group', 'a(1 2 3)', '1 2', '', '', 'a(3 new(1 2))'],
    ['items of two groups', 'a(1) b(2 3)', '1 2', '', '', 'b(3) new(1 2)'],
    ['items of two groups in one', 'a(b(1) c(2))', '1 2', '', '', 'a(new(1 2))'],
    ['a group with its items, and another item', 'a(1) 2', '1 2', 'a', '', 'new(2 a(1))'],
    ['a group in a group', 'a(b(1) 2)', '1', 'b', '', 'a(2 new(b(1)))'],
    ['drawings alone', 'a(d1 d2 1)', '', '', 'd1 d2', 'a(1 new(d1 d2))'],
    ['nothing', 'a(1)', 'gone', 'gone', 'gone', 'a(1)'],
  ] as const;
  for (const [name, before, items, groups, drawings, after] of cases) {
    const made = scene(before);
    const ids = (list: string) => list.split(' ').filter(Boolean);
    const result = createGroup(made, ids(items), ids(groups), 'new', 'New', ids(drawings));
    assert.equal(text(made), after, name);
    assert.equal(result?.id, name === 'nothing' ? undefined : 'new');
  }
});

test('a new group begins where its frame does', () => {
  const { x, y } = createGroup(scene('1 2'), ['1', '2'], [], 'new', 'New')!;
  assert.deepEqual([x, y], [-20, -48]);
});

test('groups go 32 levels deep, and a refusal changes nothing', () => {
  const deep = (levels: number) => scene(nest(levels));
  // g0 to g30 are 31 levels, and the new group around them makes 32. Starting from 32 would make
  // 33.
  const fits = deep(31);
  assert.ok(createGroup(fits, [], ['g0'], 'new', 'New'));
  const full = deep(32);
  const before = structuredClone(full);
  assert.throws(() => createGroup(full, [], ['g0'], 'new', 'New'), /^Error: Groups support up to 32 nesting levels\.$/);
  assert.deepEqual(full, before);
});

const nest = (levels: number): string =>
  `${Array.from({ length: levels }, (_, i) => `g${i}(`).join('')}1${')'.repeat(levels)}`;

test('ungrouping hands everything to the group around', () => {
  // With both a and b named, only the outer one is dissolved, and b goes on as a group at the top.
  const cases = [
    ['a(1 d1 b(2))', ['a'], '1 d1 b(2)'],
    ['a(b(1) 2)', ['b'], 'a(1 2)'],
    ['a(b(1) 2)', ['a', 'b'], '2 b(1)'],
  ] as const;
  for (const [before, groups, after] of cases) {
    const made = scene(before);
    ungroup(made, groups);
    assert.equal(text(made), after);
  }
});

test('groups that hold nothing go, but not those that are to be kept', () => {
  const made = scene('a(b(1)) c(d1) e() f(g()) 2');
  // Groups are in the order in which their brackets open, so the last one is g.
  made.groups.at(-1)!.keepEmpty = true;
  pruneGroups(made);
  // f goes although g in it is kept, and g moves up to the top. a stays because b in it holds item
  // 1.
  assert.equal(text(made), '2 a(b(1)) c(d1) g()');
});

test('a drawing on an item keeps no group, and names none that has gone', () => {
  const made = scene('2 a(d1)');
  // Once attached, d1 counts with item 2, which is in no group, so nothing is left to hold a.
  made.annotations[0]!.parent = '2';
  pruneGroups(made);
  assert.deepEqual([made.groups, made.annotations[0]!.groupId], [[], null]);
});
