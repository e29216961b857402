/*
 * Checks where groups and items may go when they are dropped on a group. Each case writes a board
 * in a short notation, where `#` marks a group, `@` what it lies in and `!` a lock, makes one move
 * and compares the board written out again.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import { scene, text } from '../../tests/notation.ts';
import { moveToGroup, nestGroups, nestingTarget } from './nesting.ts';

test('dragged groups go into the innermost group under the pointer that may take them', () => {
  const frame = (id: string, size: number) => ({ id, x: 0, y: 0, w: size, h: size });
  // The squares share a corner, so a pointer at 90 is within g, h and i but beyond m. In the first
  // case h wins over the smaller i because it is nested in g; a lock on g rules out h as well.
  const regions = [frame('g', 300), frame('h', 200), frame('i', 100), frame('m', 50), frame('n', 50)];
  const cases = [
    ['#g #h@g #i #m', 90, 'h'],
    ['#g #h #i #m', 90, 'i'],
    ['!#g #h@g #i #m', 90, 'i'],
    ['#g #h@g #i #m #n@m', 10, 'h'],
    ['#g #h@g #i #m', 301, null],
  ] as const;
  for (const [groups, at, target] of cases) {
    const board = scene(groups);
    const known = regions.filter(({ id }) => board.groups.some((group) => group.id === id));
    assert.equal(nestingTarget(board, known, { x: at, y: at }, ['m']), target, groups);
  }
});

test('groups are nested with all within them, as deep as a board allows', () => {
  const name = (level: number) => `l${String.fromCharCode(97 + (level % 26))}${'x'.repeat(Math.floor(level / 26))}`;
  const deep = (levels: number) =>
    Array.from({ length: levels }, (_, at) => `#${name(at)}${at ? `@${name(at - 1)}` : ''}`).join(' ');
  // deep(31) is a chain of 31 groups. In its last one, a with b inside would make 31 + 2 = 33
  // levels, over the limit of 32, so it stays; c alone makes 32 and goes in.
  const cases = [
    ['#a #b@a #c', ['b'], 'c', '#a #b@c #c', false],
    ['#a #b@a #c', ['b'], null, '#a #b #c', false],
    ['#a #b@a', ['a'], 'b', '#a #b@a', false],
    [`#a #b@a #c ${deep(31)}`, ['a', 'c'], name(30), `#a #b@a #c@${name(30)} ${deep(31)}`, true],
  ] as const;
  for (const [before, ids, target, after, anyStayed] of cases) {
    const board = scene(before);
    assert.equal(nestGroups(board, ids, target), anyStayed);
    assert.equal(text(board), after);
  }
});

test('what is dropped on a group in the palette goes into it, but for what is locked', () => {
  const cases = [
    ['a0 b0 #g', 'asset', 'a', 'g', 'a0@g b0 #g'],
    ['a0@g b0@g #g', 'asset', 'a', null, 'a0 b0@g #g'],
    ['!a0 #g', 'asset', 'a', 'g', '!a0 #g'],
    ['a0@h !#g #h@g', 'asset', 'a', null, 'a0@h !#g #h@g'],
    ['a0 !b0 c0 #g', 'layer', 'k', 'g', 'a0@g !b0 c0@g #g'],
    ['#g #h', 'group', 'g', 'h', '#g@h #h'],
    ['#g #h@g', 'group', 'h', null, '#g #h'],
    ['!#g #h', 'group', 'g', 'h', '!#g #h'],
    ['#g #h', 'group', 'x', 'h', '#g #h'],
    ['#g #h@g', 'group', 'g', 'h', 'A group cannot contain itself or its children.'],
    ['a0 !#g #h@g', 'asset', 'a', 'h', 'Unlock the destination group first.'],
  ] as const;
  for (const [before, kind, id, target, after] of cases) {
    const board = scene(before);
    // Layer l lies within k, so moving k has to take along the items on l too.
    board.layers = [
      { id: 'k', name: 'k' },
      { id: 'l', name: 'l', parentId: 'k' },
    ];
    for (const [i, item] of board.items.entries()) item.layerId = i ? 'l' : 'k';
    const move = () => {
      moveToGroup(board, { kind, id }, target);
      return text(board);
    };
    // Expected texts that end with a full stop are error messages; no board in this notation ends
    // with one.
    if (after.endsWith('.')) assert.throws(move, { message: after });
    else assert.equal(move(), after);
  }
});
