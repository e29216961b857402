// What the assistant is told of the open board, and which state of it that was.

import { isViewer, sceneAccess } from '../../../canvas/page/board/access.ts';
import { boardChanged, standing } from '../../../canvas/page/board/edits.ts';
import { boardLoaded, scene, sceneName } from '../../../canvas/page/board/scene.ts';
import { groupSelection, selected, selectedAnnotations } from '../../../canvas/page/board/selection.ts';
import { liveBoard } from '../../../cloud/page/live-entry.ts';
import { demand, type Fields, isText } from '../../../model/reading.ts';
import { type Annotation, type Collection, collections } from '../../../model/scene.ts';
import { same } from '../../../model/shared.ts';
import { uid } from '../../../page/ids.ts';
import { assistantTables } from '../../../tables/page/panel.ts';
import type { Look, NativeOperations, Stretch } from '../../native.ts';
import { drawingContext, withoutDrawings } from '../../plan/board-context.ts';
import { captureAssistantState, type PlanIdentity } from '../../plan/identity.ts';
import type { Seen } from './knowledge.ts';

export const boardKey = (): string => liveBoard() ?? scene.colorLibraryId;

/**
 * Rises with every change that a plan may have to do with, and with every load. The board's own revision also rises with
 * the camera, with players, and with posters that come late.
 */
export let changeCount = 0;

export function countChanges(): void {
  const rise = (): void => void changeCount++;
  boardChanged.hear(rise);
  boardLoaded.hear(rise);
}

export type BoardLook = { identity: PlanIdentity; data: Fields; state?: string; seen: Seen };

/** The board's name alone, or also its tables, or everything. */
export async function lookAtBoard({ only }: Look = {}): Promise<BoardLook> {
  const tables = await assistantTables();
  const now = standing();
  const identity = captureAssistantState(scene, changeCount, boardKey(), tables?.identity(), now);
  const seen = { board: now, table: tables?.seen() };
  const data = {
    ...{ boardName: sceneName, access: isViewer() ? 'viewer' : sceneAccess },
    ...(only !== 'name' && { table: tables?.context() }),
  };
  if (only) return { identity, data, seen };
  const { state, rest } = objectsNow();
  return { identity, data: { ...data, ...rest, ...selection() }, state, seen };
}

const selection = () => ({
  selected: [...selected],
  selectedGroups: [...groupSelection],
  selectedAnnotations: [...selectedAnnotations],
});

type State = {
  state: string;
  at: object;
  /** Of all sorts, one after the other. */
  records: readonly object[];
  counts: Stretch['counts'];
  rest: Fields;
};
/** The last few, the newest first: the core may still be reading one, and tells us what it knows by another. */
let states: State[] = [];
const mostStates = 3;
/** As the assistant is told of them. What stayed the same is the same object, and never sent again. */
const told = new WeakMap<object, object>();

function objectsNow(): State {
  const now = standing();
  if (states[0]?.at === now) return states[0];
  const { items, groups, layers, ...rest } = withoutDrawings(scene);
  const lists: Record<Collection, readonly object[]> = { items, groups, layers, annotations: now.annotations };
  const kept = (collection: Collection) =>
    lists[collection].map((record, at) => {
      const source = now[collection][at]!;
      const known = told.get(source);
      // A group's frame follows what is in it.
      if (known && (collection !== 'groups' || same(known, record))) return known;
      told.set(source, record);
      return record;
    });
  const next: State = {
    ...{ state: uid(), at: now, rest },
    records: collections.flatMap(kept),
    counts: collections.map((collection) => [collection, lists[collection].length]),
  };
  states = [next, ...states].slice(0, mostStates);
  return next;
}

/** In characters of JSON, more or less: what the page writes within a few milliseconds. */
const longest = 250_000;

/** A stretch of the objects, short enough to hold nobody up. */
export function readObjects({ state, known, from }: NativeOperations['objects']['args']): Stretch {
  const found = states.find((each) => each.state === state);
  demand(!!found, 'The board has changed meanwhile. Inspect it again.');
  const { records, counts } = found;
  const before = new Map(states.find((each) => each.state === known)?.records.map((record, at) => [record, at]));
  const stretch: Stretch = { records: [], counts };
  let [size, at] = [0, from];
  for (; at < records.length && size < longest; at++) {
    const record = records[at]!;
    const place = before.get(record);
    const last = stretch.records.at(-1);
    if (place === undefined) {
      size += 300 + lengthOf(record);
      stretch.records.push('points' in record ? drawingContext(record as Annotation) : record);
    } else if (Array.isArray(last) && last[1] === place - 1) last[1] = place;
    else stretch.records.push([place, place]);
  }
  return at < records.length ? { ...stretch, next: at } : stretch;
}

const lengthOf = (record: object): number =>
  Object.values(record).reduce((sum, value) => sum + (isText(value) ? value.length : value ? 20 : 0), 0);
