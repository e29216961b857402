// The difference between two moments of a board, as a list of changes that others can carry out, and the
// guarded list that undoes an edit.

import { type Applied, apply, type Change, knownOf, mediaIn, mostChanges } from './apply.ts';
import { idsOf, placesOf } from './ids.ts';
import { hasNewWords, mergedFields } from './merging.ts';
import { moves } from './moves.ts';
import { type Collection, collections, type Scene } from './scene.ts';
import { listsBy } from './scene-index.ts';
import { isShared, own, type Shared, same, sameFields, shared } from './shared.ts';

export { type Applied, apply, type Change, mediaIn, mostChanges, type Shared, shared };

type Fields = Readonly<Record<string, unknown>>;

/** What turns the board as it was into the board as it is. */
export const diff = (before: Shared, after: Shared): Change[] => differences(before, after).map(({ change }) => change);

/** What happened to the records of a collection. */
export type Changed<R> = {
  readonly added: readonly R[];
  readonly updated: readonly { readonly was: R; readonly is: R }[];
  readonly removed: readonly R[];
  /** Those that stayed follow each other in another order. */
  readonly isMoved: boolean;
};
export type Changes = { readonly [C in Collection]: Changed<Shared[C][number]> };

/** What happened from one moment to another. */
export const changes = (before: Shared, after: Shared): Changes =>
  Object.fromEntries(
    collections.map((collection) => {
      const { removed, changed, isMoved } = compare(before[collection], after[collection]);
      const added = changed.flatMap(([was, is]) => (was ? [] : is));
      const updated = changed.flatMap(([was, is]) => (was ? { was, is } : []));
      return [collection, { added, updated, removed, isMoved }];
    }),
  ) as unknown as Changes;

/** The ids of all records that came, changed or went. */
export const idsIn = ({ added, updated, removed }: Changed<{ readonly id: string }>): ReadonlySet<string> =>
  new Set([...added, ...updated.map(({ is }) => is), ...removed].map(({ id }) => id));

/** Did anything happen to groups or layers? Those decide on how all that lies in them shows. */
export const changesAround = ({ groups, layers }: Changes): boolean =>
  idsIn(layers).size > 0 ||
  groups.added.length + groups.removed.length > 0 ||
  // Whether it may be empty shows nowhere, and changes with many a drag out of a group.
  groups.updated.some(({ was, is }) => !sameFields({ ...was, keepEmpty: true }, { ...is, keepEmpty: true }));

/** What undoes the step from one moment to another, as far as nobody has changed the same since. */
export function reversal(before: Shared | Scene, after: Shared | Scene): Change[] {
  const was = shared(before, isShared(after) ? after : undefined);
  const is = shared(after, was);
  const guarded = differences(is, was).map(({ change, from }) => guard(change, from, is));
  for (const collection of collections) {
    // Records that come back would stand on top.
    if (!compare(is[collection], was[collection]).isInserted) continue;
    if (guarded.some((change) => change.collection === collection && change.order)) continue;
    const [order, expectedOrder] = [idsOf(was[collection]), idsOf(is[collection])];
    guarded.push({ collection, id: 'order', order, expectedOrder });
  }
  return removalsLast(guarded);
}

/** A new group can only go once the groups it was made around have left it. */
const removalsLast = (changes: readonly Change[]): Change[] => [
  ...changes.filter((change) => !change.remove),
  ...changes.filter((change) => change.remove),
];

function guard(change: Change, now: Fields | undefined, board: Shared): Change {
  if (change.order) return { ...change, expectedOrder: idsOf(board[change.collection]) };
  if (change.remove) return { ...change, expectedObject: now! };
  if (change.create) return change;
  const had = listsIn(now!, change);
  const fields = [...Object.keys(change.set!), ...change.unset!];
  const expected = fields.map((field) => [
    field,
    Object.hasOwn(now!, field) ? { value: now![field] } : { absent: true },
  ]);
  return { ...change, expected: Object.fromEntries(expected), ...(had && { had }) };
}

