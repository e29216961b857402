// The one way every edit goes: `beginEdit`, change the scene in place, `commit`. No `await` in between.
// What follows an edit (elements, sync, autosave, undo) is told from here, with the one list of what changed.

import { type Change, reversal, type Shared, shared } from '../../../model/changes.ts';
import { idsOf, placesOf, renewRepeatedIds, shareIds } from '../../../model/ids.ts';
import { isInOrder, normalizeLayers } from '../../../model/layers.ts';
import { type Collection, collections, type Item, type Scene } from '../../../model/scene.ts';
import { announcement, openList } from '../../../page/announcement.ts';
import { uid } from '../../../page/ids.ts';
import { requireEdit } from './access.ts';
import { boardLeaves, boardLoaded, scene } from './scene.ts';
import { addStep, amendSteps, dropFuture, setSteps } from './steps.ts';

export type BoardChange = {
  readonly before: Shared;
  readonly after: Shared;
  readonly by: 'edit' | 'undo' | 'others';
  /** What would undo it. It names every record that has changed. */
  readonly back: readonly Change[];
};

/** Raised by every change and every load: whoever saves compares it before and after. */
export let revision = 0;
export let dirty = false;

/** Records came, went or changed. Views write what differs between the two moments. */
export const boardChanged = announcement<BoardChange>();
/** There is something to save. */
export const boardMarked = announcement();
/** The view has changed in a way that the next save should keep, though there is nothing to save for it alone. */
export const saveSoon = announcement();
/** All there is has been saved. */
export const boardClean = announcement();
/** Players and the like write what they hold into their items before the board is compared or saved. */
export const beforeComparing = openList<() => void>();

let last: Shared = shared(scene);
let baseline = last;
let kept = local();
/** What this computer alone knew of items that have gone, for when an undo brings them back. */
const gone = new Map<string, Partial<Item>>();

/** The board as it stands. Records that stayed the same are the same objects as the last time. */
export function now(): Shared {
  last = shared(scene, last);
  return last;
}

/** Refuses, or answers how the board stands before the edit. Long sessions hand that to `commit` at their end. */
export function beginEdit(): Shared {
  requireEdit();
  settle();
  kept = local();
  baseline = now();
  return baseline;
}

/** Ends an edit: one undo step, or nothing at all if nothing changed. */
export function commit(before: Shared = baseline): void {
  settle();
  const after = now();
  const step = after === before ? [] : reversal(before, after);
  const was = kept;
  keepLocal(was);
  baseline = after;
  if (step.length) addStep(step);
  else if (sameLocal(was, kept)) return;
  else dropFuture();
  if (step.length) boardChanged.tell({ before, after, by: 'edit', back: step });
  markChanged();
}

/** Both around one change. If it fails, the board is as it was before. */
export function edit(change: () => void): void {
  const before = beginEdit();
  try {
    change();
  } catch (error) {
    takeOver(before, 'edit');
    throw error;
  }
  commit(before);
}

/** To be saved, but no undo step: the camera, players, a page of a PDF. */
export function markChanged(): void {
  revision++;
  markUnsaved();
}

/** The board is as it was when it was last saved, but has to be saved again. */
export function markUnsaved(): void {
  dirty = true;
  boardMarked.tell();
}

/** Everything up to `saved` is on disk; it only cleans a board that has not changed since. */
export function markSaved(saved = revision): boolean {
  if (saved !== revision) return false;
  dirty = false;
  boardClean.tell();
  return true;
}

/** Something arrived late for an item, such as its poster: to be saved, no step, and earlier undos still fit. */
export function amend(item: Item, later: Partial<Item>): void {
  Object.assign(item, later);
  const { thumbnail, playback, page, ...seen } = later;
  if (thumbnail && !thumbnail.startsWith('data:')) Object.assign(seen, { thumbnail });
  if (Object.keys(seen).length) amendSteps(item.id, seen);
  markChanged();
}

/**
 * Makes the board stand as `next` does, by writing only what differs. A record lives as long as its id is on
 * the board, and keeps what this computer alone knows of it.
 */
export function takeOver(
  next: Shared,
  by: BoardChange['by'],
  known?: { before: Shared; back: readonly Change[] },
): void {
  const before = known?.before ?? now();
  const was = local();
  for (const collection of collections) if (next[collection] !== before[collection]) rewrite(collection, before, next);
  // In order, the board stands exactly so, and needn't be compared again.
  const isExact = !!known && isInOrder(scene);
  if (isExact) last = next;
  else settle();
  baseline = isExact ? next : now();
  keepLocal(was);
  const back = isExact ? known.back : reversal(before, baseline);
  boardChanged.tell({ before, after: baseline, by, back });
}

function rewrite<C extends Collection>(collection: C, before: Shared, next: Shared): void {
  type Row = Scene[C][number];
  /** Each stands where its record stood before. */
  const rows = scene[collection] as Row[];
  const was = before[collection] as readonly Readonly<Row>[];
  const is = next[collection] as readonly Readonly<Row>[];
  const places = placesOf(idsOf(is), idsOf(was));
  const all: Row[] = [];
  for (let at = 0; at < is.length; at++) {
    const row = is[at]!;
    const place = places[at]!;
    if (place < 0) all.push({ ...row, ...(collection === 'items' ? gone.get(row.id) : undefined) } as Row);
    else {
      if (row !== was[place]) write(rows[place]!, was[place]!, row);
      all.push(rows[place]!);
    }
  }
  scene[collection] = all as Scene[C];
}

function write(row: object, was: object, is: object): void {
  for (const field of Object.keys(was)) if (!Object.hasOwn(is, field)) delete (row as Record<string, unknown>)[field];
  Object.assign(row, is);
}

function settle(): void {
  for (const write of beforeComparing) write();
  normalizeLayers(scene);
}

type Local = { items: Map<string, Partial<Item>>; rest: readonly unknown[] };

/** What belongs to the board but is neither synced nor undone. */
function local(): Local {
  const items = new Map<string, Partial<Item>>();
  for (const { id, page, playback, thumbnail } of scene.items)
    if (page || playback || thumbnail) items.set(id, { page, playback, thumbnail });
  const { camera, colorLibraryId, localTables, reviewThreads } = scene;
  return { items, rest: [camera.x, camera.y, camera.z, colorLibraryId, localTables, reviewThreads] };
}

/** Remembers it for items that have just gone. */
function keepLocal(was: Local): void {
  kept = local();
  for (const [id, fields] of was.items) if (!kept.items.has(id)) gone.set(id, fields);
}

function sameLocal(a: Local, b: Local): boolean {
  if (a.items.size !== b.items.size || a.rest.some((value, i) => value !== b.rest[i])) return false;
  for (const [id, was] of a.items) {
    const is = b.items.get(id);
    if (!is || is.page !== was.page || is.playback !== was.playback || is.thumbnail !== was.thumbnail) return false;
  }
  return true;
}

boardLeaves.hear(() => {
  gone.clear();
  setSteps();
});
boardLoaded.hear(() => {
  renewRepeatedIds(scene.annotations, uid);
  shareIds(collections.flatMap((collection): readonly object[] => scene[collection]));
  normalizeLayers(scene);
  last = shared(scene);
  baseline = last;
  kept = local();
  revision++;
  markSaved();
});
