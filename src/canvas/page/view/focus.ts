// Bringing things into view: the whole board, or one asset as large as the window lets it be.

import { groupBounds, hiddenGroup, itemBounds, members } from '../../../model/layout.ts';
import { turnedBounds } from '../../../model/rotation.ts';
import type { Item, Rect } from '../../../model/scene.ts';
import { withSceneIndex } from '../../../model/scene-index.ts';
import { openList } from '../../../page/announcement.ts';
import { fitBounds } from '../../strokes.ts';
import { fitted, focusedOn } from '../../zooming.ts';
import { camera, moveCamera, viewport } from '../board/camera.ts';
import { saveSoon } from '../board/edits.ts';
import { scene } from '../board/scene.ts';
import { assetFocus, isHidden, layerSuppressed, setAssetFocus } from '../board/shown.ts';

/** Whoever shows an item in a way of its own (a video opens in review) answers true here. */
export const openers = openList<(item: Item) => boolean>();
/** Whoever shows one item now ends that, and answers true. */
export const closers = openList<() => boolean>();
/** Panels on the right that the board has to stay clear of. */
export const trays = openList<() => number>();
export const trayWidth = (): number => Math.max(0, ...[...trays].map((width) => width()));

export function fitBoard(): void {
  leaveAssetFocus(false);
  const rects = withSceneIndex(scene, everythingInView);
  moveCamera(fitted(rects, viewport, trayWidth()));
  if (rects.length) saveSoon.tell();
}

function everythingInView(): Rect[] {
  return [
    ...scene.items.filter((item) => !isHidden(item)).map(itemBounds),
    ...scene.groups
      .filter((group) => !hiddenGroup(scene, group) && members(scene, group.id).some((item) => !layerSuppressed(item)))
      .map((group) => groupBounds(scene, group)),
    ...scene.annotations.filter((drawing) => !drawing.parent && drawing.points.length).map(fitBounds),
  ];
}

/** Shows one asset alone; on the one that is shown, goes back to the board. */
export function fitAsset(item: Item | undefined): void {
  if (!item || item.type === 'note' || isHidden(item)) return;
  for (const opens of openers) if (opens(item)) return;
  if (assetFocus?.id === item.id) {
    leaveAssetFocus();
    return;
  }
  setAssetFocus({ id: item.id, camera: assetFocus?.camera ?? { ...camera() } });
  const seen = turnedBounds(item, item.rotation);
  moveCamera(focusedOn(seen, { w: Math.max(200, viewport.w - trayWidth()), h: viewport.h }));
}

export function leaveAssetFocus(restore = true): void {
  for (const closes of closers) if (closes()) return;
  if (!assetFocus) return;
  const back = assetFocus.camera;
  setAssetFocus(undefined);
  if (restore) moveCamera(back);
}
