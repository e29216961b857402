// A live board as one page knows it: the service's board, this page's lists of changes that are still on their way, and
// how much of the page's own board they tell. Any number of people edit at once, each as if alone; whatever arrives late,
// twice or never, all come to the same board in the end. Nothing here waits or sends: each function answers what is next.

import { assetType } from '../media/media-types.ts';
import { accepted, inLayers } from '../model/accepted.ts';
import { apply, type Change, compare, forOthers, type Shared, shared } from '../model/changes.ts';
import { wordsIn } from '../model/merging.ts';
import { fields, isText, isWithin } from '../model/reading.ts';
import type { Asset, Item, Scene } from '../model/scene.ts';
import { sharedAfter, withRecordsOf } from '../model/shared.ts';
import { newIn, type Stretch } from '../model/text-merging.ts';
import type { Access, BoardMedium } from './routes.ts';

export type Live = {
  readonly revision: number;
  /** The service's board at that revision. */
  readonly board: Shared;
  /** Lists that the service may not have yet, oldest first. */
  readonly pending: readonly Sent[];
  /** This page's board as far as those lists tell of it. */
  readonly told: Shared;
  /** The page's board when it last showed what others had done. */
  readonly seen: Shared;
};

export type Sent = { readonly id: string; readonly changes: readonly Change[] };

/** What the service says of its board: all of it, or what is new since a revision. */
export type News = {
  readonly revision: number;
  /** Lists that it has carried out. */
  readonly ackIds?: readonly string[];
} & ({ readonly scene: Shared | Scene } | { readonly since: number; readonly changes: readonly Change[] });

/** What the core tells the page of the live board that it shows. */
export type LiveEvent =
  | { type: 'snapshot'; value: News & { access: Access; assets: Asset[] } }
  /** `pending` counts what the service doesn't have yet, media included. */
  | { type: 'status'; pending: number; access: Access }
  /** The service can't be reached, or refuses. What is done here is kept. */
  | { type: 'error'; error: string; status?: number }
  | { type: 'media'; assets: Asset[] }
  | { type: 'recovery-error'; error: string };

export function opened(scene: Shared | Scene, revision: number): Live {
  const board = shared(scene);
  return { revision, board, pending: [], told: board, seen: board };
}

/**
 * Adds what was done here since the last list as one more, which is then the last of `pending`; the same answer comes
 * back if there is nothing to tell. An undo takes back nothing that others have changed meanwhile.
 */
export function unsent(live: Live, now: Shared, id: string, isUndo = false): Live {
  const changes = forOthers(live.told, now, isUndo).map((change) => withWritten(live.seen, change));
  return changes.length ? { ...live, told: now, pending: [...live.pending, { id, changes }] } : live;
}

/**
 * The board as others can have it by now: what shows a medium that they can't get yet still shows the one before, or isn't
 * there, and neither is what only exists for it.
 */
export function withMedia(told: Shared, now: Shared, has: (assetId: string) => boolean): Shared {
  const waiting = new Map(
    compare(told.items, now.items).changed.flatMap(([before, item]) => {
      const { id, type, assetId } = item as unknown as Item;
      const isThere = type === 'note' || !assetId || assetId === before?.['assetId'] || has(assetId);
      return isThere ? [] : [[id, before?.['assetId'] as string | undefined] as const];
    }),
  );
  if (!waiting.size) return now;
  const isAway = (id: string | null | undefined): boolean => !!id && waiting.has(id) && !waiting.get(id);
  const items = now.items.flatMap((item) => {
    if (!waiting.has(item.id)) return item;
    const assetId = waiting.get(item.id);
    return assetId ? { ...item, assetId } : [];
  });
  const annotations = now.annotations.filter(({ parent }) => !isAway(parent));
  const layers = now.layers.filter(({ owner }) => !isAway(owner));
  const [before, after] = [filled(now, now), filled(now, { items, annotations })];
  const known = new Set(told.groups.map(({ id }) => id));
  const groups = now.groups.filter(({ id }) => known.has(id) || after.has(id) || !before.has(id));
  // The others put the layers right that miss something, and get them as they are here once that follows.
  return inLayers(sharedAfter({ ...now, items, annotations, layers, groups }));
}

/** The groups in which something lies, at whatever depth. */
function filled(
  { groups }: Shared,
  { items, annotations }: Pick<Shared, 'items' | 'annotations'>,
): ReadonlySet<string> {
  const parents = new Map(groups.map(({ id, parentId }) => [id, parentId]));
  const found = new Set<string>();
  for (const { groupId } of [...items, ...annotations])
    for (let id = groupId; id && !found.has(id); id = parents.get(id)) found.add(id);
  return found;
}

/** Others may begin with the same words at the same place, so whoever goes on writing says which are his. */
function withWritten(seen: Shared, change: Change): Change {
  const { had, set } = change;
  const record = had && set && seen[change.collection].find(({ id }) => id === change.id);
  if (!record) return change;
  const since = (before: unknown, now: unknown): Stretch | undefined =>
    isText(before) && isText(now) && before !== now ? newIn(before, now) : undefined;
  const written = isText(set['text']) && since(fields(record)['text'], had['text']);
  const before = wordsIn(record);
  const parts = [...wordsIn(had)].flatMap(([part, words]) => {
    const stretch = since(before.get(part), words);
    return stretch ? [[part, stretch]] : [];
  });
  return { ...change, ...(written && { written }), ...(parts.length && { writtenIn: Object.fromEntries(parts) }) };
}

/**
 * Takes note of the service's news, also while somebody is busy on the page. Nothing when something is missing between
 * what is known and what is new: then ask again from `live.revision`.
 */
export function heard(live: Live, news: News): Live | undefined {
  const isLate = news.revision < live.revision;
  if (!isLate && 'since' in news && news.since !== live.revision) return undefined;
  const done = new Set(news.ackIds);
  const pending = live.pending.filter(({ id }) => !done.has(id));
  if (isLate) return { ...live, pending };
  const board =
    'since' in news ? sharedAfter(apply(live.board, news.changes)) : withRecordsOf(live.board, shared(news.scene));
  return { ...live, revision: news.revision, board, pending };
}

/** The board that the page should show, made of the service's, the lists on their way and what is still unsent. */
export function merged(live: Live, now: Shared): { readonly live: Live; readonly board: Shared } {
  const mine = forOthers(live.told, now);
  let next = live.board;
  for (const { changes } of live.pending) next = accepted(next, changes, true).board;
  const told = withRecordsOf(now, next);
  // From now on both share their records, and comparing them costs next to nothing.
  const board = live.pending.length ? live.board : told;
  return { live: { ...live, board, told, seen: told }, board: accepted(told, mine).board };
}

/** Is this a file that a board can have, whoever tells of it? */
export const isMedium = ({ id, extension, size }: { [Field in keyof BoardMedium]?: unknown }): boolean =>
  isText(id, 100) &&
  /^[\w-]+$/.test(id) &&
  isText(extension) &&
  extension === extension.toLowerCase() &&
  !!assetType(extension) &&
  Number.isSafeInteger(size) &&
  isWithin(size, 1, Infinity);
