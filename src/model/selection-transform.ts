// Scaling and turning everything selected at once. Each step of a drag starts from how things were at the press, so
// that nothing adds up. A drawing attached to an item that is selected too goes with that item.

import { carriedBy, detach, drawnBox, pointsInItem, textSize } from './drawings.ts';
import { annotationBounds, bounds } from './layout.ts';
import { centerOf, turned, turnedBounds } from './rotation.ts';
import type { Annotation, Group, Item, Point, Rect, Scene, TextRun } from './scene.ts';
import { type Records, sceneIndex } from './scene-index.ts';
import { within } from './within.ts';

type Ids = Iterable<string>;

/** `onBoard` is the drawing as it would be if it weren't attached to `parent`. */
type Drawn = {
  readonly id: string;
  readonly start: Annotation;
  readonly onBoard: Annotation;
  readonly parent?: Item;
  /** What it turns about. */
  readonly middle: Point;
};
type Selection = {
  readonly items: readonly Item[];
  readonly annotations: readonly Drawn[];
  readonly groups: readonly Group[];
  readonly box: Rect;
};

/** `copy` keeps the records as they are now; without it the answer is good for measuring only. */
export function selectionSnapshot(
  scene: Records,
  itemIds: Ids,
  annotationIds: Ids,
  groupIds: Ids = [],
  copy = true,
): Selection {
  const { itemById, groupById } = sceneIndex(scene);
  // What hangs in a record is never changed in place, so its own fields are all there is to keep.
  const kept = <R extends object>(record: R): R => (copy ? { ...record } : record);
  const found = <R extends object>(records: ReadonlyMap<string, R>, ids: Ids): R[] =>
    [...new Set(ids)].flatMap((id) => records.get(id) ?? []).map(kept);

  const items = found(itemById, itemIds);
  const chosen = new Set(items.map((item) => item.id));
  const drawn = new Set(annotationIds);
  const annotations = (drawn.size ? scene.annotations : [])
    .filter((drawing) => drawn.has(drawing.id) && !(drawing.parent && chosen.has(drawing.parent)))
    .map((drawing): Drawn => {
      const { id } = drawing;
      const start = kept(drawing);
      const parent = drawing.parent ? itemById.get(drawing.parent) : undefined;
      const onBoard = parent ? { ...drawing } : start;
      if (parent) detach(onBoard, parent);
      const { x, y } = centerOf(drawnBox(onBoard, onBoard.points));
      const by = carriedBy(drawing);
      const middle = { x: x + (by?.x ?? 0), y: y + (by?.y ?? 0) };
      return { id, start, onBoard, middle, ...(parent && { parent: kept(parent) }) };
    });
  const box = bounds([...items.map((item) => turnedBounds(item, item.rotation)), ...annotations.map(inkBounds)]);
  return { items, annotations, groups: found(groupById, groupIds), box };
}

function inkBounds({ onBoard: drawing }: Drawn): Rect {
  const { x, y, w, h } = annotationBounds(drawing);
  const half = drawing.type === 'text' ? 0 : drawing.width / 2;
  return { x: x - half, y: y - half, w: w + 2 * half, h: h + 2 * half };
}

export type Transform = { sx?: number; sy?: number; angle?: number; center?: Readonly<Point> };

