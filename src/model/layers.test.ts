/*
 * Checks that layer operations leave the flat list of layers and the stack of items in agreement.
 * Several tests write a layer tree as a short string, run an operation, and compare the tree read
 * back from the scene with the expected string. Scenes are changed in place, so a loop either has
 * a scene for each case or builds on what the step before left. A property test adds random scenes
 * and edits, for which only the rules themselves are checked.
 */
import assert from 'node:assert/strict';
import fc from 'fast-check';
import { test } from 'vitest';
import { makeEdits, randomEdits, randomScene } from '../../tests/random-scene.ts';
import { board, item } from '../../tests/small-scene.ts';
import { assignLayer, moveLayer, normalizeLayers, type Placement, shiftItems, shiftLayer } from './layers.ts';
import type { Layer, Scene } from './scene.ts';

// 'a(b c) d' is a tree of the user's layers, bottom to top, in which b and c lie within a.
function layers(tree: string): Layer[] {
  const found: Layer[] = [];
  const above: string[] = [];
  for (const part of tree.match(/\w+|[()]/g) ?? []) {
    // A bracket opens inside the layer named just before it, whose id stays on the stack until the
    // bracket closes. In 'a(b c) d', b and c get a as parent and d gets null.
    if (part === '(') above.push(found.at(-1)!.id);
    else if (part === ')') above.pop();
    else found.push({ id: part, name: part, visible: true, auto: false, parentId: above.at(-1) ?? null });
  }
  return found;
}

/**
 * Reads the tree from parentId alone, starting at the top. A layer in a loop or with a missing
 * parent would not appear, so the comparison fails on it.
 */
const tree = (scene: Scene, parentId: string | null = null): string =>
  scene.layers
    .filter((layer) => (layer.parentId ?? null) === parentId)
    .map(({ id }) => [id, tree(scene, id)])
    .map(([id, inner]) => (inner ? `${id}(${inner})` : id))
    .join(' ');

const stack = (scene: Scene): string => scene.items.map(({ id, layerId }) => `${id}:${layerId}`).join(' ');

const auto = (owner: string, fields: Partial<Layer> = {}): Layer => ({
  id: `layer-${owner}`,
  name: owner,
  auto: true,
  owner,
  visible: true,
  ...fields,
});

test('every item gets a layer of its own, also the copy that still names the layer of its original', () => {
  // Each row ends with the expected tree and stack. Layer z is unused but stays because the user's
  // v lies in it, while x holds only y, another unused automatic one. In the row with the loop, d
  // is reached from the top and comes first; a, b and c follow in list order, without parents.
  const cases: [string, Scene, string, string][] = [
    ['a board without layers', board({ items: [item('a'), item('b')] }), 'layer-a layer-b', 'a:layer-a b:layer-b'],
    [
      'a copied item',
      board({ items: [item('a', { layerId: 'layer-a' }), item('b', { layerId: 'layer-a' })], layers: [auto('a')] }),
      'layer-a layer-b',
      'a:layer-a b:layer-b',
    ],
    [
      'a taken name',
      board({ items: [item('a')], layers: [auto('a', { auto: false })] }),
      'layer-a layer-a-copy',
      'a:layer-a-copy',
    ],
    [
      'unused automatic layers go, with those around them; the user’s stay',
      board({
        layers: [auto('x'), auto('y', { parentId: 'layer-x' }), auto('z'), ...layers('u v')].map((layer) =>
          layer.id === 'v' ? { ...layer, parentId: 'layer-z' } : layer,
        ),
      }),
      'layer-z(v) u',
      '',
    ],
    [
      'layers that lie within each other or in a missing one come to the top',
      board({ layers: layers('a b c d').map((layer, at) => ({ ...layer, parentId: ['b', 'a', 'gone', null][at] })) }),
      'd a b c',
      '',
    ],
    [
      'items are stacked as their layers are',
      board({
        items: [item('x', { layerId: 'b' }), item('y', { layerId: 'a' }), item('z', { layerId: 'b' })],
        layers: layers('a b'),
      }),
      'a b',
      'y:a x:b z:b',
    ],
  ];
  for (const [name, scene, expectedTree, expectedStack] of cases) {
    normalizeLayers(scene);
    assert.deepEqual([tree(scene), stack(scene)], [expectedTree, expectedStack], name);
  }
});

test('an automatic layer is named after its item, within what a name may hold', () => {
  const scene = board({ items: [item('a', { name: 'x'.repeat(255) }), item('b', { name: '' })] });
  assert.deepEqual(
    normalizeLayers(scene).layers.map((layer) => layer.name),
    ['x'.repeat(200), 'Reference'],
  );
});

