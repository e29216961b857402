// Dragging the selection: items, the groups around them and the drawings that belong to those.

import type { Shared } from '../../../model/changes.ts';
import { groupAnnotations, members } from '../../../model/layout.ts';
import type { Annotation, Group, Item, Point } from '../../../model/scene.ts';
import { withSceneIndex } from '../../../model/scene-index.ts';
import { snapDelta } from '../../../model/snapping.ts';
import { commit } from '../board/edits.ts';
import { prefs } from '../board/preferences.ts';
import { scene } from '../board/scene.ts';
import { movableSelection, movingGroups, selectedAnnotations, selectionGroups } from '../board/selection.ts';
import { itemLocked } from '../board/shown.ts';
import { touched } from '../board/touched.ts';
import { type Gesture, markDraggedAssets, type Pointer } from './gesture.ts';
import type { Press } from './press.ts';

/** Screen pixels that a press may waver before it becomes a drag. */
export const slack = 4;

type Ends = {
  /** The pointer never left: a click. */
  click?(): void;
};

export function moveSelection(press: Press, before: Shared, { click }: Ends = {}): Gesture {
  const from = withSceneIndex(scene, origins);
  let moved = false;

  const move = ({ at, screen }: Pointer): void => {
    if (!moved) {
      if (Math.hypot(screen.x - press.screen.x, screen.y - press.screen.y) < slack) return;
      moved = true;
      markDraggedAssets();
    }
    const anchor = from.items[0] ?? press.at;
    const by = snapDelta(anchor, at.x - press.at.x, at.y - press.at.y, prefs.snap, prefs.spacing);
    shift(from, by);
  };

  return {
    type: 'move',
    dragged: () => (moved ? [...from.items, ...from.drawings].map(({ record }) => record.id) : []),
    move,
    end() {
      if (moved) commit(before);
      else click?.();
    },
  };
}

type Origins = {
  items: (Point & { record: Item })[];
  groups: (Point & { record: Group })[];
  drawings: { record: Annotation; points: readonly Readonly<Point>[] }[];
};

function origins(): Origins {
  const moving = new Set(movableSelection());
  const drawings = new Set(
    [
      ...selectionGroups().flatMap((group) => groupAnnotations(scene, group.id)),
      ...scene.annotations.filter((drawing) => selectedAnnotations.has(drawing.id) && !drawing.parent),
    ].filter((drawing) => !itemLocked(drawing)),
  );
  const groups = new Map(scene.groups.map((group) => [group.id, group]));
  // A group whose members are all held back stays with them.
  const follows = (id: string): boolean => {
    const inside = members(scene, id);
    return !inside.length || inside.some((item) => moving.has(item));
  };
  return {
    items: [...moving].map((record) => ({ record, x: record.x, y: record.y })),
    groups: movingGroups()
      .filter(({ id }) => follows(id))
      .map(({ id, x, y }) => ({ record: groups.get(id)!, x, y })),
    drawings: [...drawings].map((record) => ({ record, points: record.points })),
  };
}

function shift({ items, groups, drawings }: Origins, by: Point): void {
  for (const { record, x, y } of [...items, ...groups]) {
    record.x = x + by.x;
    record.y = y + by.y;
  }
  for (const { record, points } of drawings) record.points = points.map(({ x, y }) => ({ x: x + by.x, y: y + by.y }));
  touched.tell({
    items: items.map(({ record }) => record),
    groups: groups.map(({ record }) => record),
    drawings: drawings.map(({ record }) => record),
  });
}
