/*
 * Tests snapshots, differences and undo lists on random boards with random edits. `makeEdits`
 * changes the scene in place, so a snapshot is taken with `shared` before and after each round,
 * and the earlier one is passed along so that unchanged records keep their identity. Some tests
 * compare the functions with the slow plain versions at the end, others check laws such as undo
 * leading back to the earlier board. The plain versions build on each other: the reversal starts
 * from the plain difference and tries it out with the plain apply.
 */
import assert from 'node:assert/strict';
import fc from 'fast-check';
import { test } from 'vitest';
import { makeEdits, randomEdits, randomScene } from '../../tests/random-scene.ts';
import { apply, type Change, diff, restore, reversal, type Shared, shared } from './changes.ts';
import { collections, type Scene } from './scene.ts';

/**
 * Going through text also drops fields that are undefined, which a strict deepEqual would tell
 * apart from missing ones.
 */
const copy = <T>(value: T): T => JSON.parse(JSON.stringify(value));
/**
 * Comparing texts is stricter than deepEqual, as the order of fields counts too.
 */
const json = JSON.stringify;

test('the shared part of a board is what all members see, and records that stay the same stay the same object', () => {
  fc.assert(
    fc.property(randomScene, randomEdits, (scene, edits) => {
      const first = shared(scene);
      assert.equal(json(first), json(plainShared(scene)));
      const untouched = copy(first);
      // Every object in the copied scene is new, yet the very same snapshot has to come back.
      assert.equal(shared(copy(scene), first), first);
      makeEdits(scene, edits, 'mine');
      const second = shared(scene, first);
      assert.deepEqual(copy(second), plainShared(scene));
      assert.deepEqual(first, untouched);
      for (const collection of collections)
        for (const record of first[collection]) {
          const now = second[collection].find(({ id }) => id === record.id);
          // `compareLists` skips records by identity, so a new object with equal content would
          // only cost a comparison of its fields.
          if (now && now !== record) assert.notDeepEqual(now, record);
        }
    }),
  );
});

/** What several people write in one text has laws of its own. */
const unwritten = randomEdits.map((list) => list.filter(({ edit }) => edit !== 'write'));

test('differences, their undo lists and their effect are what plain texts say they are', () => {
  fc.assert(
    fc.property(randomScene, unwritten, unwritten, (given, mine, theirs) => {
      const scene = copy(given);
      const before = shared(scene);
      makeEdits(scene, mine, 'mine');
      const after = shared(scene, before);
      assert.equal(json(diff(before, after)), json(plainDiff(before, after)));
      const undo = reversal(before, after);
      assert.equal(json(undo), json(plainReversal(before, after)));
      makeEdits(scene, theirs, 'theirs');
      const now = shared(scene, after);
      // Both lists meet a board they were not made for. The undo list finds its guards partly
      // broken by the other edits, and the difference is applied to a board that already has it.
      for (const list of [undo, diff(before, after)]) {
        // `apply` may change neither the board nor the list it is given.
        const held = json([now, list]);
        assert.equal(json(apply(now, list)), json(plainApply(now, list)));
        assert.equal(json([now, list]), held);
      }
    }),
    { numRuns: 1000 },
  );
});

test('the difference of two boards turns one into the other, but for where new records stand', () => {
  // Created records are put at the end, wherever they stand in the later board, so the contents
  // are compared by id.
  const sorted = (board: Shared) =>
    collections.map((collection) => board[collection].toSorted((a, b) => (a.id < b.id ? -1 : 1)));
  fc.assert(
    fc.property(randomScene, randomEdits, (scene, edits) => {
      const before = shared(scene);
      makeEdits(scene, edits, 'mine');
      const after = shared(scene, before);
      const applied = apply(before, diff(before, after));
      assert.deepEqual(sorted(applied), sorted(after));
      const old = new Set(collections.flatMap((collection) => before[collection].map(({ id }) => id)));
      for (const collection of collections) {
        // Records that were there before must still follow each other as in the later board. From
        // a, b to a, n, b the result is a, b, n: n stands elsewhere, but a and b keep their order.
        const order = (board: Shared) => board[collection].flatMap(({ id }) => (old.has(id) ? id : []));
        assert.deepEqual(order(applied), order(after));
      }
    }),
  );
});

