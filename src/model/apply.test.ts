import assert from 'node:assert/strict';
import { test } from 'vitest';
import { board, drawing, item } from '../../tests/small-scene.ts';
import { apply, type Change } from './changes.ts';
import type { Records } from './scene-index.ts';

const scene = () =>
  board({ items: [item('a', { x: 1 }), item('b', { x: 2 })], annotations: [drawing('s', { parent: 'a' })] });
const on = (id: string, change: Partial<Change>): Change => ({ collection: 'items', id, ...change });
const itemA = { ...item('a', { x: 1 }) };

const text = ({ items }: Pick<Records, 'items'>) => items.map(({ id, x }) => `${id}${x}`).join(' ');

test('changes apply where the board is still as they expect', () => {
  const cases: [string, Change[], string][] = [
    ['an edit of a missing record brings nothing back', [on('gone', { set: { x: 5 } })], 'a1 b2'],
    ['a record that exists is not made again', [on('a', { create: item('other') })], 'a1 b2'],
    [
      'of two guarded fields the one that fits is written',
      [
        on('a', { set: { x: 5, y: 5 }, expected: { x: { value: 9 }, y: { value: 0 } } }),
        on('b', { set: { x: 7 }, expected: { z: { absent: true } } }),
      ],
      'a1 b7',
    ],
    [
      'fields are guarded by their own value, not an inherited one',
      [on('a', { set: { x: 5 }, expected: { x: { value: 1 }, toString: { absent: true as const } } })],
      'a5 b2',
    ],
    ['an item with a drawing attached stays', [on('a', { remove: true, expectedObject: itemA })], 'a1 b2'],
    [
      'unless the drawing goes too',
      [on('a', { remove: true, expectedObject: itemA }), { collection: 'annotations', id: 's', remove: true }],
      'b2',
    ],
    ['or nobody asks', [on('a', { remove: true })], 'b2'],
    [
      'an expected order means the order before the list',
      [on('c', { create: item('c') }), on('order', { order: ['b', 'a'], expectedOrder: ['a', 'b'] })],
      'b2 a1 c0',
    ],
    [
      'a record with its fields in another order is another record',
      [on('b', { remove: true, expectedObject: Object.fromEntries(Object.entries(item('b', { x: 2 })).reverse()) })],
      'a1 b2',
    ],
    ['an id that is listed twice counts where it is last', [on('order', { order: ['a', 'b', 'a'] })], 'b2 a1'],
  ];
  for (const [name, changes, after] of cases) assert.equal(text(apply(scene(), changes)), after, name);
});

test('a list that is no list of changes is refused whole', () => {
  const many = (count: number) => Array<Change>(count).fill(on('gone', { remove: true }));
  const cases: [unknown, string | undefined][] = [
    [{}, 'Invalid board changes.'],
    [many(60_001), 'Invalid board changes.'],
    [many(60_000), undefined],
    [[null], 'Invalid board change.'],
    [[{ collection: 'camera', id: 'a' }], 'Invalid board change.'],
    [[{ collection: 'constructor', id: 'a' }], 'Invalid board change.'],
    [[on('x'.repeat(101), { remove: true, expectedObject: itemA })], 'Invalid board change.'],
    [[on('order', { order: [1] as never })], 'Invalid order.'],
    [[on('new', { create: item('other') })], 'Invalid object ID.'],
    [[on('a', { set: JSON.parse('{"__proto__": 1}') })], 'Invalid field.'],
    [[on('a', { unset: ['id'] })], 'Invalid field.'],
    [[on('a', { set: { id: 'z' }, expected: { id: { value: 'y' } } })], undefined],
  ];
  for (const [changes, sentence] of cases) {
    const before = scene();
    const work = () => apply(before, changes as Change[]);
    if (sentence) assert.throws(work, { message: sentence });
    else assert.equal(work(), before);
    assert.deepEqual(before, scene());
  }
});

test('drawings of old boards that share an id are found one after the other', () => {
  const twins = board({ annotations: [drawing('s', { width: 1 }), drawing('t'), drawing('s', { width: 2 })] });
  const others = Array.from(
    { length: 40 },
    (_, at): Change => ({ collection: 'annotations', id: `${at}`, remove: true }),
  );
  const remove: Change = { collection: 'annotations', id: 's', remove: true };
  for (const before of [[], others]) {
    assert.deepEqual(apply(twins, [...before, remove]).annotations, twins.annotations.slice(1));
    assert.deepEqual(apply(twins, [...before, remove, remove]).annotations, [twins.annotations[1]]);
  }
});