test('after any edit layers and items are in order again, and ordering them twice changes nothing', () => {
  fc.assert(
    fc.property(randomScene, randomEdits, (scene, edits) => {
      makeEdits(normalizeLayers(scene), edits, 'new');
      // normalizeLayers returns the scene it was given, so without a copy the next line would
      // compare the scene with itself.
      const once = structuredClone(normalizeLayers(scene));
      assert.deepEqual(normalizeLayers(scene), once);

      const places = new Map(once.layers.map(({ id }, place) => [id, place]));
      const stacked = once.items.map(({ layerId }) => places.get(layerId!)!);
      assert.deepEqual(
        stacked,
        stacked.toSorted((a, b) => a - b),
      );
      const walk = (parentId?: string): string[] =>
        once.layers.flatMap((layer) =>
          (layer.parentId ?? undefined) === parentId ? [layer.id, ...walk(layer.id)] : [],
        );
      // The walk lists each layer followed by those within it, so equal lists mean that the flat
      // order is the tree order and that no layer is out of reach.
      assert.deepEqual(walk(), [...places.keys()]);
      for (const layer of once.layers.filter(({ auto, owner }) => auto && owner))
        for (const on of once.items.filter(({ layerId }) => layerId === layer.id))
          assert.deepEqual([layer.owner, layer.name], [on.id, on.name.slice(0, 200) || 'Reference']);
    }),
  );
});

test('layers move with all that lie within them', () => {
  const inside = 'A layer cannot be placed inside itself or its children.';
  // deep(2) is 'p2(p1)', so p1 is the innermost.
  const deep = (levels: number, rest = ''): string =>
    levels ? `p${levels}${levels > 1 || rest ? `(${deep(levels - 1, rest)})` : ''}` : rest;
  // The last column is the new tree or the error message. Above means later in the list. The
  // branch a(b(c)) is 3 levels high: inside p1 at depth 30 it would reach 33 and is refused, at
  // depth 29 it reaches exactly 32 and may move.
  const cases: [string, string, string, Placement, string][] = [
    ['a b c', 'a', 'c', 'above', 'b c a'],
    ['a b c', 'c', 'a', 'below', 'c a b'],
    ['a(b) c(d) e', 'a', 'c', 'inside', 'c(d a(b)) e'],
    ['a(b c) d', 'd', 'b', 'above', 'a(b d c)'],
    ['a(b c) d', 'b', 'a', 'above', 'a(c) b d'],
    ['a(b(c))', 'a', 'c', 'inside', inside],
    ['a b', 'a', 'a', 'above', inside],
    ['a b', 'gone', 'a', 'above', inside],
    [`a(b(c)) ${deep(30)}`, 'a', 'p1', 'inside', 'Layers support up to 32 nesting levels.'],
    [`a(b(c)) ${deep(29)}`, 'a', 'p1', 'inside', deep(29, 'a(b(c))')],
  ];
  for (const [before, id, target, placement, after] of cases) {
    const scene = board({ layers: layers(before) });
    let result: string;
    try {
      moveLayer(scene, id, target, placement);
      result = tree(scene);
    } catch (error) {
      // The limits are checked before the layer is touched, so a refused move changes nothing in
      // the tree.
      assert.equal(tree(scene), before);
      result = (error as Error).message;
    }
    assert.equal(result, after, `${id} ${placement} ${target} in ${before}`);
  }
});

test('a layer steps over its neighbour, and stays where there is none', () => {
  const scene = board({ layers: layers('a(b) c(d e)') });
  // All rows act on the same scene, so their order matters. In the second a is already on top,
  // later b has no neighbour and gone is no layer: nothing changes and nothing is thrown.
  for (const [id, direction, after] of [
    ['a', 1, 'c(d e) a(b)'],
    ['a', 1, 'c(d e) a(b)'],
    ['e', -1, 'c(e d) a(b)'],
    ['b', -1, 'c(e d) a(b)'],
    ['gone', 1, 'c(e d) a(b)'],
  ] as const) {
    shiftLayer(scene, id, direction);
    assert.equal(tree(scene), after);
  }
});

test('items put on a layer come to its top, and the layer stays from then on', () => {
  const scene = normalizeLayers(board({ items: [item('a'), item('b'), item('c')] }));
  assignLayer(scene, ['a', 'c'], 'layer-b');
  assert.equal(stack(scene), 'b:layer-b a:layer-b c:layer-b');
  // Layers a and c lost their only items and were dropped, which is why layer-a can no longer be
  // chosen below.
  assert.deepEqual(
    scene.layers.map(({ id, auto }) => [id, auto]),
    [['layer-b', false]],
  );
  assert.throws(() => assignLayer(scene, ['a'], 'layer-a'), { message: 'Choose a layer first.' });
});

test('items step forward and back within their layer, neighbours as a block', () => {
  // The bar parts layer u from layer v. Moving c, d and f back turns abcd into acbd and then acdb,
  // as d meets the b that c has just passed. In the third row d stays, since the next item is on
  // another layer.
  const cases = [
    ['abcd|ef', 'ab', 1, 'cabd|ef'],
    ['abcd|ef', 'cd', 1, 'abcd|ef'],
    ['abcd|ef', 'bd', 1, 'acbd|ef'],
    ['abcd|ef', 'ce', -1, 'acbd|ef'],
    ['abcd|ef', 'cdf', -1, 'acdb|fe'],
  ] as const;
  for (const [before, ids, direction, after] of cases) {
    const items = before.split('|').flatMap((list, at) => [...list].map((id) => item(id, { layerId: 'uv'[at]! })));
    const scene = board({ items, layers: layers('u v') });
    shiftItems(scene, ids, direction);
    const [first, second] = ['u', 'v'].map((id) => scene.items.flatMap((one) => (one.layerId === id ? one.id : [])));
    assert.equal(`${first!.join('')}|${second!.join('')}`, after, `${ids} by ${direction} in ${before}`);
  }
});
