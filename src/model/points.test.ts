/*
 * Checks that points packed into one row of numbers can stand in for a list of records wherever a
 * board is read, compared, written or changed. The lists here are longer than the eight points
 * below which packing hands back what it was given.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import { accepted } from './accepted.ts';
import { forOthers, reversal, shared } from './changes.ts';
import { jsonPieces } from './json-pieces.ts';
import { packed } from './points.ts';
import type { Annotation, Scene } from './scene.ts';
import { same } from './shared.ts';

const list = Array.from({ length: 20 }, (_, at) => ({ x: at / 3, y: 20 - at }));

test('packed points say the same as the list', () => {
  const points = packed(list);
  assert.notEqual(points, list);
  assert.deepEqual([...points], list);
  assert.equal(JSON.stringify({ points }), JSON.stringify({ points: list }));
  // Place -1 starts at number 38 of the 40, and place 20 would start at 40, just past the end.
  assert.deepEqual([points.length, points.at(0), points.at(-1), points.at(20)], [20, list[0], list[19], undefined]);
  assert.deepEqual(
    points.map(({ x }, at) => x + at),
    list.map(({ x }, at) => x + at),
  );
  assert.ok(same({ points }, { points: list }) && same({ points: list }, { points: packed([...list]) }));
  assert.ok(!same(points, list.slice(1)) && !same(packed(list.map(({ x, y }) => ({ x: y, y: x }))), points));
});

test('many long strokes are written in short pieces', () => {
  // Each point takes about 32 characters, so a stroke has some 96,000 and all of them nearly four
  // million: they can't pass the limit below in one piece.
  const strokes = Array.from({ length: 40 }, () => ({ points: packed(Array.from({ length: 3000 }, () => list[1]!)) }));
  const pieces = [...jsonPieces({ strokes })];
  assert.equal(pieces.join(''), JSON.stringify({ strokes }));
  assert.ok(Math.max(...pieces.map(({ length }) => length)) < 200_000);
});

test('points that say more are kept as they are', () => {
  const pressed = list.map((point) => ({ ...point, pressure: 0.5 }));
  // One field besides x and y is enough to get the very same array back, since the row of numbers
  // has no place for it.
  assert.equal(packed(pressed), pressed);
});

test('a stroke that was loaded can be erased, brought back and told to others', () => {
  const stroke: Annotation = { id: 'a', type: 'pen', points: packed(list), width: 3 };
  const camera = { x: 0, y: 0, z: 1 };
  const scene: Scene = {
    colorLibraryId: 'c',
    version: 1,
    items: [],
    groups: [],
    layers: [],
    annotations: [stroke],
    camera,
  };
  const before = shared(scene);
  const after = shared({ ...scene, annotations: [] }, before);
  const back = accepted(after, reversal(before, after)).board;
  assert.deepEqual(back.annotations, before.annotations);
  // Whoever hears of it has the list.
  const told = JSON.parse(JSON.stringify(forOthers(after, back)));
  // Packed points write themselves as records through toJSON, so plain ones arrive here.
  assert.deepEqual(accepted(after, told).board.annotations, [{ ...stroke, points: list }]);
  const gone = JSON.parse(JSON.stringify(reversal(after, back)));
  assert.deepEqual(accepted(back, gone).board.annotations, []);
});
