// The In and Out points, and where the next comment goes: at the playhead, or over that range. All of it belongs to
// this look at the video and is never saved.

import { reach } from '../../media/time.ts';
import { announcement } from '../../page/announcement.ts';
import { byId } from '../../page/elements.ts';
import { boundary, type ReviewRange, rangePlayback } from '../range.ts';
import {
  arrived,
  destination,
  duration,
  frame,
  pause,
  playerChanged,
  playhead,
  reviewVideo,
  seek,
  toggle,
  underWay,
} from './player.ts';
import { reviewClosed, reviewOpened } from './session.ts';
import { fps } from './settings.ts';

export let range: ReviewRange = {};
/** The next comment is about the whole range. */
let coversRange = false;
/** Where the next comment goes. While its frame is still on its way, it isn't known exactly. */
export let anchor: ReviewRange & { readonly start: number; readonly comes?: object | undefined } = { start: 0 };
/** The user is dragging the playhead or one of the points. */
export let scrubbing = false;

export const rangeChanged = announcement();

export const isWhole = ({ start, end }: ReviewRange): boolean => start !== undefined && end !== undefined;

/** While nothing has been written, the comment goes along with the playhead; then it stays where it was begun. */
export function followPlayhead(): void {
  const { start, end } = range;
  if (coversRange && isWhole(range)) anchor = { start: start!, end };
  else if (reviewVideo() && !byId<HTMLTextAreaElement>('review-text').value.trim()) anchor = atPlayhead();
  else if (anchor.comes && anchor.comes !== underWay()) anchor = { start: underWay() ? anchor.start : playhead() };
}

const atPlayhead = (): typeof anchor => ({ start: destination(), comes: underWay() });

/** Takes the playhead, or the range, for the next comment. */
export function reviewPlayhead(): void {
  if (!reviewVideo()) return;
  pause();
  place(coversRange);
}

/** Turns commenting on the range on or off. */
export function coverRange(): void {
  if (!isWhole(range)) throw new Error('Set In (I) and Out (O) on the timeline first.');
  place(!coversRange);
}

function place(covers: boolean): void {
  coversRange = covers && isWhole(range);
  anchor = coversRange ? { start: range.start!, end: range.end } : atPlayhead();
  rangeChanged.tell();
}

/** For a comment that was begun at another time. */
export function resumeAnchor(at: typeof anchor): void {
  anchor = at;
}

/** The comment has been posted: the next one is about a point again. */
export function endAnchor(): void {
  anchor = { start: anchor.start };
}

export function setReviewBoundary(side: 'start' | 'end', time = destination(), isFrame = true): void {
  const length = duration();
  if (!length) return;
  range = boundary(range, side, time, length, fps(), isFrame);
  pause();
  coversRange = isWhole(range);
  anchor = { start: range.start ?? 0, end: range.end };
  rangeChanged.tell();
}

export function clearRange(): void {
  range = {};
  place(false);
}

export function scrub(isScrubbing: boolean): void {
  scrubbing = isScrubbing;
  if (!isScrubbing) playerChanged.tell();
}

/** Plays or pauses; outside the range, playback begins at its In point. */
export async function toggleReviewPlayback(): Promise<void> {
  const player = reviewVideo();
  if (!player) return;
  if (player.paused && rangePlayback(range, reach(frame()), true)) void comeTo('start');
  await toggle().catch((error: Error) => {
    // It was paused again, or has left the page, before it could begin.
    if (error.name !== 'AbortError') throw error;
  });
}

/** Goes to a point of the range. One that was dragged may lie within a frame, and is where that begins from then on. */
async function comeTo(side: 'start' | 'end'): Promise<void> {
  const at = range;
  seek(at[side]!);
  await arrived();
  const next = { ...at, [side]: playhead() };
  if (range === at && next.start! < next.end!) range = next;
}

/** Holds playback between the points. Called for each frame that is shown, so that none after the Out point is. */
function enforceReviewRange(): void {
  const player = reviewVideo();
  if (!player || player.paused || scrubbing || underWay()) return;
  const held = rangePlayback(range, reach(frame()), player.loop);
  if (!held) return;
  if (held.pause) player.pause();
  void comeTo(held.pause ? 'end' : 'start');
}

export function installRange(): void {
  playerChanged.hear(enforceReviewRange);
  const reset = (): void => {
    range = {};
    coversRange = scrubbing = false;
    anchor = { start: 0 };
  };
  reviewOpened.hear(reset);
  reviewClosed.hear(reset);
}