test('undo restores the board, and redo repeats the edit, step by step', () => {
  fc.assert(
    fc.property(randomScene, fc.array(randomEdits, { maxLength: 4 }), (scene, steps) => {
      const boards = [shared(scene)];
      // `past[n]` leads from `boards[n + 1]` back to `boards[n]`.
      const past: Change[][] = [];
      for (const [nth, edits] of steps.entries()) {
        makeEdits(scene, edits, `s${nth}-`);
        boards.push(shared(scene, boards.at(-1)));
        past.push(reversal(boards.at(-2)!, boards.at(-1)!));
      }
      let now = boards.at(-1)!;
      // The second round uses undo lists made while redoing, not those of the first edits.
      for (let round = 0; round < 2; round++) {
        const future: Change[][] = [];
        for (let nth = steps.length; nth--; ) {
          const before = restore(now, past[nth]!);
          assert.deepEqual(before, boards[nth]);
          // Reversing the undo step gives its redo. Steps are undone from the last to the first,
          // so `unshift` leaves `future[nth]` belonging to step nth.
          future.unshift(reversal(now, before));
          now = before;
        }
        for (let nth = 0; nth < steps.length; nth++) {
          const after = restore(now, future[nth]!);
          assert.deepEqual(after, boards[nth + 1]);
          past[nth] = reversal(now, after);
          now = after;
        }
      }
    }),
  );
});

test('an undo leaves what others have changed since', () => {
  fc.assert(
    fc.property(randomScene, unwritten, unwritten, (scene, mine, theirs) => {
      const before = shared(scene);
      makeEdits(scene, mine, 'mine');
      const after = shared(scene, before);
      makeEdits(scene, theirs, 'theirs');
      const now = shared(scene, after);
      const undone = restore(now, reversal(before, after));
      for (const collection of collections) {
        const at = (board: Shared, id: string): Record<string, unknown> | undefined =>
          board[collection].find((record) => record.id === id);
        // What others have removed since must not come back with the undo.
        for (const { id } of after[collection]) if (!at(now, id)) assert.equal(at(undone, id), undefined);
        for (const record of now[collection] as readonly Record<string, unknown>[]) {
          const left = at(after, record.id as string);
          // The same object means that nobody touched the record after my edit. This relies on
          // `shared` keeping unchanged records.
          if (record === left) continue;
          const found = at(undone, record.id as string);
          assert.ok(found, 'a record that others made or changed has gone');
          // Fields of both versions are looked at, so that one the others deleted counts as
          // changed and has to stay deleted.
          for (const field of new Set([...Object.keys(record), ...Object.keys(left ?? {})]))
            if (json(record[field]) !== json(left?.[field])) assert.deepEqual(found[field], record[field]);
        }
      }
    }),
  );
});

// The same functions in the plainest words, made of whole texts and searches.

function plainShared(scene: Scene): Shared {
  // A thumbnail that is kept moves to the end of its item, which the comparison of texts notices.
  const items = scene.items.map(({ playback, page, thumbnail, ...item }) =>
    thumbnail?.startsWith('data:') ? item : { ...item, thumbnail },
  );
  return copy({ version: 1, items, groups: scene.groups, annotations: scene.annotations, layers: scene.layers });
}

function plainDiff(before: Shared, after: Shared): Change[] {
  return collections.flatMap((collection) => {
    const changes: Change[] = [];
    const [were, are] = [before[collection], after[collection]] as unknown as [Fields[], Fields[]];
    // Removals come first, in the earlier order, then new and changed records in the later one.
    for (const { id } of were)
      if (!are.some((record) => record.id === id)) changes.push({ collection, id, remove: true });
    for (const record of are) {
      const { id } = record;
      const old = were.find((other) => other.id === id);
      if (!old) changes.push({ collection, id, create: record });
      else {
        const set = Object.entries(record).filter(
          ([field, value]) => !Object.hasOwn(old, field) || json(value) !== json(old[field]),
        );
        const unset = Object.keys(old).filter((field) => !Object.hasOwn(record, field));
        if (set.length || unset.length) changes.push({ collection, id, set: Object.fromEntries(set), unset });
      }
    }
    // The ids found in both lists, in the order of the first. A record that is merely new or gone
    // therefore makes no change of order.
    const common = (records: Fields[], others: Fields[]) =>
      records.flatMap(({ id }) => (others.some((other) => other.id === id) ? id : []));
    if (json(common(were, are)) !== json(common(are, were)))
      changes.push({ collection, id: 'order', order: are.map(({ id }) => id) });
    return changes;
  });
}

