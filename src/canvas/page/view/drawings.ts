// Drawings on the board: one element for each that lies in or near the view, alive as long as it stays there. Those
// attached to an item lie in a layer of its element and go wherever it goes; all others lie in one above all items.
// A change redraws what changed, and a look around the view finds what has come near or gone.

import { changesAround } from '../../../model/changes.ts';
import type { Annotation, Item, Rect } from '../../../model/scene.ts';
import { withSceneIndex } from '../../../model/scene-index.ts';
import { atRest, nextFrame } from '../../../page/frames.ts';
import { svgNode, write } from '../../../page/svg.ts';
import { annotationOpacity, drawingGeometry, isIn } from '../../strokes.ts';
import { around, camera, cameraMoved, covers } from '../board/camera.ts';
import { boardChanged } from '../board/edits.ts';
import { boardLeaves, boardLoaded, scene } from '../board/scene.ts';
import { drawingHidden, parentOf, shownChanged } from '../board/shown.ts';
import { touched } from '../board/touched.ts';
import { changedDrawings, drawingsNear, forgetDrawings, isOnBoard, levelOf, placeDrawing } from './drawing-places.ts';
import { arrow, type Face, Stroke, shape } from './drawing-shapes.ts';
import { canvasText } from './drawing-text.ts';
import { nodes } from './items.ts';
import { followVideos, strengthNow } from './timed-drawings.ts';

type View = {
  readonly drawing: Annotation;
  readonly kind: string;
  readonly face: Face;
  strength: number;
  /** Its record has changed since it was drawn. */
  stale: boolean;
  /** The last look that found it in view. */
  seen: number;
};

const views = new Map<string, View>();
/** How many drawings have elements now. */
export const drawingsShown = (): number => views.size;
/** The layer in each item's element. */
const layers = new Map<string, SVGSVGElement>();
/** The drawing that is being made, and isn't on the board yet. */
let preview: Annotation | undefined;
let looks = 0;

/** Milliseconds of a frame for drawings that can wait for the next one. */
const share = 3;
/** The same while a board fills, and nothing moves yet. */
const largeShare = 40;
/** As many elements as the browser moves with ease. Fewer needn't go when they leave the view. */
const many = 3000;
/** So many can change at once and be drawn in the same frame. */
const few = 100;

export function installDrawings(): void {
  request = () => nextFrame(renderAnnotationsIndexed);
  const waiting = new Set<Annotation>();
  const some = (): void => redraw(waiting);
  const changed = new Set<Annotation>();
  const follow = (): void => renderChanged(changed);
  const rest = atRest(() => request());

  touched.hear(({ drawings }) => {
    if (!drawings?.length) return;
    for (const drawing of drawings) waiting.add(drawing);
    nextFrame(some);
  });
  boardChanged.hear((change) => {
    for (const { id } of change.annotations.removed) drop(id);
    if (change.by === 'others' && change.annotations.added.length > few) isFilling = true;
    for (const drawing of withSceneIndex(scene, () => changedDrawings(change))) {
      const view = views.get(drawing.id);
      if (view) view.stale = true;
      changed.add(drawing);
    }
    // Nobody has looked around on a new board before something is written on it.
    if (changesAround(change) || changed.size > few || !covers(covered)) {
      changed.clear();
      request();
    } else nextFrame(follow);
  });
  shownChanged.hear(request);
  boardLoaded.hear(() => {
    // Thousands of strokes would hold up the pictures.
    isFilling = scene.annotations.length > few;
    request();
  });
  boardLeaves.hear(() => {
    preview = undefined;
    for (const id of views.keys()) drop(id);
    layers.clear();
    changed.clear();
    forgetDrawings();
  });
  cameraMoved.hear(() => {
    if (!covers(covered)) nextFrame(more);
    rest.cancel();
    // To draw strokes more exactly on the way would take longer than the way itself.
    if (camera().z >= 2 * exactAt) rest.wait();
  });
  followVideos(document.getElementById('items')!, request);
}

let request = (): void => {};

/** Draws all that is in view in the next frame; `drawn` is the drawing that is being made. */
export function renderAnnotations(drawn?: Annotation): void {
  preview = drawn;
  request();
}

/** The part of the board whose drawings have elements. They are made before they come into view. */
let covered: Rect = { x: 0, y: 0, w: 0, h: 0 };
/** The zoom for which each stroke in it is exact enough. */
let exactAt = 1;

const more = (): void => renderAnnotationsIndexed(true);
/** The board has just been loaded, and not all of its drawings are there yet. */
let isFilling = false;

type Look = {
  readonly area: Rect;
  /** When the frame has no more time for drawings that can wait. */
  readonly until: number;
  readonly moving: boolean;
  isDone: boolean;
};

const lookAround = (area: Rect, moving: boolean): Look => ({
  area,
  until: performance.now() + (isFilling ? largeShare : share),
  moving,
  isDone: true,
});

/**
 * Finds the drawings in view, and draws those that are new or have changed. What takes too long goes on in the next
 * frame: strokes that were scaled are drawn exactly again, and while the board is `moving`, more of it is filled.
 */
