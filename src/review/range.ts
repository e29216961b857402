// The In and Out points of a review: where they land, and how playback keeps between them. The range belongs to the
// view and never changes the media.

import { frameRate } from '../media/time.ts';

/** Seconds; each end set or not. */
export type ReviewRange = { readonly start?: number; readonly end?: number };

/** The range with one side set to a frame, or to the beat nearest `time`; the other side gives way by one beat. */
export function boundary(
  range: ReviewRange,
  side: 'start' | 'end',
  time: number,
  duration: number,
  fps: unknown = 24,
  isFrame = false,
): ReviewRange {
  const rate = frameRate(fps);
  const frame = 1 / rate;
  // Halfway between two frames the earlier one is meant: it is the one that shows.
  const at = isFrame ? time : Math.min(duration, Math.max(0, Math.ceil(time * rate - 0.5) / rate));
  if (side === 'start') {
    const start = isFrame ? at : Math.min(at, Math.max(0, duration - frame));
    const { end } = range;
    return { start, end: end !== undefined && end <= start ? Math.min(duration, start + frame) : end };
  }
  const end = Math.max(Math.min(frame, duration), at);
  const start = range.start ?? 0;
  return { start: start >= end ? Math.max(0, end - frame) : start, end };
}

/** What playback must do to stay in the range: go to a time, and there play on or pause. */
export function rangePlayback(
  { start, end }: ReviewRange,
  time: number,
  loop: boolean,
): { seek: number; pause: boolean } | undefined {
  if (start === undefined || end === undefined || end <= start) return undefined;
  if (time >= end) return loop ? { seek: start, pause: false } : { seek: end, pause: true };
  return time < start ? { seek: start, pause: false } : undefined;
}
