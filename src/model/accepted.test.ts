import assert from 'node:assert/strict';
import fc from 'fast-check';
import { test } from 'vitest';
import { scene as read, text } from '../../tests/notation.ts';
import { makeEdits, randomEdits, randomScene } from '../../tests/random-scene.ts';
import { board, drawing, group, item } from '../../tests/small-scene.ts';
import { accepted } from './accepted.ts';
import { apply, type Change, forOthers, type Shared, shared } from './changes.ts';
import { normalizeLayers } from './layers.ts';
import { collections, limits, type Scene } from './scene.ts';
import { validateScene } from './scene-validation.ts';

const copy = <T>(value: T): T => JSON.parse(JSON.stringify(value));
/** Without the order of fields, which means nothing. */
const plain = (scene: Shared): unknown => copy({ ...scene });

const anything = fc.oneof(
  fc.constantFrom<unknown>(null, 0, -1, 1e9, 'i0', 'g1', '', true, '#b7ee85', 'note', [], {}, [null], [{ id: 'x' }]),
  fc.constantFrom({ version: 1, items: [{ id: 'x', text: 'Oak' }] }, { version: 1, html: 'Oak', css: '', js: 5 }),
  fc.jsonValue({ maxDepth: 1 }),
);
const field = fc.constantFrom(
  ...['x', 'w', 'type', 'name', 'groupId', 'layerId', 'parentId', 'parent', 'points', 'manualFrame', 'videoStart'],
  ...[
    'text',
    'widget',
    'checklist',
    'videoComments',
    'textRuns',
    'auto',
    'owner',
    'collapsed',
    'noteColor',
    'thumbnail',
    'color',
  ],
);
const fields = fc.dictionary(field, anything, { maxKeys: 4 });
const id = fc.constantFrom('i0', 'i1', 'i2', 'g0', 'g1', 'g2', 'a0', 'a1', 'l0', 'l1', 'new', 'newer');
/** What a broken or hostile member might send, as far as it is a list of changes at all. */
const strangeChange = fc
  .tuple(fc.constantFrom(...collections), id, fields, fc.array(field), fc.nat(7), fc.array(id), anything)
  .map(([collection, id, set, unset, kind, ids, some]): Change => {
    if (kind === 0) return { collection, id, remove: true };
    if (kind === 1) return { collection, id, create: { ...blank[collection], ...set, id } };
    if (kind === 2) return { collection, id: 'order', order: ids };
    if (kind === 3) return { collection, id: 'order', order: [], moves: [{ ids, after: id }] };
    if (kind === 4) return { collection, id, remove: true, expectedObject: some as never };
    if (kind === 5) return { collection, id, set, unset, had: { checklist: some, ...set }, expected: set as never };
    if (kind === 6)
      return { collection, id, set: { ...set, text: 'Oak' }, rest: { ...blank[collection], ...(some as object) } };
    return { collection, id, set, unset };
  });
const blank = { items: item(''), groups: group(''), annotations: drawing(''), layers: { id: '', name: 'Layer' } };

const inOrder = (scene: Scene): Shared => shared(normalizeLayers(scene));

test('a board stays valid whatever it is sent, and the changes that took effect say exactly what became of it', () => {
  fc.assert(
    fc.property(randomScene, fc.array(strangeChange, { maxLength: 8 }), (scene, changes) => {
      const before = inOrder(scene);
      const untouched = copy(before);
      const { board, changes: effect } = accepted(before, copy(changes));
      assert.doesNotThrow(() => validateScene(copy(board)));
      assert.deepEqual(plain(apply(before, copy(effect)) as unknown as Shared), plain(board));
      assert.deepEqual(copy(before), untouched);
    }),
    { numRuns: 3000 },
  );
});

test('nobody sends others a record whose texts are none', () => {
  const create = { ...drawing('a'), type: 'text', text: 5 } as never;
  assert.deepEqual(accepted(inOrder(board()), [{ collection: 'annotations', id: 'a', create }]).changes, []);
});

test('what one member did alone comes out exactly as it was done', () => {
  fc.assert(
    fc.property(randomScene, randomEdits, (scene, edits) => {
      const before = inOrder(scene);
      makeEdits(scene, edits, 'mine');
      const after = inOrder(scene);
      const next = accepted(before, copy(forOthers(before, after))).board;
      assert.deepEqual(plain(next), plain(after));
    }),
    { numRuns: 1000 },
  );
});

test('what no longer fits is mended, and all else counts', () => {
  const into = (id: string, parentId: string): Change => ({ collection: 'groups', id, set: { parentId } });
  const cases: [name: string, before: string, changes: Change[], after: string][] = [
    ['an item leaves a group that is gone', 'a0@g #g', [{ collection: 'groups', id: 'g', remove: true }], 'a0'],
    ['the second of two who nest two groups into each other fails', '#g #h@g', [into('g', 'h')], '#g #h@g'],
    ['both in one list: the first counts', '#g #h', [into('g', 'h'), into('h', 'g')], '#g@h #h'],
    [
      'a record that can not be stays as it was',
      'a0 b0',
      ['a', 'b'].map((id) => ({ collection: 'items', id, set: { x: 7, w: id === 'a' ? 0 : 50 } })),
      'a0 b7',
    ],
  ];
  for (const [name, before, changes, after] of cases)
    assert.equal(text(accepted(inOrder(read(before)), changes).board), after, name);
});

test('refuses a list that takes far longer to carry out than to send', () => {
  const scene = inOrder(board({ items: [item('a'), item('b')] }));
  const raised: Change = { collection: 'items', id: 'order', order: [], moves: [{ ids: ['a'], after: 'b' }] };
  const talked: Change = { collection: 'items', id: 'a', set: { videoComments: [] }, had: { videoComments: [] } };
  for (const change of [raised, talked]) {
    assert.doesNotThrow(() => accepted(scene, [change, change]));
    assert.throws(() => accepted(scene, new Array(1000).fill(change)), /Invalid board changes/);
  }
});

test('a full board takes no more items, but all else that comes with them', () => {
  const items = Array.from({ length: limits.items - 1 }, (_, at) => item(`i${at}`));
  const full = inOrder(board({ items }));
  const added = ['m', 'n'].flatMap((id): Change[] => [
    { collection: 'items', id, create: item(id, { layerId: `l${id}` }) },
    { collection: 'layers', id: `l${id}`, create: { id: `l${id}`, name: id, auto: true, owner: id } },
    { collection: 'annotations', id: `on ${id}`, create: drawing(`on ${id}`, { parent: id }) },
  ]);
  const next = accepted(full, [...added, { collection: 'items', id: 'i0', set: { x: 5 } }]).board;
  assert.deepEqual(
    [next.items.length, next.items.at(-1)!.id, next.layers.length, next.items[0]!.x],
    [limits.items, 'm', limits.layers, 5],
  );
  assert.deepEqual(
    next.annotations.map(({ id }) => id),
    ['on m'],
  );
});

test('two who fill a checklist at the same moment lose no words', () => {
  const noteWith = (...added: string[]): Shared => {
    const rows = [...Array.from({ length: limits.checklistRows - 1 }, (_, at) => `row ${at}`), ...added];
    const items = rows.map((text) => ({ id: text, text, checked: false }));
    return inOrder(board({ items: [item('list', { type: 'note', checklist: { version: 1, items } })] }));
  };
  const [before, mine, theirs] = [noteWith(), noteWith('roses'), noteWith('tulips')];
  const full = accepted(accepted(before, forOthers(before, mine)).board, forOthers(before, theirs)).board;
  assert.equal(full.items[0]!.checklist!.items.at(-1)!.text, 'roses tulips');
});
