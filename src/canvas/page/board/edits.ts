// Every change of the board goes one of three ways: `edit` for what is done at once, `beginEdit` for whatever takes time
// (a drag, typing, a colour that is being chosen), and `receive` for what others did. The scene is changed in place and
// compared afterwards. What follows an edit (elements, sync, autosave, undo) is told from here, with what has changed.

import { apply } from '../../../model/apply.ts';
import {
  type Change,
  type Changes,
  changes,
  compare,
  exactly,
  reversal,
  type Shared,
  shared,
} from '../../../model/changes.ts';
import { renewRepeatedIds, shareTexts } from '../../../model/ids.ts';
import { normalizeLayers } from '../../../model/layers.ts';
import { type Annotation, type Collection, collections, type Item, type Scene } from '../../../model/scene.ts';
import { sharedAfter } from '../../../model/shared.ts';
import { announcement, openList } from '../../../page/announcement.ts';
import { uid } from '../../../page/ids.ts';
import { requireEdit, sceneAccess } from './access.ts';
import { busyWith } from './busy.ts';
import { boardLeaves, boardLoaded, scene } from './scene.ts';
import { addStep, amendSteps, dropFuture, setSteps, stepsGone } from './steps.ts';

export type BoardChange = Changes & {
  readonly before: Shared;
  readonly after: Shared;
  readonly by: 'edit' | 'undo' | 'others';
};

/** Raised by every change and every load: whoever saves compares it before and after. */
export let revision = 0;
export let dirty = false;
/** Is any of it the user's own doing? The rest is saved without a word. */
export let hasUnsavedWork = false;

/** Records came, went or changed. Views write what differs between the two moments. */
export const boardChanged = announcement<BoardChange>();
/** There is something to save; "view": no more than how the board is looked at. */
export const boardMarked = announcement<true | 'view'>();
/** The view has changed in a way that the next save should keep, though there is nothing to save for it alone. */
export const saveSoon = announcement();
/** All there is has been saved. */
export const boardClean = announcement();
/** Players and the like write what they hold into their items before the board is compared or saved. */
export const beforeComparing = openList<() => void>();

let last: Shared = shared(scene);
/** What this computer alone knew of items that have gone, for when an undo brings them back. */
const gone = new Map<string, Partial<Item>>();

/** The board as it stands. Records that stayed the same are the same objects as the last time. */
export function now(): Shared {
  last = shared(scene, last);
  return last;
}

/**
 * The same at once, as long as no edit is open: nothing changes the board but edits and `complete`, so it is known how it
 * stands.
 */
export const standing = (): Shared => (open.size ? now() : last);

/** An edit under way. What others did waits until it has ended, so whoever begins one has to end it. */
export type Edit = {
  /** The board without it. */
  readonly before: Shared;
  /** Ends it: one undo step, or nothing at all if nothing has changed. One that nobody can see is undone with another. */
  commit(isSeen?: boolean): void;
  /** Ends it, and the board is as it was before. */
  cancel(): void;
};

type Open = { before: Shared; readonly local: Local; readonly revision: number };
const open = new Set<Open>();
busyWith.add(() => open.size > 0);

/** Begins an edit, or refuses. Any number can be open; each has only its own changes in its step. */
export function beginEdit(): Edit {
  requireEdit();
  settle();
  const mine: Open = { before: standing(), local: local(), revision };
  open.add(mine);
  return {
    get before() {
      return mine.before;
    },
    commit: (isSeen) => open.delete(mine) && commit(mine, isSeen),
    cancel() {
      if (!open.delete(mine)) return;
      takeOver(mine.before, 'edit');
      // What was seen or saved of it meanwhile has to follow.
      if (mine.revision !== revision) markChanged();
    },
  };
}

function commit(mine: Open, isSeen?: boolean): void {
  settle();
  const after = now();
  const { before } = mine;
  const step = after === before ? [] : reversal(before, after);
  const is = keepLocal(mine.local);
  if (step.length) {
    addStep(step, { from: after, to: before }, isSeen);
    tell(before, after, 'edit');
    markChanged();
  } else if (!sameLocal(mine.local, is)) {
    dropFuture();
    // What only this computer keeps: a team board has none of it.
    if (!sceneAccess) markChanged();
  }
}

/** Makes a change at once. If it fails, the board is as it was before. */
export function edit(change: () => void): void {
  const mine = beginEdit();
  try {
    change();
  } catch (error) {
    mine.cancel();
    throw error;
  }
  mine.commit();
}

/**
 * Makes the board stand as it was worked out on a copy of it, which belongs to the board from then on: one undo step.
 * Elements keep their records, so a copied record must never take the place of one.
 */
export function editTo(copy: Scene): void {
  edit(() => {
    const before = now();
    // Others don't see of new items what only this computer knows.
    for (const [id, fields] of local(copy).items) gone.set(id, fields);
    rewriteAll(before, shared(copy, before));
  });
}

/** The one way in for what others did. Ask `busy` first: under somebody's hands nothing may change. */
export function receive(next: Shared): void {
  if (open.size) throw new Error('Wait until the edit has ended.');
  takeOver(next, 'others', last);
  revision++;
}

/**
 * Takes in what was done elsewhere than on this board, such as what guests have said: it is saved and told to the others
 * as an edit is, but nobody here has made it, so nobody takes it back by an undo. Ask `busy` first.
 */
export function takeIn(change: () => void): void {
  if (open.size) throw new Error('Wait until the edit has ended.');
  settle();
  const before = now();
  const was = local();
  change();
  settle();
  const after = now();
  const is = keepLocal(was);
  if (after !== before) tell(before, after, 'others');
  else if (sceneAccess || sameLocal(was, is)) return;
  markChanged();
}

