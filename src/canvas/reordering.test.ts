/*
 * Checks single steps up and down in the stacking order, with whole boards written as short lines
 * of text. Each line is read into a scene, stepped in one direction, and written back to be
 * compared. Later in a line means higher in the order.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import { board, item } from '../../tests/small-scene.ts';
import { normalizeLayers } from '../model/layers.ts';
import type { Layer } from '../model/scene.ts';
import { stepSelection } from './reordering.ts';

// 'a b L(c M(d))' is a board with a and b on layers of their own, and above them layer L with c, in it M with d.
function read(line: string) {
  const read = board();
  const around: string[] = [];
  for (const [part] of line.matchAll(/[A-Z]\(|[a-z]|\)/g)) {
    const id = part[0]!;
    if (part === ')') {
      around.pop();
      continue;
    }
    if (part.length > 1) {
      // A layer is added when its bracket opens, so it comes before all that lies within it.
      read.layers.push({ id, name: id, ...(around.length && { parentId: around.at(-1)! }) });
      around.push(id);
      continue;
    }
    // Outside all brackets, an item gets an automatic layer of its own.
    const layerId = around.at(-1) ?? `layer-${id}`;
    read.items.push(item(id, { layerId }));
    if (!around.length) read.layers.push({ id: layerId, name: id, auto: true, owner: id });
  }
  return normalizeLayers(read);
}

function write({ items, layers }: ReturnType<typeof read>): string {
  const write = (layer: Layer): string => {
    const own = items.filter((record) => record.layerId === layer.id).map(({ id }) => id);
    if (layer.auto) return own[0]!;
    // Items come before inner layers whatever their order in the scene, so the expected lines must
    // put them first too.
    return `${layer.id}(${[...own, ...layers.filter((inner) => inner.parentId === layer.id).map(write)].join(' ')})`;
  };
  return layers
    .filter((layer) => !layer.parentId)
    .map(write)
    .join(' ');
}

const cases: readonly [name: string, before: string, selected: string, up: string, down: string][] = [
  ['an item moves past its neighbour', 'a b c', 'b', 'a c b', 'b a c'],
  ['neighbours move together', 'a b c d', 'bc', 'a d b c', 'b c a d'],
  ['those at the end keep their order', 'a b c', 'bc', 'a b c', 'b c a'],
  ['a layer moves when all on it is selected', 'a L(b M(c)) d', 'bc', 'a d L(b M(c))', 'L(b M(c)) a d'],
  ['otherwise items move within their layer', 'L(a b c) d', 'b', 'L(a c b) d', 'L(b a c) d'],
];
for (const [name, before, selected, up, down] of cases)
  test(name, () => {
    for (const [direction, after] of [
      [1, up],
      [-1, down],
    ] as const) {
      // The step changes the scene in place, so each direction starts from a new one.
      const scene = read(before);
      // A string is split into its letters here: 'bc' selects b and c.
      stepSelection(scene, new Set(selected), direction);
      assert.equal(write(scene), after);
    }
  });
