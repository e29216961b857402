// The undo and redo stacks. Each step is a guarded list of changes that turns the board after an edit back
// into the board before it, so that an undo never overwrites what others have changed since.

import type { Change } from '../../../model/changes.ts';
import type { Item } from '../../../model/scene.ts';
import type { Shared } from '../../../model/shared.ts';
import { announcement } from '../../../page/announcement.ts';

export type Step = readonly Change[];

/** That can be undone. */
const mostSteps = 100;

/** Newest last. */
export let past: readonly Step[] = [];
export let future: readonly Step[] = [];

export const stepsChanged = announcement();
/** Nobody can undo or redo these any more. */
export const stepsGone = announcement<readonly Step[]>();

/** Between which moments a step leads. Where the board still stands at the first, nothing has to be carried out. */
type Way = { readonly from: Shared; readonly to: Shared };
const ways = new WeakMap<Step, Way>();

/** What the step makes of the board, if that is known already. */
export function knownEnd(step: Step, board: Shared): Shared | undefined {
  const way = ways.get(step);
  return way?.from === board ? way.to : undefined;
}

/** Steps that nobody can see, such as a raise above what lies elsewhere. */
const unseen = new WeakSet<Step>();
export const isUnseen = (step: Step | undefined): boolean => !!step && unseen.has(step);

/**
 * A new edit: the oldest step goes when there are too many, and nothing can be redone any more. Whoever has only pressed
 * on something, to look at it, can still redo.
 */
export function addStep(step: Step, way: Way, isSeen = true): void {
  ways.set(step, way);
  if (isSeen) dropFuture();
  else unseen.add(step);
  stepsGone.tell(past.slice(0, 1 - mostSteps));
  past = [...past.slice(1 - mostSteps), step];
  stepsChanged.tell();
}

export function dropFuture(): void {
  if (!future.length) return;
  stepsGone.tell(future);
  future = [];
  stepsChanged.tell();
}

export type Direction = 'undo' | 'redo';

/** Takes the newest step off the stack, if there is one. */
export function takeStep(direction: Direction): Step | undefined {
  const from = direction === 'undo' ? past : future;
  const step = from.at(-1);
  if (!step) return undefined;
  if (direction === 'undo') past = from.slice(0, -1);
  else future = from.slice(0, -1);
  stepsChanged.tell();
  return step;
}

/** The way back from a step just taken goes on the other stack. */
export function returnStep(direction: Direction, step: Step, back: Step, way: Way): void {
  ways.set(back, way);
  if (isUnseen(step)) unseen.add(back);
  if (direction === 'undo') future = [...future, back];
  else past = [...past, back];
  stepsChanged.tell();
}

/** Both stacks at once: emptied by another board, or kept across the first save of this one to the cloud. */
export function setSteps(nextPast: readonly Step[] = [], nextFuture: readonly Step[] = []): void {
  past = nextPast;
  future = nextFuture;
  stepsChanged.tell();
}

/**
 * Something arrived late for an item (its poster, say) and is no edit of its own. Steps that take the item
 * away only do so while it stands as they remember it, so they have to remember this too.
 */
export function amendSteps(id: string, later: Partial<Item>): void {
  const amended = (steps: readonly Step[]): readonly Step[] =>
    steps.map((step) =>
      step.some((change) => concerns(change, id))
        ? step.map((change) =>
            concerns(change, id) ? { ...change, expectedObject: { ...change.expectedObject!, ...later } } : change,
          )
        : step,
    );
  past = amended(past);
  future = amended(future);
}

const concerns = (change: Change, id: string): boolean =>
  change.collection === 'items' && change.id === id && !!change.expectedObject;
