// What is locked and what is hidden, from the board's records and from what one window shows alone.
// Groups that are merely folded hide their members too; `layerSuppressed` leaves those out.

import { someLayer } from '../model/layers.ts';
import { ancestors, hiddenGroup, isFolded, members } from '../model/layout.ts';
import type { Annotation, Group, Item } from '../model/scene.ts';
import { type Records, sceneIndex } from '../model/scene-index.ts';
import { isOnShownPage } from './strokes.ts';

/** One layer or one group shown alone, in this window only. */
type Solo = { soloLayer?: string; soloGroup?: string };

/** Locked itself, or through the item it is attached to, a layer or a group around it. */
export function itemLocked(scene: Records, record: Item | Annotation | undefined): boolean {
  if (!record) return false;
  const parent = 'parent' in record && record.parent && sceneIndex(scene).itemById.get(record.parent);
  return isHeld(scene, record) || (!!parent && isHeld(scene, parent));
}

const isHeld = (scene: Records, record: Item | Annotation): boolean =>
  !!record.locked ||
  ('layerId' in record && someLayer(scene, record.layerId, (layer) => !!layer.locked)) ||
  ancestors(scene, record.groupId).some((group) => group.locked);

/** Hidden by a group that is switched off, by solo, or by a layer that is switched off. */
export function layerSuppressed(scene: Records, item: Item, { soloLayer, soloGroup }: Solo): boolean {
  const groups = ancestors(scene, item.groupId);
  if (groups.some((group) => group.visible === false)) return true;
  if (soloGroup && !groups.some((group) => group.id === soloGroup)) return true;
  if (soloLayer) return !someLayer(scene, item.layerId, (layer) => layer.id === soloLayer);
  return someLayer(scene, item.layerId, (layer) => layer.visible === false);
}

export function isHidden(scene: Records, item: Item, solo: Solo): boolean {
  return layerSuppressed(scene, item, solo) || ancestors(scene, item.groupId).some((group) => group.collapsed);
}

/** A group's frame or card stays away with the groups around it, and when none of its members may be seen. */
export function groupHidden(scene: Records, group: Group, solo: Solo): boolean {
  const groups = ancestors(scene, group.id);
  if (hiddenGroup(scene, group) || groups.some((around) => around.visible === false)) return true;
  const { soloGroup, soloLayer } = solo;
  const alone = soloGroup ? ancestors(scene, soloGroup) : [];
  if (soloGroup && !alone.includes(group) && !groups.includes(alone[0]!)) return true;
  const inside = members(scene, group.id);
  return inside.length ? inside.every((item) => layerSuppressed(scene, item, solo)) : !!soloLayer;
}

/** What hides a drawing besides the item that it is attached to: its own groups, another page of a PDF, solo. */
export function drawingHidden(
  scene: Records,
  drawing: Annotation,
  parent: Item | undefined,
  { soloLayer, soloGroup }: Solo,
): boolean {
  if (parent ? !isOnShownPage(drawing, parent) : soloLayer) return true;
  if (!drawing.groupId) return !parent && !!soloGroup;
  const groups = ancestors(scene, drawing.groupId);
  if (groups.some((group) => group.visible === false || isFolded(scene, group))) return true;
  return !!soloGroup && !groups.some((group) => group.id === soloGroup);
}
