// Bringing one object into view, which a link, a task or a record of a table leads to. Whoever follows one sees where it
// is, or learns why not.

import { isolated } from '../../../model/isolated.ts';
import { ancestors, groupBounds, isFolded } from '../../../model/layout.ts';
import type { Annotation, Item } from '../../../model/scene.ts';
import { toast } from '../../../page/toast.ts';
import { seenBounds } from '../../strokes.ts';
import { fitted } from '../../zooming.ts';
import { camera, moveCamera, viewport } from '../board/camera.ts';
import { scene } from '../board/scene.ts';
import { setSelection } from '../board/selection.ts';
import {
  assetFocus,
  drawingHidden,
  isGroupHidden,
  isHidden,
  parentOf,
  setSolo,
  soloGroup,
  soloLayer,
} from '../board/shown.ts';
import { fitAsset, fitBoard, leaveAssetFocus, trayWidth } from './focus.ts';

/**
 * Answers false when there is no such object on the board. Fails, with the reason, when nobody can see it. A drawing is
 * seen among all there is, or comes to the middle.
 */
export function showObject(id: string, showDrawing: (drawing: Annotation) => void = fitBoard): boolean {
  const item = scene.items.find((each) => each.id === id);
  const group = scene.groups.find((each) => each.id === id);
  const drawing = scene.annotations.find((each) => each.id === id);
  if (!item && !group && !drawing) return false;
  // On the one that is shown alone already, it would go back to the board.
  if (item && assetFocus?.id === id) return true;
  const isOut = (): boolean =>
    item ? isHidden(item) : group ? isGroupHidden(group) : !!drawing && drawingHidden(drawing);
  if (!item || item.type === 'note') leaveAssetFocus(false);
  if ((soloLayer || soloGroup) && isOut()) setSolo({});
  if (isOut())
    showFolded(item?.groupId ?? group?.parentId ?? drawing?.groupId ?? (drawing && parentOf(drawing)?.groupId));
  else if (item) {
    setSelection([id]);
    // Notes are never shown alone.
    if (item.type === 'note') center(item);
    else fitAsset(item);
  } else if (group) {
    setSelection([], [id]);
    fitBoard();
  } else {
    setSelection([], [], [id], id);
    showDrawing(drawing!);
  }
  return true;
}

/** What lies in a folded group is seen as its card. To unfold that is for the user, since others may see it, too. */
function showFolded(groupId: string | null | undefined): void {
  const group = ancestors(scene, groupId).findLast((around) => isFolded(scene, around));
  if (!group || isGroupHidden(group)) throw new Error('This object is hidden. Show its layer or its group to see it.');
  setSelection([], [group.id]);
  moveCamera(fitted([groupBounds(scene, group)], viewport, trayWidth()));
  toast(`This object is in the folded group “${isolated(group.name)}”. Double-click it to unfold it.`);
}

/** To the middle of the view, as large as it is. */
export function center(thing: Item | Annotation): void {
  const { x, y, w, h } = 'points' in thing ? seenBounds(thing, parentOf(thing)) : thing;
  const { z } = camera();
  moveCamera({ x: viewport.w / 2 - (x + w / 2) * z, y: viewport.h / 2 - (y + h / 2) * z, z });
}
