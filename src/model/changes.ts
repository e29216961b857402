// The difference between two moments of a board, as a list of changes that others can carry out, and the
// guarded list that undoes an edit.

import { type Applied, apply, type Change } from './apply.ts';
import { idsOf, placesOf } from './ids.ts';
import { type Collection, collections, type Scene } from './scene.ts';
import { isShared, own, type Shared, same, sameFields, shared } from './shared.ts';

export { type Applied, apply, type Change, type Shared, shared };

type Fields = Readonly<Record<string, unknown>>;

/** What turns the board as it was into the board as it is. */
export const diff = (before: Shared, after: Shared): Change[] => differences(before, after).map(({ change }) => change);

/** The ids of a collection's records that these changes make, remove or edit. */
export const idsIn = (changes: readonly Change[], collection: Collection): ReadonlySet<string> =>
  new Set(changes.flatMap((change) => (change.collection === collection && !change.order ? change.id : [])));

/** Do they concern groups or layers? Those decide on how all that lies in them shows. */
export const changesAround = (changes: readonly Change[]): boolean =>
  changes.some(({ collection, order }) => !order && (collection === 'groups' || collection === 'layers'));

/** What undoes the step from one moment to another, as far as nobody has changed the same since. */
export function reversal(before: Shared | Scene, after: Shared | Scene): Change[] {
  const was = shared(before, isShared(after) ? after : undefined);
  const is = shared(after, was);
  const guarded = differences(is, was).map(({ change, from }) => guard(change, from, is));
  for (const collection of collections) {
    if (guarded.some((change) => change.collection === collection && change.order)) continue;
    const [order, expectedOrder] = [idsOf(was[collection]), idsOf(is[collection])];
    if (!same(order, expectedOrder)) guarded.push({ collection, id: 'order', order, expectedOrder });
  }
  // Removals go last. A new group can only go once the groups it was made around have left it.
  return [...guarded.filter((change) => !change.remove), ...guarded.filter((change) => change.remove)];
}

function guard(change: Change, now: Fields | undefined, board: Shared): Change {
  if (change.order) return { ...change, expectedOrder: idsOf(board[change.collection]) };
  if (change.remove) return { ...change, expectedObject: now! };
  if (change.create) return change;
  const fields = [...Object.keys(change.set!), ...change.unset!];
  const expected = fields.map((field) => [
    field,
    Object.hasOwn(now!, field) ? { value: now![field] } : { absent: true },
  ]);
  return { ...change, expected: Object.fromEntries(expected) };
}

/** The board after an undo or redo. What others have changed since stays as it is. */
export const restore = (current: Shared, changes: readonly Change[]): Shared =>
  apply(current, fitted(current, changes));

/**
 * The same list for the board as it stands. A field that an undo brings back goes to the end of its record,
 * which a guard written earlier would take for somebody's edit.
 */
export function fitted(current: Shared, changes: readonly Change[]): readonly Change[] {
  const guarded = changes.filter((change) => change.expectedObject);
  if (!guarded.length) return changes;
  const records = new Map<Collection, ReadonlyMap<string, Fields>>();
  for (const collection of collections) {
    const ids = new Set(guarded.flatMap((change) => (change.collection === collection ? change.id : [])));
    if (ids.size) records.set(collection, byId(current[collection].filter((record) => ids.has(record.id))));
  }
  return changes.map((change) => {
    const now = records.get(change.collection)?.get(change.id);
    return now && change.expectedObject && sameFields(now, change.expectedObject)
      ? { ...change, expectedObject: now }
      : change;
  });
}

type Difference = { readonly change: Change; readonly from?: Fields };

function differences(before: Shared, after: Shared): Difference[] {
  return collections.flatMap((collection) =>
    before[collection] === after[collection] ? [] : listDifferences(collection, before[collection], after[collection]),
  );
}

type Identified = Fields & { readonly id: string };

function listDifferences(
  collection: Collection,
  allBefore: readonly Identified[],
  allAfter: readonly Identified[],
): Difference[] {
  const [before, after] = withoutEnds(allBefore, allAfter);
  const places = placesOf(idsOf(after), idsOf(before));
  const kept = places.filter((place) => place >= 0);
  const removed = kept.length < before.length ? missing(before, kept) : [];
  const moved = kept.some((place, at) => at && place < kept[at - 1]!);
  return [
    ...removed.map((from) => ({ change: { collection, id: from.id, remove: true as const }, from })),
    ...after.flatMap((record, at) => {
      const from = before[places[at]!];
      return from === record ? [] : difference(collection, from, record);
    }),
    ...(moved ? [{ change: { collection, id: 'order', order: idsOf(allAfter) } }] : []),
  ];
}

function missing(records: readonly Identified[], kept: Int32Array): readonly Identified[] {
  const stays = new Set(kept);
  return records.filter((_, place) => !stays.has(place));
}

/** Both lists without the records that are the same at their beginnings and at their ends. */
function withoutEnds<R>(before: readonly R[], after: readonly R[]): readonly [readonly R[], readonly R[]] {
  const shorter = Math.min(before.length, after.length);
  let start = 0;
  while (start < shorter && before[start] === after[start]) start++;
  let end = 0;
  while (end < shorter - start && before[before.length - 1 - end] === after[after.length - 1 - end]) end++;
  return [before.slice(start, before.length - end), after.slice(start, after.length - end)];
}

function difference(collection: Collection, from: Fields | undefined, record: Identified): Difference[] {
  const { id } = record;
  if (!from) return [{ change: { collection, id, create: record } }];
  const set = Object.entries(record).filter(([field, value]) => !same(own(from, field), value));
  const unset = Object.keys(from).filter((field) => own(record, field) === undefined);
  if (!set.length && !unset.length) return [];
  return [{ change: { collection, id, set: Object.fromEntries(set), unset }, from }];
}

const byId = (records: readonly Identified[]): ReadonlyMap<string, Identified> =>
  new Map(records.map((record) => [record.id, record]));
