// Time in review: the texts of a time, the range of a comment, and when a drawing on a video shows.
// Times are seconds. A frame rate is whatever the user chose, never read from the file, and 24 when unset.

import { clamp } from '../model/clamp.ts';
import type { Annotation } from '../model/scene.ts';

export type TimeDisplay = 'standard' | 'frames' | 'timecode';
export type TimedDrawing = Pick<Annotation, 'videoStart' | 'videoEnd'>;

/** Times that should be the same may differ by so much, since each was rounded by itself. */
const rounding = 0.0000001;
/** Some files keep the times of their frames in whole milliseconds. */
const fileRounding = 0.0006;

/** The frame rate to reckon with. */
export const frameRate = (fps: unknown): number => (Number(fps) > 0 && Number.isFinite(Number(fps)) ? Number(fps) : 24);

/** The frame shown at a time: the one that begins there, however the time was rounded, or began before. */
const frameAt = (time: number, fps: number): number => frameFrom(time, fps) ?? Math.floor(time * fps);

/** The last frame of a video of that length; without a known length there is none. */
const lastFrame = (duration: number, fps: number): number =>
  duration > 0 && Number.isFinite(duration)
    ? Math.max(0, Math.ceil(duration * fps - 0.001) - 1)
    : Number.POSITIVE_INFINITY;

/**
 * The frame that begins at a time. What the user calls 29.97 is 30000 / 1001 in the file, so its times drift away from
 * n / 29.97, by a fifth of a frame in an hour at most.
 */
function frameFrom(time: number, fps: number): number | undefined {
  const frame = Math.round(time * fps);
  return Math.abs(time * fps - frame) < fileRounding * fps + Math.min(0.24, frame * 0.000002) ? frame : undefined;
}

/** The time n / fps of the frame that begins there, or the time itself if none does. */
export function frameTime(time: number, fps: unknown = 24): number {
  const rate = frameRate(fps);
  const frame = frameFrom(time, rate);
  return frame === undefined ? time : frame / rate;
}

/** Where to seek to see the frame that begins at a time: at n / fps itself browsers often show the frame before. */
export function seekPoint(time: number, fps: unknown = 24): number {
  const rate = frameRate(fps);
  const frame = frameFrom(time, rate);
  return frame === undefined ? time + 0.001 : (frame + 0.25) / rate;
}

/** The time of the next frame (1), of the one before (-1), or of the one that shows then (0). */
export function stepped(time: number, by: 1 | 0 | -1, duration: number, fps: unknown = 24): number {
  const rate = frameRate(fps);
  const last = lastFrame(duration, rate);
  return Math.min(last, Math.max(0, Math.min(last, frameAt(time, rate)) + by)) / rate;
}

const two = (n: number): string => String(n).padStart(2, '0');

export function timeLabel(value: unknown, mode: TimeDisplay = 'standard', fps: unknown = 24): string {
  const time = Number(value);
  const seconds = Number.isFinite(time) ? Math.max(0, time) : 0;
  const rate = frameRate(fps);
  const frame = frameAt(seconds, rate);
  if (mode === 'frames') return String(frame);
  if (mode === 'timecode') {
    // Non-drop: it counts whole frames at the rounded rate, so at 29.97 it runs behind the clock.
    const nominal = Math.max(1, Math.round(rate));
    const s = Math.floor(frame / nominal);
    return [Math.floor(s / 3600), Math.floor(s / 60) % 60, s % 60, frame % nominal].map(two).join(':');
  }
  const whole = Math.floor(seconds);
  const minutes = Math.floor(whole / 60);
  if (minutes < 60) return `${minutes}:${two(whole % 60)}`;
  return `${Math.floor(minutes / 60)}:${two(minutes % 60)}:${two(whole % 60)}`;
}

/** The checked time range of a comment: from a form's texts or from numbers. */
export function reviewRange(
  start: unknown,
  end: unknown,
  duration = Number.POSITIVE_INFINITY,
): { start: number; end: number | null } {
  const from = Number(start);
  const to = end === '' || end === null || end === undefined ? null : Number(end);
  if (!Number.isFinite(from) || from < 0 || from > duration) throw new Error('Start time must be within the video.');
  if (to !== null && (!Number.isFinite(to) || to < from || to > duration))
    throw new Error('End time must be at or after the start, within the video.');
  return { start: from, end: to };
}

/** Drawings from before `videoEnd` was always written last half a second. */
export const drawingEnd = (drawing: TimedDrawing): number => drawing.videoEnd ?? (drawing.videoStart ?? 0) + 0.5;

/**
 * Does the drawing show at that time of its video? It begins and ends where the user's frame rate has the frames, and the
 * file may have them somewhat earlier (see `frameFrom`).
 */
export function activeAt(drawing: TimedDrawing, time: number): boolean {
  if (drawing.videoStart === undefined) return true;
  const near = fileRounding + Math.min(0.004, time * 0.0000011);
  return time + near >= drawing.videoStart && time < drawingEnd(drawing) - near;
}

/** How long a new drawing shows, from the review settings. */
export function drawingSeconds(value: unknown, unit: 'frames' | 'seconds', fps: unknown = 24): number {
  const n = Math.min(600, Math.max(unit === 'frames' ? 1 : 0.001, Number(value) || 1));
  return unit === 'frames' ? n / frameRate(fps) : n;
}

/**
 * When a new drawing shows: from the frame under the playhead on. A video that rests at its end has no frame
 * there, so the drawing goes to the last one; the caller then seeks back to it.
 */
export function drawingStretch(
  playhead: number,
  duration: number,
  seconds: number,
  fps: unknown = 24,
): { videoStart: number; videoEnd: number } {
  const rate = frameRate(fps);
  const length = Number.isFinite(duration) && duration > 0 ? duration : 100_000_000;
  const videoStart = Math.min(frameAt(Math.max(0, playhead), rate), lastFrame(length, rate)) / rate;
  return { videoStart, videoEnd: Math.min(length, videoStart + seconds) };
}

/** How strongly a drawing shows at a time of its video: whole in its own stretch, as an onion skin near it. */
export function drawingOpacity(
  drawing: TimedDrawing,
  time: number,
  { onion = false, frames = 2, fps = 24 as unknown, paused = true } = {},
): number {
  if (activeAt(drawing, time)) return 1;
  if (!onion || !paused || drawing.videoStart === undefined) return 0;
  const rate = frameRate(fps);
  const distance = Math.min(Math.abs(time - drawing.videoStart), Math.abs(time - drawingEnd(drawing)));
  const reach = clamp(frames, 1, 12) / rate;
  return distance <= reach + rounding ? 0.3 * (1 - distance / (reach + 1 / rate)) : 0;
}
