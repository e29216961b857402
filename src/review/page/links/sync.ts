// Keeps the board and its review links in step, while nobody has anything in hand: what guests say comes in, what was
// written and drawn here goes out.

import { canEdit, requireEdit } from '../../../canvas/page/board/access.ts';
import { busy } from '../../../canvas/page/board/busy.ts';
import { boardChanged, edit, standing, takeIn } from '../../../canvas/page/board/edits.ts';
import { boardLoaded, scene, thisBoard } from '../../../canvas/page/board/scene.ts';
import { noticesChanged, showStatus } from '../../../canvas/page/panels/status.ts';
import { editable } from '../../../canvas/page/view/targets.ts';
import { liveBoard } from '../../../cloud/page/live-entry.ts';
import { live } from '../../../hosting/page/hosted-board.ts';
import type { Shared } from '../../../model/changes.ts';
import { findBesideBoard } from '../../../page/elements.ts';
import { call } from '../../../page/results.ts';
import { keep, keptFields } from '../../../page/storage.ts';
import { isSameForReview, lastKnown, noteOpened } from '../../links/bindings.ts';
import { applyReviewSync, type Merged, newsFor } from '../../links/merge.ts';
import { planReviewSync } from '../../links/plan.ts';
import type { Thread, ThreadOperation } from '../../links/threads.ts';
import { isActive, type PublishedReview } from '../../published.ts';
import { listReviews, sharedReviews, sinceListed } from './shared-reviews.ts';

/** In milliseconds. */
const pause = 10_000;
const patience = 1200;

let feedbackBusy = false;
let timer = 0;
/** The status line says why something waits. */
let isWaiting = false;
/** Without an account there is nobody to ask. */
let isSignedOut = false;
/** The board as it was when everything of it had been told to a link. */
const told = new Map<string, Shared>();
/** What each link held when it was last asked. */
const heard = new Map<string, { readonly version: number; readonly threads: readonly Thread[] }>();

/** Typing a comment is no reason to wait: it isn't touched. */
function isIdle(): boolean {
  const focus = document.activeElement;
  const isTyping = editable(focus) && !focus?.closest('#video-review');
  return !busy() && !isTyping && !document.hidden && !findBesideBoard('dialog[open]');
}

/** A hosted board is its host's. */
const mayRun = (): boolean => !feedbackBusy && !live && canEdit() && scene.items.length > 0 && isIdle();

function queueReviewFeedback(): void {
  clearTimeout(timer);
  timer = window.setTimeout(() => void syncReviewFeedback(), patience);
}

export async function syncReviewFeedback(): Promise<void> {
  clearTimeout(timer);
  timer = window.setTimeout(() => void syncReviewFeedback(), pause);
  if (isSignedOut || !mayRun()) return;
  feedbackBusy = true;
  const isHere = thisBoard();
  const hasWaited = isWaiting;
  isWaiting = false;
  try {
    if (sinceListed() > pause - patience) await listReviews();
    const items = new Set(scene.items.map(({ id }) => id));
    const newest = newestLinks();
    for (const review of sharedReviews) {
      if (!review.sourceIds.some((id) => items.has(id))) continue;
      if (!isHere() || live || !isIdle() || !canEdit()) return;
      if (!(await sync(review, newest, isHere))) return;
    }
    if (hasWaited && !isWaiting) noticesChanged.tell();
  } catch (error) {
    const { status, message } = error as Error & { status?: number };
    isSignedOut = status === 401;
    if (!isSignedOut && isHere()) wait(`Review sync pending · ${message}`);
  } finally {
    feedbackBusy = false;
  }
}

function wait(reason: string): void {
  isWaiting = true;
  showStatus(reason);
}

