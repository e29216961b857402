/*
 * Checks the side-by-side walk of placesOf against a plain indexOf look-up on random lists, and
 * separately the repeated ids, for which indexOf is no model.
 */
import assert from 'node:assert/strict';
import fc from 'fast-check';
import { test } from 'vitest';
import { placesOf } from './ids.ts';

test('each id finds its place among the others, however both lists are mixed', () => {
  const all = Array.from({ length: 60 }, (_, at) => `${at}`);
  // Blocks of up to 12 ids can outgrow the window of 8 that placesOf looks ahead. Of a block of 7,
  // 7 % 3 = 1 id is lost.
  const few = fc.array(fc.tuple(fc.nat(59), fc.nat(59), fc.nat(12)), { maxLength: 4 });
  const someMoved = few.map((moves) => {
    const ids = [...all];
    // A block of ids is taken out, and comes back elsewhere or not at all.
    for (const [from, to, count] of moves) ids.splice(to, 0, ...ids.splice(from, count).slice(count % 3));
    return ids;
  });
  const list = fc.oneof(someMoved, fc.shuffledSubarray(all));
  fc.assert(
    fc.property(list, list, (ids, others) => {
      assert.deepEqual(
        [...placesOf(ids, others)],
        ids.map((id) => others.indexOf(id)),
      );
    }),
  );
});

test('an id that repeats is matched each time to another place', () => {
  // indexOf would give 0 for the last a as well.
  assert.deepEqual([...placesOf(['a', 'b', 'a'], ['a', 'b', 'a'])], [0, 1, 2]);
});
