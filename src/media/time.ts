// Time in review: the texts of a time, the range of a comment, and when a drawing on a video shows.
// A frame is named by when it begins. How many make a second is whatever the user chose, never read from the file, and 24 when
// unset: it says how a frame is called, and how far a step goes.

import { clamp } from '../model/clamp.ts';
import type { Annotation } from '../model/scene.ts';

export type TimeDisplay = 'standard' | 'frames' | 'timecode';
export type TimedDrawing = Pick<Annotation, 'videoStart' | 'videoEnd'>;

/** In seconds: when it begins, counted from the film's first frame, and how long it lasts at least. */
export type Frame = { readonly begin: number; readonly length: number };

/**
 * Between the begin of a frame and a time that means it: some files keep whole milliseconds, and what users call 29.97 is
 * 30000 / 1001 in them.
 */
const slack = ({ begin, length }: Frame): number => Math.min(length / 4, 0.0006 + begin * 0.0000011);

/** The latest time that means the frame. */
export const reach = (frame: Frame): number => frame.begin + slack(frame);

/** How the frame is stored: as n / fps where that means the same. */
export function frameTime(frame: Frame, fps: unknown = 24): number {
  const rate = frameRate(fps);
  const beat = Math.round(frame.begin * rate) / rate;
  return Math.abs(frame.begin - beat) <= slack(frame) ? beat : frame.begin;
}

/** Those that films have, and that a reviewer can choose. */
export const frameRates = [23.976, 24, 25, 29.97, 30, 50, 59.94, 60];

/** The one that a film has whose frames last so long. */
export const nearestRate = (length: number): number =>
  frameRates.reduce((best, rate) => (Math.abs(1 / rate - length) < Math.abs(1 / best - length) ? rate : best));

/** The frame rate to reckon with. */
export const frameRate = (fps: unknown): number => (Number(fps) > 0 && Number.isFinite(Number(fps)) ? Number(fps) : 24);

const two = (n: number): string => String(n).padStart(2, '0');

/** A frame is called by the beat that is nearest; any other time by the last one that has passed. */
export function timeLabel(value: unknown, mode: TimeDisplay = 'standard', fps: unknown = 24, isFrame = false): string {
  const time = Number(value);
  const seconds = Number.isFinite(time) ? Math.max(0, time) : 0;
  const rate = frameRate(fps);
  const frame = isFrame ? Math.round(seconds * rate) : Math.floor(reach({ begin: seconds, length: 1 / rate }) * rate);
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

/** Does the drawing show on that frame? Always on the first that begins in its time; then on those that lie in it by half. */
export function activeAt(drawing: TimedDrawing, frame: Frame): boolean {
  const { videoStart: start } = drawing;
  if (start === undefined) return true;
  const { begin, length } = frame;
  const isFirst = reach({ begin: begin - length, length }) < start;
  return reach(frame) >= start && (isFirst || begin + length / 2 < drawingEnd(drawing));
}

/** How long a new drawing shows, from the review settings. */
export function drawingSeconds(value: unknown, unit: 'frames' | 'seconds', fps: unknown = 24): number {
  const n = Math.min(600, Math.max(unit === 'frames' ? 1 : 0.001, Number(value) || 1));
  return unit === 'frames' ? n / frameRate(fps) : n;
}

/** When a new drawing shows: from the frame on that it was drawn on. */
export function drawingStretch(
  frame: Frame,
  duration = 100_000_000,
  seconds = 1,
  fps: unknown = 24,
): { videoStart: number; videoEnd: number } {
  const videoStart = frameTime(frame, fps);
  return { videoStart, videoEnd: Math.min(duration, videoStart + seconds) };
}

/** How strongly a drawing shows at a time of its video: whole in its own stretch, as an onion skin near it. */
export function drawingOpacity(
  drawing: TimedDrawing,
  frame: Frame,
  { onion = false, frames = 2, fps = 24 as unknown, paused = true } = {},
): number {
  if (activeAt(drawing, frame)) return 1;
  if (!onion || !paused || drawing.videoStart === undefined) return 0;
  const rate = frameRate(fps);
  const distance = Math.min(Math.abs(frame.begin - drawing.videoStart), Math.abs(frame.begin - drawingEnd(drawing)));
  const beats = clamp(frames, 1, 12);
  return Math.round(distance * rate) <= beats ? 0.3 * (1 - (distance * rate) / (beats + 1)) : 0;
}