/** Answers false when the run has to end, because something else came between. */
async function sync(
  review: PublishedReview,
  newest: ReadonlyMap<string, PublishedReview>,
  isHere: () => boolean,
): Promise<boolean> {
  const { id, version, sourceIds } = review;
  const isOpen = isActive(review, Date.now());
  const known = heard.get(id) ?? lastKnown(scene, id);
  const isNew = version > Math.max(known.version, seenVersion(id));
  if (!isNew && (!isOpen || told.get(id) === standing())) return true;
  const hasAll = version <= known.version;
  const remote = hasAll ? known.threads : (await call(board.reviewShare('threads', { id }))).comments;
  if (!isHere() || !isIdle()) return false;

  let threads: readonly Thread[] = hasAll ? [] : remote;
  if (isOpen) {
    const begins = new Set(sourceIds.filter((item) => newest.get(item) === review));
    let operations: ThreadOperation[] = [];
    takeIn(() => (operations = planReviewSync(scene, id, remote, begins)));
    const before = standing();
    if (operations.length) {
      const { results, comments } = await call(board.reviewShare('send-threads', { id, operations }));
      if (!isHere() || !isIdle() || !isSameForReview(before, standing())) return false;
      const refused = results.find((result) => 'error' in result);
      // What guests say comes in all the same: the link may never take this change.
      if (refused && 'error' in refused) wait(`Review changes pending · ${refused.error}`);
      // There may be more than goes at once.
      else queueReviewFeedback();
      threads = comments;
    } else told.set(id, before);
  }
  if (threads.length) takeIn(() => void applyReviewSync(scene, id, newsFor(scene, id, threads)));
  if (threads.length || !hasAll) {
    heard.set(id, { threads, version: Math.max(version, ...threads.map((thread) => thread.version)) });
    noteSeen(id, version);
  }
  if (told.has(id)) told.set(id, standing());
  return true;
}

/** What is new on an item goes to the link that was published last. */
function newestLinks(): ReadonlyMap<string, PublishedReview> {
  const newest = new Map<string, PublishedReview>();
  for (const review of sharedReviews) {
    if (!isActive(review, Date.now())) continue;
    for (const item of review.sourceIds)
      if (review.created_at > (newest.get(item)?.created_at ?? -1)) newest.set(item, review);
  }
  return newest;
}

const seenKey = 'review-versions';

/**
 * A live board doesn't keep what ties it to links. Without this, comments that were deleted here would come back from links
 * that have ended, each time it is opened.
 */
function seenVersion(review: string): number {
  return Number(Object(keptFields(seenKey)[liveBoard() ?? ''])[review]) || 0;
}

function noteSeen(review: string, version: number): void {
  const board = liveBoard();
  if (!board) return;
  const all = keptFields(seenKey);
  keep(seenKey, JSON.stringify({ ...all, [board]: { ...Object(all[board]), [review]: version } }));
}

/** Takes in all that was ever said at a link, also what was deleted here since. */
export async function importFeedback(review: PublishedReview): Promise<Merged> {
  if (live) throw new Error('Leave the locally hosted board before importing review feedback.');
  requireEdit();
  const isHere = thisBoard();
  const { comments } = await call(board.reviewShare('threads', { id: review.id }));
  if (!isHere()) throw new Error('Another board has been opened meanwhile.');
  let merged: Merged = { added: 0, missing: 0 };
  const work = (): void => {
    merged = applyReviewSync(scene, review.id, comments);
  };
  // What an open link says comes by itself: to take it back here would delete it there.
  if (isActive(review, Date.now())) takeIn(work);
  else edit(work);
  return merged;
}

export function installReviewSync(): void {
  boardChanged.hear(queueReviewFeedback);
  addEventListener('focus', queueReviewFeedback);
  noteOpened(scene);
  boardLoaded.hear(() => {
    noteOpened(scene);
    told.clear();
    heard.clear();
    queueReviewFeedback();
  });
  board.onTestUserIdentity(() => {
    isSignedOut = false;
    queueReviewFeedback();
  });
  queueReviewFeedback();
}
