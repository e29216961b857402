// Where each drawing lies, and above which others: so those in view are found without asking all that there are.

import { idsIn } from '../../../model/changes.ts';
import type { Annotation, Rect } from '../../../model/scene.ts';
import { Areas } from '../../areas.ts';
import { seenBounds } from '../../strokes.ts';
import type { BoardChange } from '../board/edits.ts';
import { scene } from '../board/scene.ts';
import { parentOf } from '../board/shown.ts';

const areas = new Areas<Annotation>();
/** The board's list as it was last seen, and each drawing's level in it. Levels only tell which of two lies above. */
let list: readonly Annotation[] = [];
const levels = new Map<string, number>();
const records = new Map<string, Annotation>();
/** By the item that they are attached to. */
const attached = new Map<string, Set<Annotation>>();
const parents = new Map<Annotation, string>();

/** A drawing that isn't on the board yet lies above all. */
export const levelOf = (id: string): number => levels.get(id) ?? Number.POSITIVE_INFINITY;

export function forgetDrawings(): void {
  areas.clear();
  for (const known of [levels, records, attached, parents]) known.clear();
  list = [];
}

/** It may have left the board in a gesture that isn't committed yet. */
export const isOnBoard = ({ id }: Annotation): boolean => records.has(id);

/** The drawings that an area touches, some close to it, and those that are `kept` while they are on the board; from the top down. */
export function drawingsNear(area: Readonly<Rect>, kept: Iterable<Annotation>): readonly Annotation[] {
  followList();
  const near = new Set(areas.in(area));
  for (const drawing of kept) if (isOnBoard(drawing)) near.add(drawing);
  // To put most of them in order takes longer than to ask all.
  if (near.size > list.length / 8) return list.toReversed();
  return [...near].sort((a, b) => levelOf(b.id) - levelOf(a.id));
}

/** The drawings that a change may show in another way, or at another place. */
export function changedDrawings({ annotations, items }: BoardChange): ReadonlySet<Annotation> {
  followList();
  const changed = new Set<Annotation>();
  for (const id of idsIn(annotations)) {
    const drawing = records.get(id);
    if (drawing) changed.add(drawing);
  }
  for (const id of idsIn(items)) for (const drawing of attached.get(id) ?? []) changed.add(drawing);
  for (const drawing of changed) placeDrawing(drawing);
  return changed;
}

/** Gestures write to the list before they are committed, so it is compared, and not asked for what has changed. */
function followList(): void {
  const now = scene.annotations;
  let start = 0;
  while (start < now.length && now[start] === list[start]) start++;
  if (start === now.length && start === list.length) return;
  let [end, was] = [now.length, list.length];
  while (end > start && was > start && now[end - 1] === list[was - 1]) [end, was] = [end - 1, was - 1];

  for (const drawing of list.slice(start, was)) forget(drawing);
  list = [...now];
  // Between the two beside them, or on top.
  const below = start ? levelOf(now[start - 1]!.id) : 0;
  const above = end < now.length ? levelOf(now[end]!.id) : below + end - start + 1;
  const step = (above - below) / (end - start + 1);
  for (let at = start; at < end; at++) {
    const drawing = now[at]!;
    levels.set(drawing.id, below + step * (at - start + 1));
    records.set(drawing.id, drawing);
    placeDrawing(drawing);
  }
  // There is no end of room between two levels.
  if (step < 1e-6) for (const [at, { id }] of now.entries()) levels.set(id, at + 1);
}

/** The drawing lies somewhere else, or is attached to another item. */
export function placeDrawing(drawing: Annotation): void {
  const last = parents.get(drawing);
  if (last !== drawing.parent) {
    if (last) attached.get(last)!.delete(drawing);
    if (drawing.parent) {
      const there = attached.get(drawing.parent);
      if (there) there.add(drawing);
      else attached.set(drawing.parent, new Set([drawing]));
      parents.set(drawing, drawing.parent);
    } else parents.delete(drawing);
  }
  if (drawing.points.length) areas.put(drawing, seenBounds(drawing, parentOf(drawing)));
}

function forget(drawing: Annotation): void {
  areas.drop(drawing);
  levels.delete(drawing.id);
  records.delete(drawing.id);
  attached.get(parents.get(drawing) ?? '')?.delete(drawing);
  parents.delete(drawing);
}