/** What turns one moment exactly into another, the places of new records too. It says no more than it must. */
export const exactly = (before: Shared, after: Shared): Change[] => [
  ...differences(before, after).flatMap(({ change }) => (change.order ? [] : change)),
  ...places(before, after),
];

/**
 * The same for a board that others may have changed meanwhile. What an undo takes back is taken back only where
 * nobody has touched it since.
 */
export function forOthers(before: Shared, after: Shared, isUndo = false): Change[] {
  let drawn: ReadonlyMap<unknown, readonly Fields[]> | undefined;
  const drawings = (id: string): readonly string[] =>
    idsOf((drawn ??= listsBy(before.annotations, ({ parent }) => parent || undefined)).get(id) ?? []);
  const changes = differences(before, after).flatMap(({ change, from }) => {
    if (change.order) return [];
    if (isUndo) return guard(change, from, before);
    if (!from) return change;
    if (change.remove) return withKnown(change, from, drawings);
    const had = listsIn(from, change);
    const rest = hasNewWords(from, { ...from, ...change.set }) && untouched(from, change);
    return { ...change, ...(had && { had }), ...(rest && { rest }) };
  });
  const under = isUndo ? [] : drawnOn(changes, before, after);
  return removalsLast([...under, ...changes, ...places(before, after)]);
}

function withKnown(change: Change, from: Fields, drawings: (id: string) => readonly string[]): Change {
  const { collection, id } = change;
  if (collection === 'items') return { ...change, had: knownOf(from, drawings(id)) };
  return collection === 'annotations' && from['text'] ? { ...change, had: { text: from['text'] } } : change;
}

/** What new drawings are on comes back with them, should somebody have removed it meanwhile. */
function drawnOn(changes: readonly Change[], before: Shared, after: Shared): Change[] {
  const drawings = new Set(
    changes.flatMap(({ collection, id, create, rest }) => (collection === 'annotations' && (create || rest) ? id : [])),
  );
  if (!drawings.size) return [];
  const ids = new Set(after.annotations.flatMap(({ id, parent }) => (parent && drawings.has(id) ? parent : [])));
  if (!ids.size) return [];
  const known = new Set(before.items.flatMap(({ id }) => (ids.has(id) ? id : [])));
  return after.items.flatMap(({ id, ...rest }) =>
    known.has(id) ? { collection: 'items' as const, id, set: {}, unset: [], rest } : [],
  );
}

const untouched = (from: Fields, { set, unset }: Change): Fields =>
  Object.fromEntries(Object.entries(from).filter(([field]) => !Object.hasOwn(set!, field) && !unset!.includes(field)));

/** The lists that an edit changes in a record, as they were. */
function listsIn(from: Fields, { set = {}, unset = [] }: Change): Fields | undefined {
  const had = mergedFields.flatMap((field) => {
    const isChanged = (field: string): boolean => Object.hasOwn(set, field) || unset.includes(field);
    // Styles say where their words stood.
    if (!isChanged(field) && !(field === 'text' && isChanged('textRuns'))) return [];
    // The first comment makes its list.
    const was = own(from, field) ?? (Array.isArray(set[field]) ? [] : undefined);
    return was === undefined ? [] : [[field, was]];
  });
  return had.length ? Object.fromEntries(had) : undefined;
}

/** Who stands elsewhere once the others have come and gone: new records come to stand on top. */
function places(before: Shared, after: Shared): Change[] {
  return collections.flatMap((collection) => {
    const { changed, isMoved, isInserted } = compare(before[collection], after[collection]);
    if (!isMoved && !isInserted) return [];
    const is = idsOf(after[collection]);
    const stays = new Set(is);
    const added = changed.flatMap(([from, { id }]) => (from ? [] : id));
    const was = [...idsOf(before[collection]).filter((id) => stays.has(id)), ...added];
    return { collection, id: 'order', order: [], moves: moves(was, is) };
  });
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
  return collections.flatMap((collection) => {
    const { removed, changed, isMoved } = compare(before[collection], after[collection]);
    return [
      ...removed.map((from) => ({ change: { collection, id: from.id, remove: true as const }, from })),
      ...changed.flatMap(([from, record]) => difference(collection, from, record)),
      ...(isMoved ? [{ change: { collection, id: 'order', order: idsOf(after[collection]) } }] : []),
    ];
  });
}

