// What is shown, locked or hidden at this moment: the rules of src/canvas/visibility.ts, applied to the open
// board and to what this window alone decides (solo, focus, review).

import type { Annotation, Camera, Group, Item } from '../../../model/scene.ts';
import { sceneIndex } from '../../../model/scene-index.ts';
import { announcement, openList } from '../../../page/announcement.ts';
import * as rules from '../../visibility.ts';
import { boardChanged } from './edits.ts';
import { boardLeaves, scene } from './scene.ts';

/** The layer or the group shown alone. */
export let soloLayer: string | undefined;
export let soloGroup: string | undefined;
/** One asset fills the window; `camera` is the one to return to. */
export let assetFocus: { readonly id: string; readonly camera: Readonly<Camera> } | undefined;
/** The item open in review. */
export let reviewId: string | undefined;

export const shownChanged = announcement();

/** Features that hide items add their reason, such as an archived row of a table. */
export const hiding = openList<(item: Item) => boolean>();

export function setSolo(solo: { layer?: string; group?: string }): void {
  soloLayer = solo.layer;
  soloGroup = solo.group;
  shownChanged.tell();
}

/** Drawings on the board that were made while one asset fills the window: they stay in view with it. */
const madeInFocus = new Set<string>();

export function setAssetFocus(focus: typeof assetFocus): void {
  if (focus?.id !== assetFocus?.id) madeInFocus.clear();
  assetFocus = focus;
  shownChanged.tell();
}

export function setReview(id: string | undefined): void {
  reviewId = id;
  shownChanged.tell();
}

export const itemLocked = (record: Item | Annotation | undefined): boolean => rules.itemLocked(scene, record);

export const layerSuppressed = (item: Item): boolean => rules.layerSuppressed(scene, item, { soloLayer, soloGroup });

export function isHidden(item: Item | undefined): boolean {
  if (!item) return true;
  // A folded group can be reviewed too.
  if (item.id === reviewId) return false;
  for (const hides of hiding) if (hides(item)) return true;
  return rules.isHidden(scene, item, { soloLayer, soloGroup });
}

/** Is the group's frame or card not to be seen? */
export const isGroupHidden = (group: Group): boolean =>
  !!assetFocus || rules.groupHidden(scene, group, { soloLayer, soloGroup });

/** The item that a drawing is attached to. */
export const parentOf = ({ parent }: Annotation): Item | undefined =>
  parent ? sceneIndex(scene).itemById.get(parent) : undefined;

/** Tells of a drawing that is about to be made: it has to be seen at once. */
export function showNew(drawing: Annotation): void {
  if (assetFocus) madeInFocus.add(drawing.id);
  endSoloFor([], [drawing]);
}

/** What somebody adds must not vanish at once because something else is shown alone. */
function endSoloFor(items: readonly Item[], drawings: readonly Annotation[]): void {
  if (!soloLayer && !soloGroup) return;
  const solo = { soloLayer, soloGroup };
  const isOut = (item: Item | undefined): boolean =>
    !!item && rules.layerSuppressed(scene, item, solo) && !rules.layerSuppressed(scene, item, {});
  const isDrawingOut = (drawing: Annotation): boolean => {
    const parent = parentOf(drawing);
    const isHiddenBy = (by: typeof solo | object) => rules.drawingHidden(scene, drawing, parent, by);
    return isOut(parent) || (isHiddenBy(solo) && !isHiddenBy({}));
  };
  if (items.some(isOut) || drawings.some(isDrawingOut)) setSolo({});
}

/** A drawing on a video that is shown may still have to wait for its time. */
export function drawingHidden(drawing: Annotation): boolean {
  const parent = parentOf(drawing);
  if (drawing.parent && isHidden(parent)) return true;
  if (assetFocus && assetFocus.id !== drawing.parent && !madeInFocus.has(drawing.id)) return true;
  return rules.drawingHidden(scene, drawing, parent, { soloLayer, soloGroup });
}

// Nothing would be left to see once what is shown alone is gone.
boardChanged.hear(({ after, by, items, annotations }) => {
  const still = (id: string | undefined, records: readonly { id: string }[]): string | undefined =>
    id && records.some((record) => record.id === id) ? id : undefined;
  const [layer, group] = [still(soloLayer, after.layers), still(soloGroup, after.groups)];
  if (layer !== soloLayer || group !== soloGroup) setSolo({ layer, group });
  if (by === 'edit') endSoloFor(items.added, annotations.added);
});
boardLeaves.hear(() => {
  soloLayer = soloGroup = assetFocus = reviewId = undefined;
});
