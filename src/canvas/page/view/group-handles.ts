// The corners of a selected group's border, to be dragged or moved with the arrow keys.

import { type Corner, corners } from '../../../model/corners.ts';
import { isolated } from '../../../model/isolated.ts';
import {
  ancestors,
  descendantGroups,
  groupAnnotations,
  groupBounds,
  isFolded,
  members,
} from '../../../model/layout.ts';
import type { Group } from '../../../model/scene.ts';
import { withSceneIndex } from '../../../model/scene-index.ts';
import { hearAll } from '../../../page/announcement.ts';
import { make } from '../../../page/elements.ts';
import { nextFrame } from '../../../page/frames.ts';
import { accessChanged, canEdit } from '../board/access.ts';
import { boardChanged } from '../board/edits.ts';
import { boardLoaded, scene } from '../board/scene.ts';
import { selectionChanged, selectionGroups } from '../board/selection.ts';
import { assetFocus, isGroupHidden, itemLocked, reviewId, shownChanged } from '../board/shown.ts';
import { tool, toolChanged } from '../board/tool.ts';
import { touched } from '../board/touched.ts';
import { framedSelection } from './selection-frame.ts';

/**
 * Set once by installGroupHandles, which must run before a draw. Its children are the only record
 * of which handles exist.
 */
let overlay: HTMLElement;

/**
 * A signal only asks for a redraw in the next frame; drawHandles then reads the scene as it stands
 * at that time.
 */
export function installGroupHandles(): void {
  overlay = make('div', { id: 'group-handles' });
  document.getElementById('world')!.append(overlay);
  const work = (): void => withSceneIndex(scene, drawHandles);
  const soon = (): void => nextFrame(work);
  hearAll([selectionChanged, shownChanged, toolChanged, accessChanged, boardLoaded, boardChanged, touched], soon);
}

/** May the group's border be dragged? Nothing in it or around it may be locked. */
export const isResizable = (group: Group): boolean =>
  !ancestors(scene, group.id).some(({ locked }) => locked) &&
  !descendantGroups(scene, group.id).some(({ locked }) => locked) &&
  !members(scene, group.id).some(itemLocked) &&
  !groupAnnotations(scene, group.id).some(itemLocked);

/**
 * Brings the handles in line with the selection. When they are off, the list of groups is empty,
 * so the first loop removes every handle and the second adds none. Handles that still apply are
 * moved, not remade, so one being used with the arrow keys keeps its focus.
 */
function drawHandles(): void {
  const isOff = !canEdit() || tool !== 'select' || reviewId || assetFocus || framedSelection();
  const groups = isOff
    ? []
    : selectionGroups().filter((group) => !isFolded(scene, group) && !isGroupHidden(group) && isResizable(group));
  // Copied first, because the children are a live collection and removing from it while looping
  // would skip some.
  for (const old of [...overlay.children] as HTMLElement[])
    if (!groups.some(({ id }) => id === old.dataset['group'])) old.remove();
  for (const group of groups) {
    const { x, y, w, h } = groupBounds(scene, group);
    for (const corner of corners) {
      const handle = handleOf(group, corner) ?? addHandle(group, corner);
      handle.ariaLabel = `Resize ${isolated(group.name)} ${corner}`;
      // Board coordinates: for a group at 100, 50 that is 300 wide and 200 high, "ne" lands at
      // 400px 50px and "se" at 400px 250px.
      handle.style.translate = `${corner.endsWith('w') ? x : x + w}px ${corner.startsWith('n') ? y : y + h}px`;
    }
  }
}

/**
 * Finds a handle by its group and corner together; undefined tells drawHandles to add one.
 */
const handleOf = ({ id }: Group, corner: Corner): HTMLElement | undefined =>
  ([...overlay.children] as HTMLElement[]).find(
    ({ dataset }) => dataset['group'] === id && dataset['corner'] === corner,
  );

function addHandle({ id }: Group, corner: Corner): HTMLElement {
  // No button element: presses on those never reach the board.
  const handle = make('div', {
    className: 'group-resize-handle',
    role: 'button',
    tabIndex: 0,
    title: 'Resize group border',
  });
  // Both are needed for handleOf to find this element again; without them each draw would add
  // another.
  Object.assign(handle.dataset, { group: id, corner });
  overlay.append(handle);
  return handle;
}