type Fields = Record<string, unknown> & { id: string };

function plainReversal(before: Shared, after: Shared): Change[] {
  const ids = (board: Shared, collection: keyof Omit<Shared, 'version'>) => board[collection].map(({ id }) => id);
  // The difference is taken backwards, and its guards describe `after`, the board that the undo
  // starts from.
  const changes = plainDiff(after, before).map((change): Change => {
    const now = after[change.collection].find(({ id }) => id === change.id) as unknown as Fields;
    if (change.order) return { ...change, expectedOrder: ids(after, change.collection) };
    if (change.remove) return { ...change, expectedObject: now };
    // A new record needs no guard, since applying it does nothing where its id exists.
    if (change.create) return change;
    const expected = [...Object.keys(change.set!), ...change.unset!].map((field) => [
      field,
      Object.hasOwn(now, field) ? { value: now[field] } : { absent: true },
    ]);
    return { ...change, expected: Object.fromEntries(expected) };
  });
  // Records that come back land at the end. If a was removed from a, b, the undo gives b, a, so an
  // order of a, b is added, expecting b alone.
  const undone = plainApply(after, removalsLast(changes));
  for (const collection of collections) {
    const [order, expectedOrder] = [ids(before, collection), ids(after, collection)];
    if (json(order) !== json(ids(undone, collection))) changes.push({ collection, id: 'order', order, expectedOrder });
  }
  return removalsLast(changes);
}

/**
 * A guarded removal is held back while other records link to its record, so the changes that clear
 * those links have to run first.
 */
const removalsLast = (changes: Change[]): Change[] => [
  ...changes.filter(({ remove }) => !remove),
  ...changes.filter(({ remove }) => remove),
];

/**
 * The fields by which records of each collection point to the record they lie in or on.
 */
const links = { items: ['groupId', 'layerId'], groups: ['parentId'], annotations: ['parent'], layers: ['parentId'] };

function plainApply(board: Shared, changes: readonly Change[]): Shared {
  const result = copy(board) as unknown as Record<string, Fields[]>;
  for (const { collection, id, ...change } of changes) {
    const records = result[collection]!;
    const at = records.findIndex((record) => record.id === id);
    const record = records[at];
    // The order is checked against the board as given, not the result so far, or records created
    // earlier in the same list would break the guard.
    if (change.expectedOrder && json(change.expectedOrder) !== json(board[collection].map((other) => other.id)))
      continue;
    // A record that has gone gives no text at all, so it fails this guard as well.
    if (change.expectedObject && json(change.expectedObject) !== json(record)) continue;
    if (change.order) {
      // Ids that the list does not name go to the end and keep their order among themselves. Equal
      // ranks need their own case, because Infinity minus Infinity is NaN.
      const rank = (other: Fields) =>
        change.order!.includes(other.id) ? change.order!.lastIndexOf(other.id) : Infinity;
      records.sort((a, b) => (rank(a) === rank(b) ? 0 : rank(a) - rank(b)));
    } else if (change.remove) {
      // A record that links here does not count if this list removes it too, provided its own
      // guard still holds.
      const stays = collections.some((list) =>
        result[list]!.some(
          (other) =>
            links[list].some((field) => other[field] === id) &&
            !changes.some(
              (next) =>
                next.collection === list &&
                next.id === other.id &&
                next.remove &&
                (!next.expectedObject || json(next.expectedObject) === json(other)),
            ),
        ),
      );
      // Links only hold back a removal with a guard; one without takes the record away regardless.
      if (record && !(change.expectedObject && stays)) records.splice(at, 1);
    } else if (change.create) {
      if (!record) records.push(copy(change.create) as Fields);
    } else if (record) {
      for (const field of [...Object.keys(change.set!), ...change.unset!]) {
        // Each field is judged alone: one that somebody changed is skipped, while the others of
        // the same change still go through.
        const guard = Object.hasOwn(change.expected ?? {}, field) && change.expected![field];
        if (guard && ('absent' in guard ? Object.hasOwn(record, field) : json(record[field]) !== json(guard.value)))
          continue;
        if (Object.hasOwn(change.set!, field)) record[field] = copy(change.set![field]);
        else delete record[field];
      }
    }
  }
  return result as unknown as Shared;
}
