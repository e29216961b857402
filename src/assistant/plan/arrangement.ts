// Tidying the board: frames that fit, grids, and things in line. Nothing comes, goes or changes but its place.

import {
  type Arranged,
  arrangeGrid,
  arrangeMedia,
  layoutUnits,
  type Place,
  place,
  selectionUnits,
  type Unit,
} from '../../model/arrange.ts';
import { bounds, descendantGroups, groupAnnotations, groupBounds, isFolded, members } from '../../model/layout.ts';
import { isOneOf, isWithin } from '../../model/reading.ts';
import type { Group, Point, Rect, Scene } from '../../model/scene.ts';
import { copyScene } from '../../model/scene-copy.ts';
import { sceneIndex, withSceneIndex } from '../../model/scene-index.ts';
import { type KindOf, kindsOf } from './actions.ts';
import { type Action, areIds } from './plan.ts';
import { nameOf, objectLocked, type Target } from './targets.ts';

/**
 * Taken from the table of actions, so a new row of the layout family is let into the checks here
 * by itself; carryOut has to learn of it separately.
 */
export const layoutKinds = kindsOf('layout');

/**
 * The schema, the type and the check all read these two lists. A new alignment also needs its
 * entry in lines, which the compiler asks for.
 */
const alignments = ['left', 'right', 'top', 'bottom', 'center-x', 'center-y'] as const;
const axes = ['x', 'y'] as const;

const ids = { type: 'array', items: { type: 'string' }, maxItems: 5000 } as const;
/**
 * What models are told. The ranges stand again as numbers in assertLayout, which does the
 * refusing, so change both together.
 */
export const layoutProperties = {
  itemIds: ids,
  groupIds: ids,
  columns: { type: 'integer', minimum: 1, maximum: 100 },
  gap: { type: 'number', minimum: 8, maximum: 240 },
  alignment: { type: 'string', enum: alignments },
  axis: { type: 'string', enum: axes },
} as const;

/**
 * alignment is checked for align alone and axis for distribute alone, although the type promises
 * both. Read each of them for its own kind.
 */
type LayoutAction = {
  readonly kind: KindOf<'layout'>;
  readonly itemIds?: readonly string[];
  readonly groupIds?: readonly string[];
  readonly columns?: number;
  readonly gap?: number;
  readonly alignment: (typeof alignments)[number];
  readonly axis: (typeof axes)[number];
};

export type LayoutResult =
  | {
      readonly kind: 'fit-groups';
      /**
       * fitted and collapsedPreserved add up to the groups asked for, and bounds lists them all in
       * that order, folded ones included.
       */
      readonly fitted: number;
      readonly collapsedPreserved: number;
      readonly bounds: readonly (Rect & { readonly id: string })[];
    }
  | ({ readonly kind: 'arrange-grid' | 'arrange-media' } & Readonly<Arranged>)
  | { readonly kind: 'align' | 'distribute'; readonly moved: number };

/**
 * Actions of other families pass untouched, so this can be called for any action.
 */
export function validateLayout(action: Action): void {
  if (isOneOf(action.kind, layoutKinds)) assertLayout(action);
}

function assertLayout(action: Action): asserts action is Action & LayoutAction {
  // The defaults serve the check alone: columns and gap left out count as 1 and 8, which are in
  // range, and carryOut still hands undefined on to the arranging. null gets no default, so
  // groupIds: null is refused as a list of ids.
  const { kind, itemIds = [], groupIds = [], columns = 1, gap = 8, alignment, axis } = action;
  if (!areIds(itemIds) || !areIds(groupIds)) throw new Error('Use exact current itemIds and groupIds.');
  if (!itemIds.length && !groupIds.length) throw new Error('Choose current items or groups from query_board.');
  if (kind === 'fit-groups' && itemIds.length) throw new Error('Fitting boundaries requires groupIds only.');
  if (!isWithin(columns, 1, 100) || !Number.isInteger(columns) || !isWithin(gap, 8, 240))
    throw new Error('Choose 1–100 columns and a gap from 8–240.');
  if (kind === 'align' && !isOneOf(alignment, alignments)) throw new Error('Choose an alignment.');
  if (kind === 'distribute' && !isOneOf(axis, axes)) throw new Error('Choose the x or y distribution axis.');
}

/** The board with the actions carried out in order, and what each of them did. */
export function applyLayout(scene: Scene, actions: readonly Action[]): { scene: Scene; results: LayoutResult[] } {
  // Each action sees what those before it did. If a later one throws, the copy is dropped and the
  // board given is as it was.
  const copy = copyScene(scene);
  const results = actions.map((action): LayoutResult => {
    assertLayout(action);
    return carryOut(copy, action);
  });
  return { scene: copy, results };
}

