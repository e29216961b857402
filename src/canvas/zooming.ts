// Where the camera goes when one zooms, fits the board into the window or brings one asset close. A screen point
// is the board point times z plus (x, y).

import { clamp } from '../model/clamp.ts';
import { bounds } from '../model/layout.ts';
import type { Camera, Point, Rect, Size } from '../model/scene.ts';

const zoom = { least: 0.04, most: 8, mostFitted: 2, mostFocused: 12 };

/** The camera that shows the board point under the screen point. */
export const cameraOver = (board: Readonly<Point>, screen: Readonly<Point>, z: number): Camera => ({
  x: screen.x - board.x * z,
  y: screen.y - board.y * z,
  z,
});

/** Zooms by a factor while the board point under `screen` stays there. */
export function zoomedAbout(camera: Readonly<Camera>, factor: number, screen: Readonly<Point>): Camera {
  const wanted = clamp(camera.z * factor, zoom.least, zoom.most);
  // A focused asset may be closer than one can zoom: zooming in must not take it further away.
  const z = factor < 1 ? Math.min(camera.z, wanted) : Math.max(camera.z, wanted);
  const board = { x: (screen.x - camera.x) / camera.z, y: (screen.y - camera.y) / camera.z };
  return cameraOver(board, screen, z);
}

/**
 * Everything in view, clear of the bars around the board and of a chat panel `tray` wide on the right. The title bar
 * covers the viewport's `top`.
 */
export function fitted(rects: Iterable<Readonly<Rect>>, viewport: Readonly<Size & { top: number }>, tray = 0): Camera {
  const all = [...rects];
  if (!all.length) return { x: 0, y: 0, z: 1 };
  const { x, y, w, h } = bounds(all);
  const usable = { w: Math.max(200, viewport.w - tray - 160), h: Math.max(200, viewport.h - viewport.top - 150) };
  const z = Math.min(usable.w / Math.max(1, w), usable.h / Math.max(1, h));
  return cameraOver(
    { x: x + w / 2, y: y + h / 2 },
    { x: (viewport.w - tray + 58) / 2, y: (viewport.top + viewport.h) / 2 },
    clamp(z, zoom.least, zoom.mostFitted),
  );
}

/** One asset as large as the window lets it be. */
export function focusedOn(asset: Readonly<Rect>, viewport: Readonly<Size>): Camera {
  const z = Math.min((viewport.w - 80) / asset.w, (viewport.h - 130) / asset.h);
  return cameraOver(
    { x: asset.x + asset.w / 2, y: asset.y + asset.h / 2 },
    { x: viewport.w / 2, y: viewport.h / 2 },
    clamp(z, zoom.least, zoom.mostFocused),
  );
}

/**
 * The camera of the narrower pane that the board has beside a table: it shows what the window would show, with the
 * same in the middle.
 */
export function paneCamera({ x, y, z }: Readonly<Camera>, pane: Readonly<Size>, window: Readonly<Size>): Camera {
  const scale = paneScale(pane, window);
  return {
    x: (x - window.w / 2) * scale + pane.w / 2,
    y: (y - window.h / 2) * scale + pane.h / 2,
    z: z * scale,
  };
}

/** The window's camera, by that of the pane. */
export function windowCamera({ x, y, z }: Readonly<Camera>, pane: Readonly<Size>, window: Readonly<Size>): Camera {
  const scale = paneScale(pane, window);
  return {
    x: (x - pane.w / 2) / scale + window.w / 2,
    y: (y - pane.h / 2) / scale + window.h / 2,
    z: z / scale,
  };
}

/** While it opens, the pane has hardly any width. */
const paneScale = (pane: Readonly<Size>, window: Readonly<Size>): number =>
  clamp(Math.min(pane.w / window.w, pane.h / window.h), 0.05, 1);
