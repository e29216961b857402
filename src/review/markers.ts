// Marks on the timeline of a review: comments in one row, drawings in another. Those that would cover each other
// become one mark with their number.

import { drawingEnd } from '../media/time.ts';
import { clamp } from '../model/clamp.ts';
import type { Annotation, ReviewComment } from '../model/scene.ts';

export type Entry = {
  readonly kind: 'comment' | 'drawing';
  readonly id: string;
  readonly start: number;
  readonly end?: number | null;
  readonly text: string;
  readonly author?: string;
};

export type Mark = {
  readonly entries: readonly Entry[];
  /** Shares of the timeline, from 0 to 1; `end` only if the first entry lasts. */
  readonly start: number;
  readonly end?: number;
};

/** Pixels within which marks are one. */
const near = 14;

export const commentEntry = ({ id, start, end, text, author }: ReviewComment): Entry => ({
  kind: 'comment',
  id,
  start,
  end,
  text,
  author,
});

export const drawingEntry = (drawing: Annotation): Entry => ({
  kind: 'drawing',
  id: drawing.id,
  start: drawing.videoStart ?? 0,
  end: drawing.videoStart === undefined ? null : drawingEnd(drawing),
  text: drawing.type,
});

/** The marks of a timeline that is `width` pixels wide, in the order of their times. */
export function timelineMarks(entries: readonly Entry[], duration: number, width: number): Mark[] {
  const clusters: Entry[][] = [];
  const latest: Partial<Record<Entry['kind'], Entry[]>> = {};
  for (const entry of entries.toSorted((a, b) => a.start - b.start)) {
    const cluster = latest[entry.kind];
    if (cluster && ((entry.start - cluster[0]!.start) / duration) * width < near) cluster.push(entry);
    else clusters.push((latest[entry.kind] = [entry]));
  }
  const share = (time: number): number => clamp(time / duration, 0, 1);
  return clusters.map((cluster) => {
    const { start, end } = cluster[0]!;
    return { entries: cluster, start: share(start), ...(end && end > start && { end: share(end) }) };
  });
}
