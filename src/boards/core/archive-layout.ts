// Where in an archive's file the parts of its next version go.

import { endOf, type StoredMedium, sizeOfEnd } from './archive-file.ts';
import type { PackedText } from './packed-text.ts';

type Part = { at: number; end: number };

/** A place for each medium that is new, and `at` that of the scene. The file will have this `size`. */
export type Layout<Medium> = { added: Map<Medium, number>; at: number; size: number };

export const partOf = (medium: StoredMedium): Part => ({ at: medium.at, end: endOf(medium) });

/** Is there nothing but these media, one right after the other? */
export const isDense = (media: readonly StoredMedium[]): boolean =>
  media.every(({ at }, index) => at === (index ? endOf(media[index - 1]!) : 0));

/** `kept` are the media that are in the file already. What comes is put where nothing is `taken`, the scene behind all media. */
export function layOut<Medium extends { name: string; size: number }>(
  kept: readonly StoredMedium[],
  taken: readonly Part[],
  added: readonly Medium[],
  scene: PackedText,
): Layout<Medium> {
  const free = freeParts(taken);
  const places = new Map(added.map((medium) => [medium, takeRoom(free, endOf({ ...medium, at: 0 }))]));
  const media = [...kept, ...[...places].map(([medium, at]) => ({ ...medium, at }))];
  const behind = media.reduce((end, medium) => Math.max(end, endOf(medium)), 0);
  const size = sizeOfEnd(media, scene);
  const at = takeRoom(free, size, behind);
  return { added: places, at, size: at + size };
}

/** The last one has no end. */
function freeParts(taken: readonly Part[]): Part[] {
  const free: Part[] = [];
  let last = 0;
  for (const { at, end } of taken.toSorted((a, b) => a.at - b.at)) {
    if (at > last) free.push({ at: last, end: at });
    last = Math.max(last, end);
  }
  return [...free, { at: last, end: Number.POSITIVE_INFINITY }];
}

function takeRoom(free: Part[], size: number, behind = 0): number {
  const part = free.find(({ at, end }) => Math.max(at, behind) + size <= end)!;
  const at = Math.max(part.at, behind);
  part.at = at + size;
  return at;
}