function carryOut(scene: Scene, action: LayoutAction): LayoutResult {
  const { kind, itemIds = [], groupIds = [], columns, gap, alignment, axis } = action;
  // Every named target is looked up and checked before the first one changes.
  const groups = withSceneIndex(scene, () => {
    const { itemById, groupById } = sceneIndex(scene);
    for (const id of itemIds) requireFree(scene, 'items', id, itemById.get(id));
    return groupIds.map((id) => requireFree(scene, 'groups', id, groupById.get(id)));
  });
  // Fitting leaves before the contents are checked: it changes frames and moves nothing in them,
  // so a locked item inside is no obstacle.
  if (kind === 'fit-groups') return { kind, ...fitGroups(scene, groups) };

  const isGrid = kind === 'arrange-grid' || kind === 'arrange-media';
  const units = (isGrid ? layoutUnits : selectionUnits)(scene, itemIds, groupIds);
  // All items of a group can stand for the group, and then it moves with all that is in it.
  const moving = new Set([...groupIds, ...units.flatMap(({ groupId }) => groupId ?? [])]);
  // This has to come before anything is placed. With 'arrange-grid a inked', inked is the one item
  // of group i, so i is in moving and its locked drawing stops the action though nobody named the
  // group.
  withSceneIndex(scene, () => {
    for (const id of moving) requireFreeContents(scene, id);
  });
  if (isGrid)
    return { kind, ...(kind === 'arrange-grid' ? arrangeGrid : arrangeMedia)(scene, itemIds, columns, gap, groupIds) };
  // Both helpers work out all places first, and distributed can still throw here, before place has
  // touched the scene.
  place(scene, kind === 'align' ? aligned(units, alignment) : distributed(units, axis));
  // Counts units, not objects: a group with ten items is one, and a unit that stood in line
  // already counts as well.
  return { kind, moved: units.length };
}

function requireFree<T extends Target>(scene: Scene, collection: 'items' | 'groups', id: string, target?: T): T {
  if (!target) throw new Error(`An arrangement target no longer exists: ${id}`);
  if (objectLocked(scene, collection, target)) throw new Error(`An arrangement target is locked: ${nameOf(target)}`);
  return target;
}

/** Of a group that is to move as a whole. */
export function requireFreeContents(scene: Scene, id: string): void {
  // The first of the three that fails gives the sentence: nested groups, then items, then
  // drawings.
  if (descendantGroups(scene, id).some((group) => objectLocked(scene, 'groups', group)))
    throw new Error('A nested group is locked.');
  if (members(scene, id).some((item) => objectLocked(scene, 'items', item)))
    throw new Error('A group contains a locked item.');
  if (groupAnnotations(scene, id).some((drawing) => objectLocked(scene, 'annotations', drawing)))
    throw new Error('A group contains a locked drawing.');
}

/** Lets the groups hug what is in them again. Folded ones stay as they are until they are opened. */
function fitGroups(scene: Scene, groups: readonly Group[]) {
  // All flags are cleared before anything is measured, so no frame is worked out while another of
  // these groups still counts as framed by hand.
  for (const group of groups) group.manualFrame = false;
  // Copies of all frames are taken before the first is written back, so the result does not hang
  // on the order of the groups.
  const frames = withSceneIndex(scene, () => groups.map((group) => ({ ...groupBounds(scene, group) })));
  const open = groups.filter((group) => !isFolded(scene, group));
  // A folded group loses its manualFrame but keeps its stored place and size. Its entry in bounds
  // is what groupBounds gives for it folded.
  for (const [at, group] of groups.entries()) if (open.includes(group)) Object.assign(group, frames[at]);
  return {
    fitted: open.length,
    collapsedPreserved: groups.length - open.length,
    bounds: groups.map(({ id }, at) => ({ id, ...frames[at]! })),
  };
}

/**
 * Each gives just the coordinate that it sets; the other stays the unit's own. For center-x, a box
 * 100 wide among units from 0 to 600 goes to (600 - 100) / 2 = 250.
 */
const lines: Record<LayoutAction['alignment'], (box: Readonly<Rect>, all: Readonly<Rect>) => Partial<Point>> = {
  left: (_, all) => ({ x: all.x }),
  right: (box, all) => ({ x: all.x + all.w - box.w }),
  'center-x': (box, all) => ({ x: all.x + (all.w - box.w) / 2 }),
  top: (_, all) => ({ y: all.y }),
  bottom: (box, all) => ({ y: all.y + all.h - box.h }),
  'center-y': (box, all) => ({ y: all.y + (all.h - box.h) / 2 }),
};

function aligned(units: readonly Unit[], alignment: LayoutAction['alignment']): Place[] {
  // The line is taken from the units' common box, not from the first one named: with boxes at 0,
  // 200 and 500, each 100 wide, right means 600 - 100 = 500 for all.
  const all = bounds(units.map(({ rect }) => rect));
  return units.map((unit) => ({ unit, x: unit.rect.x, y: unit.rect.y, ...lines[alignment](unit.rect, all) }));
}

/** Equal gaps between them, or equal overlaps; the first and the last stay. */
function distributed(units: readonly Unit[], axis: LayoutAction['axis']): Place[] {
  if (units.length < 3) throw new Error('Distribution needs at least three independent objects.');
  const side = axis === 'x' ? 'w' : 'h';
  // Sorted by where they begin, in a new array. The last is thus the one that begins last.
  const sorted = units.toSorted((a, b) => a.rect[axis] - b.rect[axis]);
  const [first, last] = [sorted[0]!.rect, sorted.at(-1)!.rect];
  const total = sorted.reduce((sum, { rect }) => sum + rect[side], 0);
  // With widths of 100 at 0, 110 and 400 this is (500 - 0 - 300) / 2 = 100. At 0, 10 and 100 it is
  // (200 - 300) / 2 = -50: an equal overlap, with the middle one at 50. Three units at least keep
  // the divisor at 2 or more.
  const gap = (last[axis] + last[side] - first[axis] - total) / (sorted.length - 1);
  let next = first[axis];
  return sorted.map((unit) => {
    const { x, y } = unit.rect;
    const at = next;
    next += unit.rect[side] + gap;
    return { unit, x, y, [axis]: at };
  });
}