/** To be saved, but no undo step. */
export function markChanged(): void {
  revision++;
  markUnsaved();
}

/** The same for how the board is looked at: the camera, players, a page of a PDF. A team board has none of it. */
export function markView(): void {
  if (sceneAccess) return;
  revision++;
  hasUnsavedWork = true;
  mark('view');
}

/** The board is as it was when it was last saved, but has to be saved again. */
export function markUnsaved(): void {
  hasUnsavedWork = true;
  mark();
}

/** To be saved, though the user hasn't done anything: others have, on a board that is shared. */
export function markQuietly(): void {
  revision++;
  mark();
}

function mark(news: true | 'view' = true): void {
  dirty = true;
  boardMarked.tell(news);
}

/** Everything up to `saved` is on disk; it only cleans a board that has not changed since. */
export function markSaved(saved = revision): boolean {
  if (saved !== revision) return false;
  dirty = false;
  hasUnsavedWork = false;
  boardClean.tell();
  return true;
}

/** Something arrived late for an item, such as its review: to be saved, no step, and earlier undos still fit. */
export function amend(item: Item, later: Partial<Item>): void {
  complete(item, later);
  markChanged();
}

/** The same for what need not be saved either. */
export function complete(item: Item, later: Partial<Item>): void {
  Object.assign(item, later);
  const { thumbnail, playback, page, ...set } = later;
  if (thumbnail && !thumbnail.startsWith('data:')) Object.assign(set, { thumbnail });
  if (!Object.keys(set).length) return;
  amendSteps(item.id, set);
  const change: Change = { collection: 'items', id: item.id, set };
  last = carriedOut(last, [change]);
  leaveAlone([change]);
}

const carriedOut = (board: Shared, changes: readonly Change[]): Shared => sharedAfter(apply(board, changes));

/** Edits that are still open have nothing to do with these changes: they won't be in their steps. */
function leaveAlone(changes: readonly Change[]): void {
  for (const edit of open) edit.before = carriedOut(edit.before, changes);
}

/**
 * Makes the board stand as `next` does, by writing only what differs. A record lives as long as its id is on
 * the board, and keeps what this computer alone knows of it.
 */
export function takeOver(next: Shared, by: BoardChange['by'], before: Shared = now()): void {
  if (next === before) return;
  const was = local();
  rewriteAll(before, next);
  last = next;
  keepLocal(was);
  tell(before, next, by);
}

function tell(before: Shared, after: Shared, by: BoardChange['by']): void {
  if (open.size) leaveAlone(exactly(before, after));
  boardChanged.tell({ before, after, by, ...changes(before, after) });
}

function rewriteAll(before: Shared, next: Shared): void {
  for (const collection of collections) if (next[collection] !== before[collection]) rewrite(collection, before, next);
}

function rewrite<C extends Collection>(collection: C, before: Shared, next: Shared): void {
  type Row = Scene[C][number];
  /** Each stands where its record stood before. */
  const rows = scene[collection] as Row[];
  const was = before[collection] as readonly Readonly<Row>[];
  const is = next[collection] as readonly Readonly<Row>[];
  const { placeBefore } = compare(was, is);
  const rewritten: Row[] = [];
  for (let at = 0; at < is.length; at++) {
    const record = is[at]!;
    const place = placeBefore(at);
    if (place < 0) {
      rewritten.push({ ...record, ...(collection === 'items' ? gone.get(record.id) : undefined) } as Row);
      continue;
    }
    if (record !== was[place]) write(rows[place]!, was[place]!, record);
    rewritten.push(rows[place]!);
  }
  scene[collection] = rewritten as Scene[C];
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
function local({ items: all, camera, colorLibraryId, localTables, reviewThreads } = scene): Local {
  const items = new Map<string, Partial<Item>>();
  for (const { id, page, playback, thumbnail } of all)
    if (page || playback || thumbnail) items.set(id, { page, playback, thumbnail });
  return { items, rest: [camera.x, camera.y, camera.z, colorLibraryId, localTables, reviewThreads] };
}

/** Remembers it for items that have gone since. Answers what there is now. */
function keepLocal(was: Local): Local {
  const is = local();
  for (const [id, fields] of was.items) if (!is.items.has(id)) gone.set(id, fields);
  return is;
}

function sameLocal(a: Local, b: Local): boolean {
  if (a.items.size !== b.items.size || a.rest.some((value, i) => value !== b.rest[i])) return false;
  for (const [id, was] of a.items) {
    const is = b.items.get(id);
    if (!is || is.page !== was.page || is.playback !== was.playback || is.thumbnail !== was.thumbnail) return false;
  }
  return true;
}

/** The drawings of a board that shows without them already. They belong to it as if they had come along. */
export function takeDrawings(drawings: Annotation[]): void {
  renewRepeatedIds(drawings, uid);
  shareTexts([...scene.items, ...scene.groups, ...drawings]);
  receive(sharedAfter({ ...now(), annotations: drawings }));
}

stepsGone.hear((steps) => {
  for (const { collection, id, create } of steps.flat()) if (create && collection === 'items') gone.delete(id);
});
boardLeaves.hear(() => {
  open.clear();
  gone.clear();
  setSteps();
});
boardLoaded.hear(() => {
  renewRepeatedIds(scene.annotations, uid);
  shareTexts(collections.flatMap((collection): readonly object[] => scene[collection]));
  normalizeLayers(scene);
  last = shared(scene);
  revision++;
  markSaved();
});