export type Identified = Fields & { readonly id: string };
type Compared = {
  readonly removed: readonly Identified[];
  /** In the order of the later list. */
  readonly changed: readonly Pair[];
  /** Do those that are in both follow each other differently? */
  readonly isMoved: boolean;
  /** Do new ones stand below old ones? */
  readonly isInserted: boolean;
  /** By its place in the later list, where each record stood before; -1 for new ones. */
  placeBefore(place: number): number;
};

const nothing: Compared = {
  removed: [],
  changed: [],
  isMoved: false,
  isInserted: false,
  placeBefore: (place) => place,
};
/**
 * By the later list, what was last found. Several rules look at the same step, and lists never change. If it held on to
 * the list before, each would keep all the earlier ones.
 */
const known = new WeakMap<object, { readonly before: WeakRef<object>; readonly compared: Compared }>();

/** Which records of a collection have gone, come or changed. */
export function compare(before: readonly Identified[], after: readonly Identified[]): Compared {
  if (before === after) return nothing;
  const last = known.get(after);
  if (last?.before.deref() === before) return last.compared;
  const compared = compareLists(before, after);
  if (Object.isFrozen(before) && Object.isFrozen(after)) known.set(after, { before: new WeakRef(before), compared });
  return compared;
}

type Pair = readonly [from: Identified | undefined, record: Identified];

function compareLists(allBefore: readonly Identified[], allAfter: readonly Identified[]): Compared {
  // Most records stand where they stood, counted from one end or the other.
  const shorter = Math.min(allBefore.length, allAfter.length);
  const changed: Pair[] = [];
  let start = 0;
  for (; start < shorter; start++) {
    if (allBefore[start] === allAfter[start]) continue;
    if (allBefore[start]!.id !== allAfter[start]!.id) break;
    changed.push([allBefore[start], allAfter[start]!]);
  }
  const last: Pair[] = [];
  let [endBefore, endAfter] = [allBefore.length, allAfter.length];
  for (; endBefore > start && endAfter > start; endBefore--, endAfter--) {
    if (allBefore[endBefore - 1] === allAfter[endAfter - 1]) continue;
    if (allBefore[endBefore - 1]!.id !== allAfter[endAfter - 1]!.id) break;
    last.push([allBefore[endBefore - 1], allAfter[endAfter - 1]!]);
  }
  const before = allBefore.slice(start, endBefore);
  const after = allAfter.slice(start, endAfter);
  const places = placesOf(idsOf(after), idsOf(before));
  const kept = places.filter((place) => place >= 0);
  for (let at = 0; at < after.length; at++) {
    const from = before[places[at]!];
    if (from !== after[at]) changed.push([from, after[at]!]);
  }
  const firstNew = places.indexOf(-1);
  const shift = endBefore - endAfter;
  return {
    placeBefore(place) {
      if (place < start) return place;
      if (place >= endAfter) return place + shift;
      const found = places[place - start]!;
      return found < 0 ? -1 : start + found;
    },
    removed: kept.length < before.length ? missing(before, kept) : [],
    changed: changed.concat(last.reverse()),
    isMoved: kept.some((place, at) => at && place < kept[at - 1]!),
    isInserted:
      firstNew >= 0 && (endAfter < allAfter.length || places.some((place, at) => at > firstNew && place >= 0)),
  };
}

function missing(records: readonly Identified[], kept: Int32Array): readonly Identified[] {
  const stays = new Set(kept);
  return records.filter((_, place) => !stays.has(place));
}

/** What makes one record of another, or makes a new one. */
export const edits = (collection: Collection, from: Fields | undefined, record: Identified): Change[] =>
  difference(collection, from, record).map(({ change }) => change);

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
