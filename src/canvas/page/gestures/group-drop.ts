// Where dragged things will land. While they move, the frames of groups show it: one stretches before it lets go of
// what was in it, and another takes things in once they were held over it. Groups go into each other at once.

import { groupDragEdge } from '../../../model/group-drag-edge.ts';
import {
  type Dragged,
  dragGroupObjects,
  dropIntoGroup,
  groupDropTarget,
  type Region,
  releaseGroupExit,
} from '../../../model/group-drop.ts';
import { pruneGroups } from '../../../model/grouping.ts';
import { isolated } from '../../../model/isolated.ts';
import { ancestors, groupBounds, isFolded } from '../../../model/layout.ts';
import type { Point } from '../../../model/scene.ts';
import { sceneIndex, withSceneIndex } from '../../../model/scene-index.ts';
import { toast } from '../../../page/toast.ts';
import { nestGroups, nestingTarget } from '../../nesting.ts';
import { camera } from '../board/camera.ts';
import { scene } from '../board/scene.ts';
import { assetFocus, reviewId } from '../board/shown.ts';
import { type Mark, markGroups, shownFrames } from '../view/groups.ts';

/** Milliseconds that things must be held over a group to be taken in. */
const patience = 200;

type Ids = readonly string[];
/** What a drag has in hand, and where it would land. */
export type GroupDrag = {
  readonly items: Ids;
  readonly drawings: Ids;
  /** The outermost of the groups that are dragged. With any, all else just goes along. */
  readonly groups: Ids;
  /** Frames as they were when the drag began, and what lay in each of what is dragged. */
  readonly regions: readonly Region[];
  readonly held: ReadonlyMap<Region, readonly Dragged[]>;
  /** The frames that stretch now, or have let go. */
  edges: ReadonlyMap<string, Mark>;
  /** The group that takes things in; nothing as long as nobody has looked. */
  target?: string | null;
  /** The groups that they leave. */
  exits: Ids;
  isReady: boolean;
};

/** To be asked before anything has moved. */
export const beginGroupDrag = (items: Ids, drawings: Ids, groups: Ids): GroupDrag =>
  withSceneIndex(scene, () => {
    const { groupById } = sceneIndex(scene);
    const dragged: Dragged[] = groups.length
      ? groups.map((id) => {
          const group = groupById.get(id)!;
          return { ...groupBounds(scene, group), id, groupId: group.parentId };
        })
      : // Copies: the items themselves will move.
        dragGroupObjects(scene, items, drawings).map(({ id, groupId, x, y, w, h }) => ({ id, groupId, x, y, w, h }));
    const regions = shownFrames();
    const byId = new Map(regions.map((region) => [region.id, region]));
    const held = new Map<Region, Dragged[]>();
    for (const object of dragged)
      for (const group of ancestors(scene, object.groupId)) {
        const region = isFolded(scene, group) ? undefined : byId.get(group.id);
        if (region) held.set(region, [...(held.get(region) ?? []), object]);
      }
    return { items, drawings, groups, regions, held, edges: new Map(), exits: [], isReady: false };
  });

let timer = 0;

/** Shows where things would land if they were let go at this point, having moved `by` so far. */
export function updateGroupDrop(drag: GroupDrag, at: Readonly<Point>, by: Readonly<Point>): void {
  if (assetFocus || reviewId) return;
  drag.edges = new Map([...drag.held].map(([region, objects]) => [region.id, stretched(region, objects, by)]));
  const left = [...drag.held].flatMap(([{ id }, objects]) => (objects.some(({ groupId }) => groupId === id) ? id : []));
  if (drag.groups.length) {
    drag.target = nestingTarget(scene, drag.regions, at, drag.groups);
    drag.exits = left.filter((id) => id !== drag.target);
    drag.isReady = true;
  } else {
    const target = groupDropTarget(scene, drag.regions, at, drag.items, drag.drawings);
    const exits = left.filter((id) => drag.edges.get(id)!.isElastic);
    if (target !== drag.target || exits.join() !== drag.exits.join()) {
      Object.assign(drag, { target, exits, isReady: false });
      clearTimeout(timer);
      if (target) timer = window.setTimeout(getReady, patience, drag);
    }
  }
  show(drag);
}

function getReady(drag: GroupDrag): void {
  drag.isReady = true;
  show(drag);
}

/** The things are moved back in place of the frame, since there may be many of them. */
function stretched(region: Region, objects: readonly Dragged[], by: Readonly<Point>): Mark {
  const { box, outside } = groupDragEdge({ ...region, x: region.x - by.x, y: region.y - by.y }, objects, camera().z);
  return { box: { ...box, x: box.x + by.x, y: box.y + by.y }, isElastic: outside };
}

function show({ groups, edges, target, exits, isReady }: GroupDrag): void {
  const marks = new Map(edges);
  const mark = (id: string, state: Mark['state'], hint: string): unknown =>
    marks.set(id, { ...marks.get(id), state, ...(!groups.length && { hint }) });
  if (target) mark(target, isReady ? 'ready' : 'over', isReady ? 'Release to add' : 'Hold to add');
  if (!target || groups.length) for (const id of exits) mark(id, 'exit', 'Release to remove from group');
  markGroups(marks);
}

/** The frames show the groups as they are again, and nothing gets ready any more. */
export function clearGroupDrop(): void {
  clearTimeout(timer);
  markGroups(new Map());
}

/** Puts what was let go where the frames said that it would land. */
export function land({ items, drawings, groups, held, target, exits, isReady }: GroupDrag): void {
  if (target === undefined) return;
  if (groups.length) {
    // As with items: a frame that is left for the board stays, even when that empties it.
    if (!target) for (const group of scene.groups) if (exits.includes(group.id)) group.keepEmpty = true;
    if (nestGroups(scene, groups, target)) toast('Groups support up to 32 nesting levels.', true);
    pruneGroups(scene);
  } else if (target && isReady) {
    const { name } = scene.groups.find(({ id }) => id === target)!;
    if (dropIntoGroup(scene, target, items, drawings)) toast(`Added to ${isolated(name)}`);
  } else if (exits.length) releaseGroupExit(scene, exits, items, drawings);
  keepPlaces(held.keys());
}

/** Frames that are empty now stay as they were: until then, what was in them said where they lie. */
function keepPlaces(regions: Iterable<Region>): void {
  const { groupById, directItems, groupChildren, directAnnotations } = sceneIndex(scene);
  for (const { id, x, y, w, h } of regions) {
    const group = groupById.get(id);
    const holdsAnything = [directItems, groupChildren, directAnnotations].some((inside) => inside.has(id));
    if (group && !holdsAnything) Object.assign(group, { x, y, w, h });
  }
}