/** Scales the selection by sx and sy and then turns it, both about `center`, into which the box's centre goes. */
export function transformSelection(scene: Scene, selection: Selection, transform: Transform): void {
  const from = centerOf(selection.box);
  const { sx = 1, sy = 1, angle = 0, center = from } = transform;
  const k = Math.sqrt(sx * sy);
  const mapped = ({ x, y }: Readonly<Point>): Point =>
    onTheBoard(turned({ x: center.x + (x - from.x) * sx, y: center.y + (y - from.y) * sy }, center, angle));
  const rotation = (start: number | undefined) => (angle ? within.rotation((start ?? 0) + angle) : start);
  const fontSize = (start: number | undefined, usual: number) =>
    k === 1 ? start : within.fontSize((start || usual) * k);
  const textRuns = (start: readonly TextRun[] | undefined) =>
    k === 1
      ? start
      : start?.map((run) => (run.key === 'fontSize' ? { ...run, value: within.fontSize(run.value * k) } : run));

  for (const [item, start] of together(scene.items, selection.items)) {
    const { x, y } = mapped(centerOf(start));
    const w = within.size(Math.max(Math.min(20, start.w), start.w * sx));
    const h = within.size(Math.max(Math.min(20, start.h), start.h * sy));
    write(item, {
      ...onTheBoard({ x: x - w / 2, y: y - h / 2 }),
      w,
      h,
      rotation: rotation(start.rotation),
      textRuns: textRuns(start.textRuns),
    });
    if (start.type === 'note' && !start.widget && !start.palette)
      write(item, { fontSize: fontSize(start.fontSize, 18) });
  }

  for (const [drawing, { start, onBoard, parent, middle }] of together(scene.annotations, selection.annotations)) {
    const there = mapped(middle);
    const points = onBoard.points.map(({ x, y }) => ({
      x: there.x + (x - middle.x) * sx,
      y: there.y + (y - middle.y) * sy,
    }));
    write(drawing, {
      points: parent ? pointsInItem(points, there, parent) : points,
      rotation: rotation(start.rotation),
      width: within.strokeWidth(start.width * k),
      textRuns: textRuns(start.textRuns),
    });
    if (start.type !== 'text') continue;
    const { w, h } = textSize(start);
    write(drawing, {
      fontSize: fontSize(start.fontSize, 24),
      textWidth: sx === 1 ? start.textWidth : within.textBox(w * sx),
      textHeight: sy === 1 ? start.textHeight : within.textBox(h * sy),
    });
  }

  for (const [group, start] of together(scene.groups, selection.groups)) {
    write(group, mapped(start));
    if (start.manualFrame) write(group, { w: within.frame(start.w! * sx), h: within.frame(start.h! * sy) });
  }
}

/** Each record that is still there, with how it was at the start. */
function together<R extends { id: string }, S extends { id: string }>(records: readonly R[], starts: readonly S[]) {
  const byId = new Map(starts.map((start) => [start.id, start]));
  const pairs: [R, S][] = [];
  if (!byId.size) return pairs;
  for (const record of records) {
    const start = byId.get(record.id);
    if (start) pairs.push([record, start]);
  }
  return pairs;
}

const onTheBoard = ({ x, y }: Point): Point => ({ x: within.position(x), y: within.position(y) });

/** Writes the fields, and takes away those that are undefined. */
function write<R extends object>(record: R, fields: Partial<R>): void {
  for (const field in fields) {
    const value = fields[field];
    if (value !== undefined) record[field] = value;
    else if (field in record) delete record[field];
  }
}

export const handles = ['nw', 'n', 'ne', 'e', 'se', 's', 'sw', 'w', 'rotate'] as const;
export type Handle = (typeof handles)[number];

/**
 * What dragging a handle from `start` to `at` does to the box. The sides that aren't dragged stay where they are.
 * With `even`, which corners always are, height and width keep their proportion; a turn goes by eighths.
 */
export function handleTransform(
  handle: Handle,
  box: Readonly<Rect>,
  start: Readonly<Point>,
  at: Readonly<Point>,
  even = false,
): Required<Transform> {
  const center = centerOf(box);
  if (handle === 'rotate') {
    const angleTo = (point: Readonly<Point>) => (Math.atan2(point.y - center.y, point.x - center.x) * 180) / Math.PI;
    const angle = angleTo(at) - angleTo(start);
    return { sx: 1, sy: 1, angle: even ? Math.round(angle / 45) * 45 : angle, center };
  }
  const [north, south, west, east] = ['n', 's', 'w', 'e'].map((side) => handle.includes(side));
  const scale = (size: number, by: number) => Math.max(0.05, (size + by) / Math.max(1, size));
  let sx = east ? scale(box.w, at.x - start.x) : west ? scale(box.w, start.x - at.x) : 1;
  let sy = south ? scale(box.h, at.y - start.y) : north ? scale(box.h, start.y - at.y) : 1;
  if (even || handle.length === 2) sx = sy = Math.abs(sx - 1) > Math.abs(sy - 1) ? sx : sy;
  return {
    sx,
    sy,
    angle: 0,
    center: {
      x: west ? box.x + box.w - (box.w * sx) / 2 : box.x + (box.w * sx) / 2,
      y: north ? box.y + box.h - (box.h * sy) / 2 : box.y + (box.h * sy) / 2,
    },
  };
}