function renderAnnotationsIndexed(moving = isFilling): void {
  const look = lookAround(around(0.5), moving);
  covered = look.area;
  exactAt = moving ? Math.min(exactAt, camera().z) : camera().z;
  looks++;
  /** From the top down. */
  const found: [face: Face, layer: Element][] = [];
  withSceneIndex(scene, () => {
    const kept = views.size < many ? [...views.values()].map(({ drawing }) => drawing) : [];
    const near = drawingsNear(look.area, kept);
    for (const drawing of preview && !isOnBoard(preview) ? [preview, ...near] : near) {
      const layer = show(drawing, look);
      if (layer) found.push([views.get(drawing.id)!.face, layer]);
    }
  });
  for (const [id, { seen }] of views) if (seen !== looks) drop(id);
  const above = new Map<Element, Element>();
  for (const [{ element }, layer] of found) {
    const next = above.get(layer) ?? null;
    if (element.parentNode !== layer || element.nextElementSibling !== next) layer.insertBefore(element, next);
    above.set(layer, element);
  }
  if (!isFilling) {
    if (!look.isDone) nextFrame(more);
  } else if (look.isDone) {
    isFilling = false;
    // Meanwhile some may have been hidden.
    request();
  } else requestIdleCallback(() => nextFrame(more), { timeout: 100 });
}

/** The same for a few drawings that have changed: all others are as they were. */
function renderChanged(drawings: Set<Annotation>): void {
  const look = lookAround(covered, false);
  withSceneIndex(scene, () => {
    for (const drawing of drawings) {
      const layer = isOnBoard(drawing) && show(drawing, look);
      if (layer) insert(views.get(drawing.id)!.face.element, layer, levelOf(drawing.id));
      else drop(drawing.id);
    }
  });
  drawings.clear();
  if (!look.isDone) nextFrame(more);
}

/** What changes mostly lies on top. */
function insert(element: Element, layer: Element, level: number): void {
  let next: Element | null = null;
  let below = layer.lastElementChild;
  while (below && (below === element || levelOf((below as SVGElement).dataset['annotation']!) > level)) {
    if (below !== element) next = below;
    below = below.previousElementSibling;
  }
  if (element.parentNode !== layer || element.nextElementSibling !== next) layer.insertBefore(element, next);
}

/** Draws a drawing if it is in view, and answers the layer for its element. */
function show(drawing: Annotation, look: Look): Element | undefined {
  const parent = parentOf(drawing);
  const last = views.get(drawing.id);
  const isNear = (last && views.size < many) || isIn(look.area, drawing, parent);
  if (isNear && look.moving && last && !last.stale) {
    // On the way only the view has changed.
    last.seen = looks;
    return last.face.element.parentElement ?? undefined;
  }
  if (!isNear || !drawing.points.length || drawingHidden(drawing)) return undefined;
  const strength = strengthNow(drawing, parent);
  const layer = strength ? layerOf(parent) : undefined;
  if (!layer) return undefined;
  const known = viewOf(drawing);
  const isLate = performance.now() > look.until;
  if (isLate && look.moving && !known) {
    look.isDone = false;
    return undefined;
  }
  const view = known ?? begin(drawing);
  const isCoarse = !look.moving && view.face.isCoarse?.(camera().z);
  if (view.stale || view.strength !== strength || parent || isCoarse) {
    view.strength = strength;
    view.stale = isLate && !!known;
    draw(view, parent, view.stale);
    if (view.stale) look.isDone = false;
  }
  view.seen = looks;
  return layer;
}

/** Of drawings that are being changed only these are drawn, and none comes or goes. */
function redraw(drawings: Set<Annotation>): void {
  withSceneIndex(scene, () => {
    for (const drawing of drawings) {
      if (isOnBoard(drawing)) placeDrawing(drawing);
      const view = views.get(drawing.id);
      if (view) draw(view, parentOf(drawing), true);
    }
  });
  drawings.clear();
}

function draw({ drawing, face, strength }: View, parent: Item | undefined, rough = false): void {
  const geometry = drawingGeometry(drawing, parent);
  face.draw({ drawing, geometry, opacity: annotationOpacity(drawing), strength, zoom: camera().z, rough });
  // What shows faintly near its time isn't there to be taken.
  if (parent) face.element.classList.toggle('faint', strength < 1);
}

const kindOf = ({ type, shape }: Annotation): string => (type === 'box' ? `box ${shape ?? 'box'}` : type);

/** An undo may have put another record in the place of one, or made a rectangle an ellipse. */
function viewOf(drawing: Annotation): View | undefined {
  const view = views.get(drawing.id);
  if (!view || (view.drawing === drawing && view.kind === kindOf(drawing))) return view;
  drop(drawing.id);
  return undefined;
}

function begin(drawing: Annotation): View {
  const { type, id } = drawing;
  const face =
    type === 'text' ? canvasText() : type === 'arrow' ? arrow() : type === 'box' ? shape(drawing) : new Stroke();
  write(face.element, { class: 'stroke', 'data-annotation': id, ...(type === 'text' && { 'data-text': 'true' }) });
  const view: View = { drawing, kind: kindOf(drawing), face, strength: 1, stale: true, seen: looks };
  views.set(id, view);
  return view;
}

function drop(id: string): void {
  views.get(id)?.face.element.remove();
  views.delete(id);
}

/** An item that is resized stretches its layer, until the drawings in it are drawn anew. */
function layerOf(parent: Item | undefined): Element | undefined {
  if (!parent) return document.getElementById('annotation-content')!;
  const item = nodes.get(parent.id);
  if (!item) return undefined;
  let layer = layers.get(parent.id);
  if (!layer) {
    layer = svgNode('svg', { class: 'item-annotations', preserveAspectRatio: 'none' });
    layers.set(parent.id, layer);
  }
  if (layer.parentNode !== item) item.append(layer);
  write(layer, { viewBox: `0 0 ${parent.w} ${parent.h}` });
  return layer;
}
