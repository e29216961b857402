// Changes that somebody made while the board moved on elsewhere. Their group may be gone by now, their picture deleted,
// the board full. Nothing is refused for that: what no longer fits is mended or left out, and all else counts.
// The online service, the host of a board and every page call the same function, so all come to the same board.

import {
  apply,
  type Change,
  compare,
  edits,
  exactly,
  fitted,
  type Identified,
  mostChanges,
  type Shared,
  shared,
} from './changes.ts';
import { idsOf } from './ids.ts';
import { isInOrder, normalizeLayers } from './layers.ts';
import { demand, fields, isList, isObject } from './reading.ts';
import { isSound } from './record-validation.ts';
import { type Collection, limits } from './scene.ts';
import { seenByOthers, sharedAfter } from './shared.ts';
import { parentOf, Tree } from './tree.ts';

export type Accepted = {
  readonly board: Shared;
  /** As they took effect: carried out in order, they need no rule any more. */
  readonly changes: readonly Change[];
};

/**
 * Fails only if the list is no list of changes. A valid board stays valid. `isAgain`: the board may hold the list already,
 * since its answer can have been lost.
 */
export function accepted(board: Shared, changes: readonly Change[], isAgain = false): Accepted {
  const next = mended(board, carriedOut(board, fitted(board, withoutOwn(changes)), isAgain));
  let effect: readonly Change[] | undefined;
  return {
    board: next,
    // Few ask for them, and they take as long as all the rest.
    get changes() {
      return (effect ??= exactly(board, next));
    },
  };
}

const carriedOut = (board: Shared, changes: readonly Change[], isAgain?: boolean): Shared =>
  changes.length ? sharedAfter(apply(board, changes, isAgain)) : board;

/** Lists that took effect before, as JSON. */
export function carriedOutAgain(board: Shared, lists: readonly string[]): Shared {
  const changes = lists.flatMap((text) => JSON.parse(text) as Change[]);
  let next = board;
  for (let at = 0; at < changes.length; at += mostChanges) next = carriedOut(next, changes.slice(at, at + mostChanges));
  return next;
}

/**
 * In one list. An application sends what has become of an order or of a list of comments, never each step of the way; and
 * each takes as long as there are records or comments.
 */
const mostRepeats = 20;

function demandBrief(changes: readonly Change[]): void {
  const times = new Map<string, number>();
  for (const change of changes) {
    const { collection, id, order, had } = fields(change);
    if (!order && !had) continue;
    const what = order ? `${collection}` : `${collection} ${id}`;
    const count = (times.get(what) ?? 0) + 1;
    demand(count <= mostRepeats, 'Invalid board changes.');
    times.set(what, count);
  }
}

/** Without what stays on the sender's computer. */
function withoutOwn(changes: readonly Change[]): readonly Change[] {
  demand(isList(changes), 'Invalid board changes.');
  demandBrief(changes);
  return changes.map((change) => {
    const { collection, create, set, rest } = fields(change) as Partial<Change>;
    return {
      ...change,
      ...(isObject(create) && { create: seenByOthers(collection!, create) }),
      ...(isObject(set) && { set: seenByOthers(collection!, set) }),
      ...(isObject(rest) && { rest: seenByOthers(collection!, rest) }),
    };
  });
}

function mended(before: Shared, after: Shared): Shared {
  if (after === before) return before;
  let board = after;
  for (const rule of [leaveOut, untangle, release]) board = carriedOut(board, rule(before, board));
  board = inLayers(board);
  return board.layers.length > limits.layers ? before : board;
}

/** Takes back what no board may hold, and new records for which there is no room. */
function leaveOut(before: Shared, after: Shared): Change[] {
  const lost = new Set<unknown>();
  return (['layers', 'groups', 'items', 'annotations'] as const).flatMap((collection) => {
    let surplus = after[collection].length - limits[collection];
    // The last ones go first.
    return compare(before[collection], after[collection])
      .changed.toReversed()
      .flatMap(([from, record]) => {
        const isSurplus = !from && surplus > 0;
        // An item whose layer has found no room would only get another one.
        if (!isSurplus && isSound(collection, record) && !lost.has(record['layerId'])) return [];
        if (!from) surplus--;
        if (collection === 'layers') lost.add(record.id);
        return from ? edits(collection, record, from as Identified) : remove(collection, record);
      });
  });
}

const remove = (collection: Collection, { id }: Identified): Change => ({ collection, id, remove: true });

/** Two who nest groups at once can put each into the other, or more of them into each other than there may be. */
function untangle(before: Shared, after: Shared): Change[] {
  return (['groups', 'layers'] as const).flatMap((collection) => {
    const { removed, changed } = compare(before[collection], after[collection]);
    const nested = changed.filter(([from, record]) => parentOf(from) !== parentOf(record));
    if (!nested.length && !removed.length) return [];
    const tree = new Tree(after[collection]);
    if (!tree.isSound()) {
      for (const [, { id }] of nested) tree.put(id, null);
      for (const [from, { id, ...record }] of nested) tree.put(id, parentOf(record)) || tree.put(id, parentOf(from));
    }
    return after[collection].flatMap((record) => {
      const parentId = tree.parentOf(record.id);
      return parentId === parentOf(record) ? [] : { collection, id: record.id, set: { parentId } };
    });
  });
}

/** Nothing lies in a group that has gone, and no drawing outlives the picture that it is on. */
function release(before: Shared, after: Shared): Change[] {
  const [items, groups] = [idSet(after.items), idSet(after.groups)];
  const hasLost = [compare(before.items, after.items), compare(before.groups, after.groups)].some(
    ({ removed }) => removed.length,
  );
  return (['items', 'annotations'] as const).flatMap((collection) => {
    const all: readonly Identified[] = after[collection];
    const records = hasLost ? all : compare(before[collection], all).changed.map(([, record]) => record);
    return records.flatMap((record) => {
      const { id, parent, groupId } = record;
      if (collection === 'annotations' && parent && !items().has(parent)) return remove(collection, record);
      return groupId && !groups().has(groupId) ? { collection, id, set: { groupId: null } } : [];
    });
  });
}

const idSet = (records: readonly Identified[]): (() => ReadonlySet<unknown>) => {
  let ids: ReadonlySet<unknown> | undefined;
  return () => (ids ??= new Set(idsOf(records)));
};

/** In the order of its layers, as every board is kept. */
export function inLayers(board: Shared): Shared {
  if (isInOrder(board)) return board;
  const copies = <R extends object>(records: readonly R[]): R[] => records.map((record) => ({ ...record }));
  const copy = { ...board, items: copies(board.items), layers: copies(board.layers) };
  return shared(normalizeLayers(copy), board);
}
