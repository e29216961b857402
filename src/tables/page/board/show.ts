// From a table to what it is about: an object is shown on the board, a video or a picture in its review. Whoever leaves
// that comes back to the table.

import { moveCamera, viewport } from '../../../canvas/page/board/camera.ts';
import { scene, thisBoard } from '../../../canvas/page/board/scene.ts';
import { setSelection } from '../../../canvas/page/board/selection.ts';
import { assetFocus, isHidden, reviewId, shownChanged } from '../../../canvas/page/board/shown.ts';
import { boardWanted } from '../../../canvas/page/commands/object-link.ts';
import { leaveAssetFocus, trayWidth } from '../../../canvas/page/view/focus.ts';
import { showObject } from '../../../canvas/page/view/show-object.ts';
import { fitted } from '../../../canvas/zooming.ts';
import { groupBounds } from '../../../model/layout.ts';
import { review } from '../../../review/page/entry.ts';
import { origins } from '../../../review/page/menu.ts';
import type { BoardLink } from '../../table.ts';
import { close, resume } from '../state/tables.ts';
import { boardItem, objectName } from './objects.ts';

let isFromTable = false;

export function installWayBack(): void {
  boardWanted.hear(makeRoom);
  origins.add({ isOrigin: () => isFromTable, forget: () => (isFromTable = false) });
  shownChanged.hear(() => {
    if (!isFromTable) return;
    const isHere = thisBoard();
    // One review may follow another at once.
    queueMicrotask(() => {
      if (!isFromTable || assetFocus || reviewId) return;
      isFromTable = false;
      if (isHere()) resume();
    });
  });
}

/** Shows an object where it lies. The panel makes room, unless the board is in view beside it. */
export function locateObject({ id, kind = 'item' }: BoardLink): void {
  if (objectName({ id, kind }) === undefined)
    throw new Error(`This ${kind === 'item' ? 'asset' : 'object'} is no longer on the board.`);
  makeRoom();
  const item = boardItem(id);
  if (item && item.type !== 'note' && assetFocus?.id !== id) isFromTable = !isHidden(item);
  showObject(id);
}

/** Brings a group as close as it fits into the window. */
export function showGroup(id: string): void {
  const group = scene.groups.find((each) => each.id === id);
  if (!group) throw new Error('This group is no longer on the board.');
  makeRoom();
  leaveAssetFocus(false);
  setSelection([], [id]);
  moveCamera(fitted([groupBounds(scene, group)], viewport, trayWidth()));
}

/** Opens a video or a picture for review, at a moment and a note if need be; shows any other medium on the board. */
export async function openAsset(id: string, time?: number, noteId?: string): Promise<void> {
  const item = boardItem(id);
  if (!item) throw new Error('This asset is no longer on the board.');
  if (item.type !== 'video' && item.type !== 'image') return locateObject({ id, kind: 'item' });
  const { openReview, jumpReview } = await review();
  close();
  // The review asks for it as it opens.
  isFromTable = true;
  openReview(item);
  if (Number.isFinite(time)) jumpReview(time!, noteId);
}

function makeRoom(): void {
  if (!document.body.classList.contains('project-board-split')) close();
}
