// The camera: how the board lies under the window. A screen point is the world point times z plus (x, y).
// All changes go through `moveCamera`. Beside a table the board has a narrower pane, for which the camera
// in use is derived from the scene's.

import type { Camera, Point, Rect } from '../../../model/scene.ts';
import { announcement } from '../../../page/announcement.ts';
import { paneCamera, windowCamera, zoomedAbout } from '../../zooming.ts';
import { markView } from './edits.ts';
import { scene } from './scene.ts';
import { assetFocus, reviewId, setAssetFocus } from './shown.ts';

/** The viewport's place in the window, its size, and how much of it the title bar covers; measured when it changes. */
export let viewport = { x: 0, y: 0, w: 1360, h: 900, top: 0 };
let splitInner: { w: number; h: number } | undefined;

export const cameraMoved = announcement();
let movedAt = Number.NEGATIVE_INFINITY;
cameraMoved.hear(() => (movedAt = performance.now()));
/** Has it stood still for so many milliseconds? */
export const cameraRests = (time: number): boolean => performance.now() >= movedAt + time;

export function setViewport(box: typeof viewport): void {
  viewport = box;
  cameraMoved.tell();
}

/** The board stands beside a table: the window's inner size, or nothing when it has the window to itself again. */
export function setSplit(inner: { w: number; h: number } | undefined): void {
  splitInner = inner;
  cameraMoved.tell();
}

/** The camera in use. */
export function camera(): Readonly<Camera> {
  return splitInner ? paneCamera(scene.camera, viewport, splitInner) : scene.camera;
}

/** The one way to change the camera. */
export function moveCamera(next: Readonly<Camera>): void {
  scene.camera = ofWindow(next);
  cameraMoved.tell();
}

const ofWindow = (next: Readonly<Camera>): Camera =>
  splitInner ? windowCamera(next, viewport, splitInner) : { x: next.x, y: next.y, z: next.z };

/** The camera to save: not the one that shows an asset alone, but the one to return to. */
export const cameraToKeep = (): Camera => (assetFocus ? ofWindow(assetFocus.camera) : { ...scene.camera });

/** Shows the camera as it stands, after something else than a move changed what it shows. */
export const applyCamera = (): void => cameraMoved.tell();

type Pointer = { clientX: number; clientY: number };

/** Where a pointer is within the viewport, in screen pixels. */
export const localPoint = (at: Pointer): Point => ({ x: at.clientX - viewport.x, y: at.clientY - viewport.y });

export const toWorld = (screen: Point): Point => {
  const { x, y, z } = camera();
  return { x: (screen.x - x) / z, y: (screen.y - y) / z };
};

/** A box on the board, in the viewport's pixels. */
export const onScreen = (box: Readonly<Rect>): Rect => {
  const { x, y, z } = camera();
  return { x: box.x * z + x, y: box.y * z + y, w: box.w * z, h: box.h * z };
};

/** A text of 18 pixels is then less than four high: nobody reads. */
export const isFar = (): boolean => camera().z < 0.2;

/** The part of the board that is in view, and around it a share of the view's width and height. */
export function around(part: number): Rect {
  const { x, y } = toWorld({ x: -part * viewport.w, y: -part * viewport.h });
  const size = (1 + 2 * part) / camera().z;
  return { x, y, w: size * viewport.w, h: size * viewport.h };
}

/** Does an area, found for some earlier view, still hold all that may come into view next? */
export function covers(area: Readonly<Rect>): boolean {
  const { x, y, w, h } = around(0.2);
  return x >= area.x && y >= area.y && x + w <= area.x + area.w && y + h <= area.y + area.h;
}

export const worldPoint = (at: Pointer): Point => toWorld(localPoint(at));

const middle = (): Point => ({ x: viewport.w / 2, y: viewport.h / 2 });

export const centerPoint = (): Point => toWorld(middle());

/** Zooms with the board point under `about` held still. */
export function zoomAt(factor: number, about: Point = middle()): void {
  if (factor < 1 && assetFocus && !reviewId) setAssetFocus(undefined);
  moveCamera(zoomedAbout(camera(), factor, about));
  if (!reviewId) markView();
}
