// Drawing with the pen, the highlighter, the arrow and the shapes. What is drawn joins the board at the release.

import type { TimedDrawing } from '../../../media/time.ts';
import { attachmentPoint } from '../../../model/drawings.ts';
import { requireRoom } from '../../../model/room.ts';
import { type Annotation, type AnnotationType, type Item, limits, type Point } from '../../../model/scene.ts';
import { within } from '../../../model/within.ts';
import { openList } from '../../../page/announcement.ts';
import { uid } from '../../../page/ids.ts';
import { requireEdit } from '../board/access.ts';
import { camera, worldPoint } from '../board/camera.ts';
import { beginEdit } from '../board/edits.ts';
import { scene } from '../board/scene.ts';
import { reviewId, showNew } from '../board/shown.ts';
import { attachesDrawings, shapeFill, shapeKind, tool, toolOpacity } from '../board/tool.ts';
import { touched } from '../board/touched.ts';
import { renderAnnotations } from '../view/drawings.ts';
import { hitItem } from '../view/targets.ts';
import type { Gesture, Start } from './gesture.ts';
import { slack } from './move-items.ts';

/** The review stops its video, and says when a drawing on the frame that is seen shows. */
export const drawingTimes = openList<() => TimedDrawing>();

const setting = (id: string): HTMLInputElement => document.getElementById(id) as HTMLInputElement;

/** In screen pixels: the same brush draws finer when the board is seen from nearer. */
const brushSize = (): number => setting('thickness').valueAsNumber;

/** The drawing that is being made. */
let drawn: Annotation | undefined;

/** How wide the pen or the highlighter draws on the screen. A stroke under way keeps its width on the board. */
export const brushWidth = (): number =>
  (drawn ? drawn.width * camera().z : brushSize()) * (tool === 'highlighter' ? 5 : 1);

/** A new drawing with the tool's settings and no points yet, on the item under review or the image under `at`. */
export function createAnnotation(type: AnnotationType, at: Point): Annotation {
  const parent = canvasAt(at);
  const drawing: Annotation = {
    id: uid(),
    type,
    color: setting('color').value,
    width: within.strokeWidth(brushSize() / camera().z),
    points: [],
    parent: parent?.id ?? null,
    baseWidth: parent?.w ?? null,
    opacity: toolOpacity() / 100,
    page: null,
    ...(parent?.type === 'video' && [...drawingTimes][0]?.()),
  };
  showNew(drawing);
  return drawing;
}

function canvasAt(at: Point): Item | undefined {
  if (reviewId) return scene.items.find(({ id, type }) => id === reviewId && (type === 'video' || type === 'image'));
  const item = attachesDrawings ? hitItem(at) : undefined;
  return item?.type === 'image' ? item : undefined;
}

/** How a board point is kept by drawings on that item, or on the board itself. */
export function pointFor({ parent }: Annotation): (at: Point) => Point {
  const item = parent ? scene.items.find(({ id }) => id === parent) : undefined;
  return item ? (at) => attachmentPoint(item, at) : (at) => at;
}

export const draw: Start = (press) => {
  const type = tool as AnnotationType;
  requireEdit();
  requireRoom(scene, { annotations: 1 });
  const drawing = createAnnotation(type, press.at);
  if (type === 'box') Object.assign(drawing, { shape: shapeKind, ...(shapeFill && { fill: shapeFill }) });
  const local = pointFor(drawing);
  const first = local(press.at);
  drawing.points = [first];
  drawn = drawing;
  renderAnnotations(drawing);
  const putDown = (): void => {
    drawn = undefined;
    renderAnnotations();
  };
  const isStroke = type === 'pen' || type === 'highlighter';

  const follow: Gesture['move'] = isStroke
    ? strokeAfter(press.at, local, drawing)
    : ({ at, screen }) => {
        const isDrag = Math.hypot(screen.x - press.screen.x, screen.y - press.screen.y) >= slack;
        if (isDrag || drawing.points.length > 1) drawing.points = [first, local(at)];
      };
  const keep = (): void => {
    putDown();
    if (!isStroke && drawing.points.length < 2) return;
    scene.annotations.push(drawing);
  };
  return {
    edit: beginEdit(),
    move(to) {
      follow(to);
      touched.tell({ drawings: [drawing] });
    },
    end: (at) => (at ? keep() : putDown()),
    settle: keep,
    drop: putDown,
  };
};

/** Adds where the pointer has been since the last frame, and no points that the eye can't tell apart. */
function strokeAfter(start: Point, local: (at: Point) => Point, drawing: Annotation): Gesture['move'] {
  let last = start;
  return ({ event }) => {
    const events = event.getCoalescedEvents();
    const points: Point[] = [];
    for (const each of events.length ? events : [event]) {
      const at = worldPoint(each);
      if (Math.hypot(at.x - last.x, at.y - last.y) * camera().z <= 0.75) continue;
      points.push(local(at));
      last = at;
    }
    drawing.points = [...drawing.points, ...points].slice(0, limits.points);
  };
}
