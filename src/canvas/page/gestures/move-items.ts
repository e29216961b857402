// Dragging the selection: items, the groups around them and the drawings that belong to those.

import { carry, letGo, shifted } from '../../../model/drawings.ts';
import { ancestors, groupAnnotations, members } from '../../../model/layout.ts';
import { turned } from '../../../model/rotation.ts';
import type { Annotation, Group, Item, Point } from '../../../model/scene.ts';
import { withSceneIndex } from '../../../model/scene-index.ts';
import { snapDelta } from '../../../model/snapping.ts';
import type { Edit } from '../board/edits.ts';
import { prefs } from '../board/preferences.ts';
import { scene } from '../board/scene.ts';
import {
  groupSelection,
  movableSelection,
  movingGroups,
  selectedAnnotations,
  selectionGroups,
} from '../board/selection.ts';
import { itemLocked, parentOf } from '../board/shown.ts';
import { touched } from '../board/touched.ts';
import { nodes } from '../view/items.ts';
import { type Convoy, convoyOf } from '../view/places.ts';
import { type Gesture, markDraggedAssets, type Pointer } from './gesture.ts';
import { beginGroupDrag, clearGroupDrop, type GroupDrag, land, updateGroupDrop } from './group-drop.ts';
import type { Press } from './press.ts';

/** Screen pixels that a press may waver before it becomes a drag. */
export const slack = 4;

type Options = {
  /** A drawing was taken: it follows the hand without snapping, and drawings on items come along. */
  byDrawing?: boolean;
  /** The pointer never left: a click. */
  click?(): void;
};

/**
 * Nothing changes at the press except that the starting places are noted. The first move beyond
 * the slack makes it a drag, and each move from then on sets places anew from those noted, so
 * neither snapping nor rounding adds up.
 */
export function moveSelection(press: Press, edit: Edit, { byDrawing = false, click }: Options = {}): Gesture {
  const from = withSceneIndex(scene, () => origins(byDrawing));
  /** There is one as soon as anything has moved. */
  let drag: GroupDrag | undefined;
  let convoy: Convoy | undefined;

  const move = ({ at, screen }: Pointer): void => {
    if (!drag) {
      // 3 across and 2 down is about 3.6, still a click; 4 is a drag. This is not asked again once
      // the drag has begun, so coming back to the start doesn't turn it into a click.
      if (Math.hypot(screen.x - press.screen.x, screen.y - press.screen.y) < slack) return;
      // Must come before the first shift: it notes where the frames and the things in them lie,
      // and updateGroupDrop measures against that.
      drag = beginGroupDrag(idsOf(from.items), idsOf(from.drawings), from.roots);
      markDraggedAssets();
      convoy = convoyOf(from.items.flatMap(({ record }) => nodes.get(record.id) ?? []));
    }
    // One distance is found for the first item, or for the press if there is none, and everything
    // moves by it. The things keep their places relative to each other even if the others end up
    // off the grid.
    const anchor = from.items[0] ?? press.at;
    const snaps = prefs.snap && !byDrawing;
    const by = snapDelta(anchor, at.x - press.at.x, at.y - press.at.y, snaps, prefs.spacing);
    convoy?.move(by);
    shift(from, by);
    updateGroupDrop(drag, at, by);
  };

  return {
    edit,
    dragged: () => (drag ? [...drag.items, ...drag.drawings] : []),
    move,
    end(at) {
      // Without a point to end at, this is neither a click nor a landing.
      if (!drag && at && click) {
        click();
        return;
      }
      // Stops the timer but leaves the drag as it is, so land below still sees whether the group
      // had become ready.
      clearGroupDrop();
      convoy?.end(false);
      letGo();
      if (drag && at) land(drag);
    },
    drop() {
      clearGroupDrop();
      convoy?.end(true);
      letGo(true);
      touched.tell({ drawings: from.drawings.map(({ record }) => record) });
    },
  };
}

/**
 * The records are the live ones that will be changed; the places and points beside them are those
 * of the press.
 */
type Origins = {
  items: (Point & { record: Item })[];
  groups: (Point & { record: Group })[];
  drawings: { record: Annotation; points: Annotation['points']; parent: Item | undefined }[];
  /** The ids of the outermost of the groups. */
  roots: string[];
};

const idsOf = (moving: readonly { record: { id: string } }[]): string[] => moving.map(({ record }) => record.id);

function origins(byDrawing: boolean): Origins {
  const moving = new Set(movableSelection());
  // A set, since a drawing can be selected and also lie in a selected group, and would otherwise
  // move twice. Drawings on a moving item are left out for the same reason: their points are
  // fractions of it and come along anyway.
  const drawings = new Set(
    [
      ...selectionGroups().flatMap((group) => groupAnnotations(scene, group.id)),
      ...scene.annotations.filter((drawing) => selectedAnnotations.has(drawing.id) && (byDrawing || !drawing.parent)),
    ].filter((drawing) => !itemLocked(drawing) && !moving.has(parentOf(drawing)!)),
  );
  const groups = new Map(scene.groups.map((group) => [group.id, group]));
  // A group whose members are all held back stays with them.
  const follows = ({ id }: { id: string }): boolean => {
    // One moving member is enough to take the group along. An empty group has none to ask, so it
    // goes unless a group around it is locked.
    const inside = members(scene, id);
    return inside.length ? inside.some((item) => moving.has(item)) : !ancestors(scene, id).some(({ locked }) => locked);
  };
  const following = movingGroups().filter(follows);
  return {
    items: [...moving].map((record) => ({ record, x: record.x, y: record.y })),
    groups: following.map(({ id, x, y }) => ({ record: groups.get(id)!, x, y })),
    roots: following.flatMap(({ id }) => (groupSelection.has(id) ? id : [])),
    drawings: [...drawings].map((record) => ({ record, points: record.points, parent: parentOf(record) })),
  };
}

function shift({ items, groups, drawings }: Origins, by: Point): void {
  for (const { record, x, y } of [...items, ...groups]) {
    record.x = x + by.x;
    record.y = y + by.y;
  }
  for (const { record, points, parent } of drawings) {
    // Their many points are not rewritten at each move. They are carried by the whole distance
    // until letGo.
    if (!parent && (record.type === 'pen' || record.type === 'highlighter')) {
      carry(record, by);
      continue;
    }
    // A drawing on an item needs the distance in the item's own directions and as a fraction of
    // its size. By 40 to the right on an item 200 wide is 0.2 across; if that item is 200 high and
    // turned by 90 degrees, it is -0.2 down.
    const { x, y } = parent ? turned(by, { x: 0, y: 0 }, -(parent.rotation ?? 0)) : by;
    record.points = shifted(points, x / (parent?.w ?? 1), y / (parent?.h ?? 1));
  }
  // Told once, after all records are in place, so nobody sees items that have moved beside groups
  // that have not.
  touched.tell({
    items: items.map(({ record }) => record),
    groups: groups.map(({ record }) => record),
    drawings: drawings.map(({ record }) => record),
  });
}
